/** The card of the dashboard that says which tasks want to be looked at today, and leads to the board. */

import { notify } from "../../ui/notifications.ts";
import type { TaskCommands } from "../actions/commands.ts";
import { watchLongWait } from "../long-wait.ts";
import { selectWidgetSummary } from "../query/widget-summary.ts";
import { rememberOpener } from "../return-focus.ts";
import type { TaskStore } from "../store/store.ts";
import { formatTaskKey } from "../task-texts.ts";
import { createWidgetCard, type WidgetContent, type WidgetOptions } from "./card.ts";
import { VIEW_NAMES, type WidgetView } from "./views.ts";

export interface WidgetNeighbours {
  store: TaskStore;
  commands: Pick<TaskCommands, "executeMove">;
  openTaskActions(taskId: string): Promise<void>;
  openBoard(opener: HTMLElement): unknown;
  openTask(taskId: string, opener: HTMLElement): unknown;
  openCreate(opener: HTMLElement): unknown;
}

export function createTaskWidget(neighbours: WidgetNeighbours) {
  const { store, commands, openTaskActions, openBoard, openTask, openCreate } = neighbours;
  const cards = new WeakMap<Element, (content: WidgetContent) => void>();
  /** Follows the tasks when they are first shown, and after that only the user. */
  let chosenView: WidgetView | null = null;
  const isLongWait = watchLongWait(() => refreshMountedWidgets());
  let isWaiting = false;
  /** Finds the control that a change under way has taken the focus from. */
  let findLostFocus: (() => HTMLElement | null) | null = null;

  function readContent(state = store.getState()): WidgetContent {
    const summary = selectWidgetSummary(state.snapshot);
    const view = chosenView ?? (summary.overdue.count > 0 ? "overdue" : "today");
    if (state.phase === "ready") chosenView = view;
    const done = store.getDoneStatus(state.snapshot);
    return { state, summary, view, isWaiting, canComplete: done !== null && done.enabled !== false };
  }

  /** Brings all widgets on the page in line with the tasks. The focus that a change takes is back when it has ended. */
  function refreshMountedWidgets(state = store.getState()): void {
    const focused = document.activeElement?.closest(WIDGET) ? document.activeElement : null;
    const findFocused = rememberOpener(focused);
    isWaiting = isLongWait(state);
    const content = readContent(state);
    for (const card of document.querySelectorAll(WIDGET)) cards.get(card)?.(content);
    if (focused) findLostFocus = focused.isConnected && !focused.matches(":disabled") ? null : findFocused;
    if (state.mutation.pending || state.phase === "loading") return;
    if (document.activeElement === document.body) findLostFocus?.()?.focus({ preventScroll: true });
    findLostFocus = null;
  }

  function switchView(view: WidgetView): void {
    chosenView = view;
    refreshMountedWidgets();
    document.querySelector<HTMLElement>(`${WIDGET} [data-tasks-view="${view}"]`)?.focus({ preventScroll: true });
  }

  async function completeTask(taskId: string): Promise<void> {
    const task = store.getTask(taskId);
    const done = store.getDoneStatus();
    if (!task || !done || done.enabled === false) {
      notify("Task или статус Done больше не доступны в текущем состоянии.", { tone: "warning", icon: "!" });
      return;
    }
    await commands.executeMove(task.id, done.id, {}, { successMessage: `${formatTaskKey(task)} завершён.` });
  }

  const actions: Readonly<Record<string, (button: HTMLElement, taskId: string) => unknown>> = {
    open: (button) => openBoard(button),
    "switch-view": ({ dataset }) => switchView(dataset.tasksView as WidgetView),
    "create-task": (button) => openCreate(button),
    "task-actions": (_, taskId) => openTaskActions(taskId),
    "complete-task": (_, taskId) => completeTask(taskId),
  };

  function onClick({ target }: MouseEvent): void {
    const button = (target as Element).closest<HTMLElement>("[data-tasks-action]");
    const row = (target as Element).closest<HTMLElement>(ROW);
    if (button) void actions[button.dataset.tasksAction ?? ""]?.(button, button.dataset.taskId ?? "");
    else if (row && !isWaiting) void openTask(row.dataset.taskId ?? "", row);
  }

  function onKeyDown(event: KeyboardEvent): void {
    const target = event.target as HTMLElement;
    const view = target.dataset.tasksView && VIEW_KEYS[event.key];
    const opensTask = target.matches(ROW) && (event.key === "Enter" || event.key === " ");
    if (!view && !opensTask) return;
    event.preventDefault();
    if (view) switchView(view);
    else if (!isWaiting) void openTask(target.dataset.taskId ?? "", target);
  }

  return {
    createWidgetSlot(options: WidgetOptions = {}): HTMLElement {
      const card = createWidgetCard(options);
      cards.set(card.element, card.update);
      card.update(readContent());
      card.element.addEventListener("click", onClick);
      card.element.addEventListener("keydown", onKeyDown);
      return card.element;
    },

    refreshMountedWidgets,
  };
}

const WIDGET = "[data-tasks-widget='true']";
const ROW = "[data-task-open='true']";

const VIEW_KEYS: Readonly<Record<string, WidgetView | undefined>> = {
  ArrowLeft: VIEW_NAMES[0],
  Home: VIEW_NAMES[0],
  ArrowRight: VIEW_NAMES[1],
  End: VIEW_NAMES[1],
};
