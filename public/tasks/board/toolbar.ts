import { createButton } from "../../ui/buttons.ts";
import { formatCount } from "../../ui/count.ts";
import { type Attributes, element, setAttributes, setText } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";
import type { BoardResultSummary } from "../query/board-columns.ts";
import type { TaskStoreState } from "../store/store.ts";

/** The line above the columns: what is shown, and what can be done with all of it. */
export function createBoardToolbar() {
  const note = createNote();
  const trashButton = toolButton("show-trash", "kanban-trash", "tasks-trash-button");
  const createTaskButton = toolButton(
    "create-task",
    "kanban-create-task",
    "tasks-create-button",
    icon("+"),
    " Новый task",
  );
  createTaskButton.classList.replace("tasks-button-secondary", "tasks-button-primary");
  const workflowButton = toolButton(
    "show-workflow",
    "kanban-workflow",
    "tasks-workflow-open-button",
    icon("⚙"),
    " Workflow",
  );
  const buttons = [createTaskButton, workflowButton, trashButton, createReloadButton()];

  return {
    element: createToolbar(note, buttons),
    update({ snapshot, summary }: TaskStoreState, result: BoardResultSummary, isWaiting: boolean): void {
      const found = result.filtering
        ? `${result.visibleCount} из ${result.totalCount}`
        : formatCount(result.totalCount, "задача");
      setText(note, `${found} · ${result.temporarySort ? "временная сортировка" : "ручной порядок"}`);
      trashButton.textContent = `Trash · ${summary.trashCount}`;
      trashButton.hidden = snapshot.settings.board?.trashDisplayMode === "column";
      for (const button of buttons) button.disabled = isWaiting;
    },
  };
}

export function createTrashToolbar() {
  const note = createNote();
  const buttons = [toolButton("show-board", null, "", icon("←"), " Kanban"), createReloadButton()];
  return {
    element: createToolbar(note, buttons),
    update({ summary }: TaskStoreState, isWaiting: boolean): void {
      setText(note, `${formatCount(summary.trashCount, "задача")} в корзине`);
      for (const button of buttons) button.disabled = isWaiting;
    },
  };
}

function createNote(): HTMLElement {
  return element("p", { class: "tasks-board-toolbar-note", role: "status" });
}

function createToolbar(note: HTMLElement, buttons: HTMLElement[]): HTMLElement {
  return element(
    "div",
    { class: "tasks-board-toolbar" },
    note,
    element("div", { class: "tasks-board-toolbar-actions" }, ...buttons),
  );
}

function createReloadButton(): HTMLButtonElement {
  return toolButton("retry", null, "", "Обновить");
}

function toolButton(action: string, tourId: string | null, className: string, ...content: (Node | string)[]) {
  const button = createButton(`tasks-button tasks-button-secondary ${className}`.trim(), ...content);
  const attributes: Attributes = { "data-tasks-board-action": action, "data-onboarding-id": tourId };
  setAttributes(button, attributes);
  return button;
}
