import type { StatusRecord, TaskRecord } from "../../../model/tasks/state.ts";
import { createIconButton, labelButton } from "../../ui/buttons.ts";
import { element, setAttributes } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";
import { placeChildren } from "../../ui/slots.ts";

export interface ColumnContent {
  status: StatusRecord;
  tasks: TaskRecord[];
  dndMode: string;
  /** Said where no task is shown. */
  emptyText: string;
}

export interface Column {
  element: HTMLElement;
  /** Where its cards stand. */
  list: HTMLElement;
  update(content: ColumnContent): void;
  /** All may not be there yet. */
  showCards(cards: HTMLElement[]): void;
}

/** One status of the board with its tasks, or, without a way to create any, the Trash. */
export function createColumn(isTrashView: boolean): Column {
  const title = element("h2", { class: "tasks-kanban-column-title" });
  const count = element("span", { class: "tasks-kanban-column-count" });
  const createTaskButton = createIconButton("+", "", "tasks-column-create-button");
  createTaskButton.dataset.tasksBoardAction = "create-in-status";
  const emptyText = element("span");
  const empty = element("div", { class: "tasks-column-empty" }, icon(isTrashView ? "♲" : "○"), emptyText);
  const list = element("div", { class: "tasks-kanban-column-list" });
  const column = element(
    "section",
    { class: `tasks-kanban-column${isTrashView ? " tasks-trash-column" : ""}` },
    element(
      "header",
      { class: "tasks-kanban-column-header" },
      element(
        "div",
        { class: "tasks-kanban-column-heading" },
        element("span", { class: "tone-dot tasks-status-dot" }),
        title,
      ),
      element("div", { class: "tasks-kanban-column-header-controls" }, count, createTaskButton),
    ),
    list,
  );

  column.tabIndex = -1; // has the focus when the card that had it is gone

  function showStatus({ id, label, color, terminalType }: StatusRecord, dndMode: string): void {
    setAttributes(column, {
      "data-status-id": id,
      "data-status-color": color || "gray",
      "data-terminal-type": terminalType ?? "working",
      "data-task-drop-enabled": !isTrashView && terminalType !== "trash",
      "data-task-dnd-mode": dndMode,
    });
    list.dataset.statusId = id;
    title.textContent = label || "Статус";
    title.title = title.textContent;
    createTaskButton.hidden = isTrashView || terminalType !== null;
    createTaskButton.dataset.statusId = id;
    labelButton(createTaskButton, `Создать task в статусе ${label}`);
  }

  return {
    element: column,
    list,
    update({ status, tasks, dndMode, emptyText: text }) {
      showStatus(status, dndMode);
      emptyText.textContent = text;
      count.textContent = String(tasks.length);
    },
    showCards: (cards) => placeChildren(list, cards.length > 0 ? cards : [empty]),
  };
}
