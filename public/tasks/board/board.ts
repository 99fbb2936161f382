/** The task screen: which of its views is shown, and what the buttons and cards on it do. */

import type { Tours } from "../../onboarding/tours.ts";
import { cancelDrag } from "../../ui/drag.ts";
import { element } from "../../ui/element.ts";
import { headerKit } from "../../ui/header-kit.ts";
import type { TaskCommands } from "../commands.ts";
import { watchLongWait } from "../long-wait.ts";
import type { TaskStore, TaskStoreState } from "../store.ts";
import { watchCardDrags } from "./card-drag.ts";
import { createFocusKeeper } from "./focus-keeper.ts";
import { createBoardHeader } from "./header.ts";
import { createKanbanView } from "./kanban-view.ts";
import { createStatePanel, type StatePanel } from "./state-panel.ts";
import { createTrashView } from "./trash-view.ts";

export type ViewMode = "board" | "trash" | "workflow";

/** The panel over the board that shows one task, or a new one. */
export interface TaskDetails {
  render(state: TaskStoreState): void;
  openTask(taskId: string, opener?: HTMLElement | null): Promise<boolean>;
  openCreate(statusId: string | null | undefined, opener?: HTMLElement | null): Promise<boolean>;
  isOpen(): boolean;
  /** False when it stays open: for the sake of unsaved changes, or of a save that is under way. */
  requestClose(options?: { restoreFocus?: boolean }): Promise<boolean>;
  handleEscape(): boolean;
}

export interface WorkflowScreen {
  element: HTMLElement;
  /** `isWaiting` says that a change takes so long to save that the controls rest meanwhile. */
  update(state: TaskStoreState, isWaiting: boolean): void;
  clearTransientState(): void;
}

export interface BoardNeighbours {
  store: TaskStore;
  details: TaskDetails;
  workflow: WorkflowScreen;
  commands: Pick<TaskCommands, "executeMove">;
  openTaskActions(taskId: string): Promise<void>;
  tours: Tours;
  goBack(): void;
}

export type Board = ReturnType<typeof createBoard>;

export function createBoard(root: HTMLElement, neighbours: BoardNeighbours) {
  const { store, details, workflow, commands, openTaskActions, tours, goBack } = neighbours;
  const header = createBoardHeader(root, tours);
  const views = { board: createKanbanView(store), trash: createTrashView(store), workflow };
  const body = element("div", { class: "tasks-board-body" });
  let viewMode: ViewMode = "board";
  const isLongWait = watchLongWait(draw);

  root.prepend(headerKit.createBrand({ scope: "kanban" }) ?? "", header.element, body);
  const keepFocus = createFocusKeeper(root);
  watchCardDrags(root, { store, moveTask: commands.executeMove });

  /** Brings the screen in line with the tasks. */
  function draw(): void {
    const state = store.getState();
    const isWaiting = isLongWait(state);
    cancelDrag(); // the cards may stand elsewhere in a moment
    if (viewMode === "trash" && state.snapshot.settings.board?.trashDisplayMode === "column") viewMode = "board";
    keepFocus(() => {
      header.update(state, viewMode, isWaiting);
      const obstacle = describeObstacle(state, isWaiting);
      if (obstacle) {
        showInBody(createStatePanel(obstacle));
      } else {
        views[viewMode].update(state, isWaiting);
        showInBody(views[viewMode].element);
      }
      details.render(state);
    });
    announceToTours(state);
  }

  /** Views stay where they are, hidden, so that they are found again as they were left. */
  function showInBody(shown: HTMLElement): void {
    body.querySelector(":scope > .tasks-board-state")?.remove();
    if (shown.parentElement !== body) body.append(shown);
    for (const view of body.children) (view as HTMLElement).hidden = view !== shown;
  }

  /** Any news, such as a closed panel, may be what a tour has waited for. */
  function announceToTours({ phase }: TaskStoreState): void {
    const isReady = viewMode === "board" && (phase === "ready" || phase === "empty") && !details.isOpen();
    if (isReady && !root.hidden) tours.notifyScreenReady(TOUR, { root, autoStart: true });
    else if (tours.getCurrentScreenId() === TOUR) tours.leaveScreen(TOUR);
  }

  /** False when unsaved changes keep the user where they are. */
  async function showView(next: ViewMode): Promise<boolean> {
    if (next === viewMode) return true;
    if (!(await details.requestClose({ restoreFocus: false }))) return false;
    if (viewMode === "workflow") workflow.clearTransientState();
    viewMode = next;
    draw();
    return true;
  }

  const leaveWorkflow = () => showViewFrom("board", "[data-tasks-board-action='show-workflow']");

  async function showViewFrom(next: ViewMode, focusedAction: string): Promise<void> {
    if (!(await showView(next))) return;
    await new Promise(requestAnimationFrame);
    root.querySelector<HTMLElement>(focusedAction)?.focus({ preventScroll: true });
  }

  /** What lies over the board now comes first. */
  function turnToDetails(): void {
    cancelDrag();
    tours.leaveScreen(TOUR);
  }

  async function openTask(taskId: string, opener?: HTMLElement): Promise<boolean> {
    turnToDetails();
    if (!(await showView("board"))) return false;
    const card = root.querySelector<HTMLElement>(`.tasks-kanban-card[data-task-id="${CSS.escape(taskId)}"]`);
    return details.openTask(taskId, opener ?? card ?? header.backButton);
  }

  async function openCreate(statusId = store.getState().snapshot.settings.defaultStatusId, opener?: HTMLElement) {
    turnToDetails();
    if (!(await showView("board"))) return false;
    const button = root.querySelector<HTMLElement>("[data-tasks-board-action='create-task']");
    return details.openCreate(statusId, opener ?? button ?? header.backButton);
  }

  const actions: Readonly<Record<string, (button: HTMLElement) => Promise<unknown>>> = {
    back: async () => (await details.requestClose({ restoreFocus: false })) && goBack(),
    // Whatever comes of it, the store tells it to the whole page.
    retry: () => store.load({ force: true }).catch(() => {}),
    "show-workflow": () => showViewFrom("workflow", "[data-workflow-action='back-to-board']"),
    "leave-workflow": leaveWorkflow,
    "show-trash": () => showViewFrom("trash", "[data-tasks-board-action='show-board']"),
    "show-board": () => showViewFrom("board", "[data-tasks-board-action='show-trash']"),
    "task-actions": ({ dataset }) => openTaskActions(dataset.taskId ?? ""),
    "create-task": (button) => openCreate(undefined, button),
    "create-in-status": (button) => openCreate(button.dataset.statusId, button),
  };

  function openCard(card: HTMLElement): void {
    turnToDetails();
    void details.openTask(card.dataset.taskId ?? "", card);
  }

  root.addEventListener("click", ({ target }) => {
    if (!(target instanceof Element)) return;
    const control = target.closest<HTMLElement>("button, a, input, textarea, select, label");
    const card = target.closest<HTMLElement>(CARD);
    if (control) void actions[control.dataset.tasksBoardAction ?? ""]?.(control);
    else if (card) openCard(card);
  });
  root.addEventListener("keydown", (event) => {
    const { target, key } = event;
    if (!(target instanceof HTMLElement) || !target.matches(CARD) || (key !== "Enter" && key !== " ")) return;
    event.preventDefault();
    openCard(target);
  });

  return {
    draw,
    openTask,
    openCreate,
    focusBackButton: () => header.backButton.focus({ preventScroll: true }),

    /** Leaves the other views behind, as one opens the board anew. */
    showBoard(): void {
      if (viewMode === "workflow") workflow.clearTransientState();
      viewMode = "board";
      draw();
    },

    /** True when there was something to leave before the board itself. */
    handleEscape(): boolean {
      if (details.handleEscape()) return true;
      if (viewMode === "workflow") {
        void leaveWorkflow();
        return true;
      }
      return viewMode === "board" && views.board.closeFilters();
    },
  };
}

const TOUR = "kanban.board";
const CARD = "[data-task-open='true']";

/** Why there is nothing to work with. A short reload leaves the tasks in sight. */
function describeObstacle({ phase, snapshot, error }: TaskStoreState, isWaiting: boolean): StatePanel | null {
  if (phase === "idle" || (phase === "loading" && (isWaiting || snapshot.revision === null))) {
    return {
      kind: "loading",
      glyph: "◌",
      title: "Загружаем Kanban",
      text: "Получаем workflow и задачи с локального сервера Task.",
    };
  }
  if (phase === "blocked") {
    return {
      kind: "blocked",
      glyph: "!",
      title: "Хранилище Task заблокировано",
      text: error?.message || "Хранилище переведено в защитный режим для защиты данных.",
      canRetry: true,
    };
  }
  if (phase === "error") {
    return {
      kind: "error",
      glyph: "!",
      title: "Не удалось открыть Task Tracker",
      text: error?.message || "Проверьте локальный сервер и повторите загрузку.",
      canRetry: true,
    };
  }
  return null;
}
