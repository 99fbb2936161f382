/** Draws the task screen: its header, and below it one of its views or the reason why there is none. */

import type { Tours } from "../../onboarding/tours.ts";
import { cancelDrag } from "../../ui/drag.ts";
import { element } from "../../ui/element.ts";
import { headerKit } from "../../ui/header-kit.ts";
import type { TaskDetails } from "../details/details.ts";
import { watchLongWait } from "../long-wait.ts";
import type { TaskStore, TaskStoreState } from "../store/store.ts";
import { createFocusKeeper } from "./focus-keeper.ts";
import { createBoardHeader, type ViewMode } from "./header.ts";
import { createKanbanView } from "./kanban-view.ts";
import { describeObstacle } from "./obstacle.ts";
import { createStatePanel } from "./state-panel.ts";
import { createTrashView } from "./trash-view.ts";

/** The tour that this screen has. */
export const TOUR = "kanban.board";

export interface WorkflowScreen {
  element: HTMLElement;
  /** `isWaiting` says that a change takes so long to save that the controls rest meanwhile. */
  update(state: TaskStoreState, isWaiting: boolean): void;
  clearTransientState(): void;
}

interface ScreenParts {
  store: TaskStore;
  details: TaskDetails;
  workflow: WorkflowScreen;
  tours: Tours;
}

export function createBoardScreen(root: HTMLElement, { store, details, workflow, tours }: ScreenParts) {
  const header = createBoardHeader(root, tours);
  const views = { board: createKanbanView(store), trash: createTrashView(store), workflow };
  const body = element("div", { class: "tasks-board-body" });
  const keepFocus = createFocusKeeper(root);
  let viewMode: ViewMode = "board";
  const isLongWait = watchLongWait(draw);

  root.prepend(headerKit.createBrand({ scope: "kanban" }) ?? "", header.element, body);

  /** Brings the screen in line with the tasks. */
  function draw(): void {
    const state = store.getState();
    const isWaiting = isLongWait(state);
    cancelDrag(); // the cards may stand elsewhere in a moment
    if (viewMode === "trash" && state.snapshot.settings.board?.trashDisplayMode === "column") viewMode = "board";
    keepFocus(() => {
      header.update(state, viewMode, isWaiting);
      showInBody(drawBody(state, isWaiting));
      details.render();
    });
    announceToTours();
  }

  function drawBody(state: TaskStoreState, isWaiting: boolean): HTMLElement {
    const obstacle = describeObstacle(state, isWaiting);
    if (obstacle) return createStatePanel(obstacle);
    views[viewMode].update(state, isWaiting);
    return views[viewMode].element;
  }

  /** Views stay where they are, hidden, so that they are found again as they were left. */
  function showInBody(shown: HTMLElement): void {
    findStatePanel()?.remove();
    if (shown.parentElement !== body) body.append(shown);
    for (const view of body.children) (view as HTMLElement).hidden = view !== shown;
  }

  const findStatePanel = () => [...body.children].find(({ classList }) => classList.contains("tasks-board-state"));

  /** Any news, such as a closed panel, may be what a tour has waited for. A reload behind the board is none of its business. */
  function announceToTours(): void {
    const isReady = viewMode === "board" && !findStatePanel() && !details.isOpen();
    if (isReady && !root.hidden) tours.notifyScreenReady(TOUR, { root, autoStart: true });
    else if (tours.getCurrentScreenId() === TOUR) tours.leaveScreen(TOUR);
  }

  return {
    draw,
    backButton: header.backButton,
    closeFilters: views.board.closeFilters,
    getView: () => viewMode,
    showView(next: ViewMode): void {
      if (viewMode === "workflow") workflow.clearTransientState();
      viewMode = next;
      draw();
    },
  };
}
