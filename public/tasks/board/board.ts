/** What the buttons and cards of the task screen do. */

import type { Tours } from "../../onboarding/tours.ts";
import { cancelDrag } from "../../ui/drag.ts";
import { focusLater } from "../../ui/focus-later.ts";
import type { TaskCommands } from "../actions/commands.ts";
import type { TaskDetails } from "../details/details.ts";
import type { TaskStore } from "../store/store.ts";
import { watchCardDrags } from "./card-drag.ts";
import type { ViewMode } from "./header.ts";
import { createBoardScreen, TOUR, type WorkflowScreen } from "./screen.ts";

export interface BoardNeighbours {
  store: TaskStore;
  details: TaskDetails;
  workflow: WorkflowScreen;
  commands: Pick<TaskCommands, "executeMove">;
  openTaskActions(taskId: string): Promise<void>;
  tours: Tours;
  goBack(): void;
  openRecovery(opener: HTMLElement): void;
}

export type Board = ReturnType<typeof createBoard>;

export function createBoard(root: HTMLElement, neighbours: BoardNeighbours) {
  const { store, details, workflow, commands, openTaskActions, tours, goBack, openRecovery } = neighbours;
  const screen = createBoardScreen(root, { store, details, workflow, tours });

  /** False when unsaved changes keep the user where they are. */
  async function showView(next: ViewMode): Promise<boolean> {
    if (next === screen.getView()) return true;
    if (!(await details.requestClose({ restoreFocus: false }))) return false;
    screen.showView(next);
    return true;
  }

  const leaveWorkflow = () => showViewFrom("board", "[data-tasks-board-action='show-workflow']");

  async function showViewFrom(next: ViewMode, focusedAction: string): Promise<void> {
    if (!(await showView(next))) return;
    await focusLater(() => root.querySelector(focusedAction));
  }

  /** What lies over the board now comes first. */
  function turnToDetails(): void {
    cancelDrag();
    tours.leaveScreen(TOUR);
  }

  async function openTask(taskId: string): Promise<boolean> {
    turnToDetails();
    return (await showView("board")) && details.openTask(taskId, null); // which finds its card when it closes
  }

  async function openCreate(statusId = store.getState().snapshot.settings.defaultStatusId, opener?: HTMLElement) {
    turnToDetails();
    if (!(await showView("board"))) return false;
    const button = root.querySelector<HTMLElement>("[data-tasks-board-action='create-task']");
    return details.openCreate(statusId, opener ?? button ?? screen.backButton);
  }

  const actions: Readonly<Record<string, (button: HTMLElement) => Promise<unknown>>> = {
    back: async () => (await details.requestClose({ restoreFocus: false })) && goBack(),
    // Whatever comes of it, the store tells it to the whole page.
    retry: () => store.load({ force: true }).catch(() => {}),
    "open-recovery": async (button) => openRecovery(button),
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

  watchCardDrags(root, { store, moveTask: commands.executeMove });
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
    draw: screen.draw,
    /** Leaves the other views behind, as one opens the board anew; tasks that could not be loaded get another try. */
    showBoard(): void {
      screen.showView("board");
      store.whenSettled().catch(() => {}); // the store tells it to the whole page
    },
    openTask,
    openCreate,
    /** Or the panel that was left open when the board had to be closed. */
    takeFocus(): void {
      void focusLater(() => root.querySelector(".tasks-details-panel") ?? screen.backButton);
    },

    /** True when there was something to leave before the board itself. */
    handleEscape(): boolean {
      if (details.handleEscape()) return true;
      if (screen.getView() !== "workflow") return screen.getView() === "board" && screen.closeFilters();
      void leaveWorkflow();
      return true;
    },
  };
}

const CARD = "[data-task-open='true']";
