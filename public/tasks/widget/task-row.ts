import { isSameJson } from "../../../model/json.ts";
import type { AttentionReason } from "../../../model/tasks/api.ts";
import { createIconButton, labelButton } from "../../ui/buttons.ts";
import { element, setAttributes } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";
import type { Row } from "../../ui/rows.ts";
import { placeChildren } from "../../ui/slots.ts";
import { createProjectChip } from "../project-chip.ts";
import type { ShownWidgetItem, WidgetProject } from "../query/widget-summary.ts";
import { formatDateOnly } from "../task-dates.ts";
import { PRIORITY_LABELS } from "../task-texts.ts";
import { VIEWS, type WidgetView } from "./views.ts";

export interface ShownTask {
  item: ShownWidgetItem;
  view: WidgetView;
  /** Nothing can be done with it while a change is saved or the tasks are loaded anew. */
  isResting: boolean;
  canComplete: boolean;
}

/** One task that wants to be looked at. */
export function createTaskRow(): Row<ShownTask> {
  const key = element("span", { class: "tasks-task-key" });
  const priority = element("span");
  const completeButton = createAction("complete-task", "✓");
  const menuButton = createAction("task-actions", "⋯");
  const title = element("h3", { class: "tasks-widget-task-title" });
  const top = element(
    "div",
    { class: "tasks-widget-task-top" },
    key,
    element("div", { class: "tasks-widget-task-top-actions" }, priority, completeButton, menuButton),
  );
  const row = element("article", { "data-task-open": true, role: "button" });
  let shown: ShownTask | null = null;

  function showTask(item: ShownWidgetItem, view: WidgetView): void {
    const level = item.priority || "normal";
    setAttributes(row, {
      "data-priority": level,
      "data-task-id": item.id,
      "aria-label": `Открыть ${item.key}: ${item.title}`,
    });
    key.textContent = item.key;
    priority.className = `tasks-priority tasks-priority-${level}`;
    priority.textContent = PRIORITY_LABELS[level] ?? PRIORITY_LABELS.normal;
    labelButton(completeButton, `Завершить ${item.key}`);
    completeButton.title = "Завершить Task";
    labelButton(menuButton, `Действия для ${item.key}`);
    menuButton.title = "Действия Task";
    for (const button of [completeButton, menuButton]) button.dataset.taskId = item.id;
    title.textContent = item.title;
    title.title = item.title;
    // What stays is left in place: a press that has begun on it becomes a click.
    placeChildren(row, [top, title, createAttentionLine(item, view), createProjectLine(item.projects)]);
  }

  function letRest(isResting: boolean): void {
    row.className = `tasks-widget-task-row ${isResting ? "is-disabled" : "is-interactive"}`;
    row.tabIndex = isResting ? -1 : 0;
    row.ariaDisabled = String(isResting);
    completeButton.disabled = isResting;
    menuButton.disabled = isResting;
  }

  return {
    element: row,
    update(next) {
      const { item, view, isResting, canComplete } = next;
      if (view !== shown?.view || !isSameJson(item, shown.item)) showTask(item, view);
      if (isResting !== shown?.isResting) letRest(isResting);
      if (!canComplete) completeButton.remove();
      else if (!completeButton.parentElement) menuButton.before(completeButton);
      shown = next;
    },
  };
}

function createAction(action: string, glyph: string): HTMLButtonElement {
  const button = createIconButton(glyph, "", "tasks-widget-compact-action");
  setAttributes(button, { "data-tasks-action": action, "data-tasks-widget-control": true });
  return button;
}

/** The most urgent reason; the others are counted, and all stand in the tooltip. */
function createAttentionLine({ primaryReason, reasons }: ShownWidgetItem, view: WidgetView): HTMLElement | false {
  if (!primaryReason) return false;
  const date = element("time", { class: "tasks-widget-task-date" }, formatDateOnly(primaryReason.date));
  date.dateTime = primaryReason.date;
  const sign = icon(view === "overdue" ? "!" : "●");
  sign.className = "tasks-widget-task-attention-dot";
  return element(
    "p",
    {
      class: `tasks-widget-task-attention tasks-widget-task-attention-${view}`,
      title: reasons.map(describeReason).join("\n"),
    },
    sign,
    element("span", { class: "tasks-widget-task-attention-label" }, primaryReason.label || VIEWS[view].label),
    date,
    reasons.length > 1 && element("strong", { class: "tasks-widget-task-reasons-more" }, `+${reasons.length - 1}`),
  );
}

function describeReason({ label, date }: AttentionReason): string {
  return `${label}: ${formatDateOnly(date)}`;
}

function createProjectLine([first, ...others]: WidgetProject[]): HTMLElement | false {
  if (!first) return false;
  const chip = createProjectChip(first);
  chip.classList.add("tasks-widget-project-chip");
  if (first.archived && !first.detached) chip.title = "Проект находится в архивном Workspace";
  return element(
    "div",
    { class: "tasks-widget-task-projects" },
    chip,
    others.length > 0 && element("span", { class: "tasks-project-more" }, `+${others.length}`),
  );
}
