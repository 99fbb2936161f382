/**
 * Notes what opened the board. The returned operation finds it again, or what stands in its place: the task widget may
 * have been drawn anew since.
 */
export function rememberOpener(opener: Element | null): () => HTMLElement | null {
  if (!(opener instanceof HTMLElement)) return () => null;
  const { tasksAction: action } = opener.dataset;
  const widget = opener.closest<HTMLElement>(WIDGET);
  const taskId = opener.closest<HTMLElement>(ROW)?.dataset.taskId;
  const view = widget?.dataset.tasksWidgetView;

  return () => {
    if (opener.isConnected && !opener.matches(":disabled")) return opener;
    const successor = widget && document.querySelector<HTMLElement>(WIDGET);
    if (!successor) return null;
    const row = taskId !== undefined && findTaskRow(successor, taskId);
    if (row) return findInRow(row, action);
    // The same button of another task would do the same to that one.
    return findInWidget(successor, taskId === undefined ? action : undefined, view);
  };
}

const WIDGET = "[data-tasks-widget='true']";
const ROW = "[data-task-open='true']";

function findTaskRow(widget: HTMLElement, taskId: string): HTMLElement | null {
  return widget.querySelector<HTMLElement>(`${ROW}[data-task-id="${CSS.escape(taskId)}"]`);
}

/** Nothing while the row is out of use. */
function findInRow(row: HTMLElement, action: string | undefined): HTMLElement | null {
  return findAction(row, action) ?? (row.tabIndex >= 0 ? row : null);
}

function findInWidget(widget: HTMLElement, action?: string, view?: string): HTMLElement | null {
  return (
    findAction(widget, action) ??
    widget.querySelector<HTMLElement>(`[data-tasks-view="${CSS.escape(view ?? "")}"]`) ??
    widget.querySelector<HTMLElement>(".tasks-widget-tab.is-active") ??
    findAction(widget, "create-task") ??
    findAction(widget, "open")
  );
}

function findAction(parent: HTMLElement, action: string | undefined): HTMLElement | null {
  return action ? parent.querySelector<HTMLElement>(`[data-tasks-action="${CSS.escape(action)}"]:enabled`) : null;
}
