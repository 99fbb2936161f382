/** The task screens as the rest of the page sees them: who gets what from whom, and the way to the board and back. */

import type { Tours } from "../onboarding/tours.ts";
import type { Capabilities } from "../runtime/capabilities.ts";
import type { Runtime } from "../runtime/runtime.ts";
import { choose, confirm } from "../ui/choice-dialog.ts";
import { cancelDrag } from "../ui/drag.ts";
import { closeDropdown, createDropdown, focusDropdown, syncDropdown } from "../ui/dropdown.ts";
import { notify } from "../ui/notifications.ts";
import { closeQuestion } from "../ui/question.ts";
import { closeScreen, hideScreen, isScreenShown, prepareScreen, screenElement, showScreen } from "../ui/screens.ts";
import { askBeforeLeaving } from "../ui/unsaved-input.ts";
import { createTaskCommands } from "./actions/commands.ts";
import { createTaskMenu } from "./actions/task-menu.ts";
import { type Board, createBoard } from "./board/board.ts";
import { createTaskDetails } from "./details/details.ts";
import { createProjectLifecycle } from "./lifecycle/lifecycle.ts";
import { watchLocalDay } from "./local-day.ts";
import * as filters from "./query/filters.ts";
import type { TasksApi } from "./requests.ts";
import { rememberOpener } from "./return-focus.ts";
import { createTaskStore } from "./store/store.ts";
import { createTaskWidget } from "./widget/widget.ts";
import { createWorkflowScreen } from "./workflow/workflow.ts";

export interface TrackerNeighbours {
  api: TasksApi;
  capabilities: Capabilities;
  runtime: Pick<Runtime, "getState" | "handleApiError">;
  tours: Tours;
  openRecovery(opener: HTMLElement): void;
}

export type Tracker = ReturnType<typeof createTracker>;

export function createTracker({ api, capabilities, runtime, tours, openRecovery }: TrackerNeighbours) {
  const store = createTaskStore({ api, capabilities, runtime });
  const commands = createTaskCommands({ api, store, notify });
  const openTaskActions = createTaskMenu({ store, commands });
  const projectLifecycle = createProjectLifecycle(commands);
  let board: Board | null = null;
  /** The board was closed over somebody at work on it, perhaps in the middle of a sentence. */
  let isInterrupted = false;

  /** Made when it is first looked at, and drawn only while somebody does. */
  function openBoard(opener?: Element | null, { focusBack = true } = {}): Board | null {
    if (!capabilities.allows("taskBoard")) return null;
    tours.leaveScreen("dashboard");
    const returnFocus = rememberOpener(opener ?? document.activeElement);
    showScreen("tasksScreen", { fillsWindow: true, returnFocus, onEscape, onHide: leaveBoard });
    document.body.classList.add("tasks-screen-open");
    const root = screenElement("tasksScreen");
    board ??= createBoard(root, {
      store,
      details: createTaskDetails(root, { store, commands, onClose: draw }),
      workflow: createWorkflowScreen({ store, commands }),
      commands,
      openTaskActions,
      tours,
      goBack: closeBoard,
      openRecovery,
    });
    board.showBoard();
    if (focusBack) board.takeFocus();
    return board;
  }

  /** Opens the board for the sake of something on it; when that is refused, the board itself is there to go on with. */
  async function openOnBoard(opener: Element | null, open: (board: Board) => Promise<boolean>): Promise<boolean> {
    const opened = openBoard(opener, { focusBack: false });
    if (!opened) return false;
    const isOpen = await open(opened);
    if (!isOpen) opened.takeFocus();
    return isOpen;
  }

  async function closeBoard(): Promise<void> {
    const isDashboardAllowed = capabilities.allows("dashboard");
    await closeScreen("tasksScreen", isDashboardAllowed ? "dashboardScreen" : null);
    if (!isScreenShown("dashboardScreen")) return;
    tours.notifyScreenReady("dashboard", { root: screenElement("dashboardScreen"), autoStart: true });
  }

  function onEscape(event: KeyboardEvent): void {
    event.preventDefault();
    if (!board?.handleEscape()) void closeBoard();
  }

  function leaveBoard(): void {
    cancelDrag();
    tours.leaveScreen("kanban.board");
    document.body.classList.remove("tasks-screen-open");
  }

  /** Nothing may ask for a decision that can't be carried out. What was typed stays where it is. */
  function followCapabilities(): void {
    if (capabilities.allows("taskBoard")) return;
    closeDropdown();
    closeQuestion();
    projectLifecycle.close();
    isInterrupted ||= isScreenShown("tasksScreen");
    hideScreen("tasksScreen");
  }

  const openTaskFromDashboard = async (taskId: string, opener: Element | null = null) =>
    taskId.trim() !== "" && openOnBoard(opener, (shown) => shown.openTask(taskId));
  const openCreateFromDashboard = (opener: Element | null = null) => openOnBoard(opener, (shown) => shown.openCreate());

  const widget = createTaskWidget({
    store,
    commands,
    openTaskActions,
    openBoard,
    openTask: openTaskFromDashboard,
    openCreate: openCreateFromDashboard,
  });

  /** What is hidden is drawn when it is looked at again. */
  function draw(): void {
    if (isScreenShown("tasksScreen")) board?.draw();
    if (isScreenShown("dashboardScreen")) widget.refreshMountedWidgets();
  }

  prepareScreen("dashboardScreen", widget.refreshMountedWidgets);
  capabilities.subscribe(followCapabilities);
  store.subscribe(draw);
  watchLocalDay(draw);
  askBeforeLeaving(() => store.getState().mutation.pending); // others may be waiting behind it

  return {
    store,
    filters,
    dialogs: { choose, confirm, notify, close: closeQuestion },
    dropdown: { create: createDropdown, focus: focusDropdown, sync: syncDropdown, closeActive: closeDropdown },
    actions: { ...commands, openTaskActions },
    projectLifecycle,
    openBoard: (opener?: Element | null, options?: { focusBack?: boolean }) => openBoard(opener, options) !== null,
    openTaskFromDashboard,
    openCreateFromDashboard,
    ...widget,
    closeBoard,
    isBoardOpen: () => isScreenShown("tasksScreen"),

    /** Whether the user is to be led back to the board. Says so once. */
    wasInterrupted(): boolean {
      const was = isInterrupted;
      isInterrupted = false;
      return was;
    },
  };
}
