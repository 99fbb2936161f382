import { createButton } from "../../ui/buttons.ts";
import { element, setAttributes, setText } from "../../ui/element.ts";
import { createRows } from "../../ui/rows.ts";
import { placeChildren } from "../../ui/slots.ts";
import type { ShownWidgetSummary } from "../query/widget-summary.ts";
import { createWidgetStatePanel } from "./state-panel.ts";
import { createTaskRow, type ShownTask } from "./task-row.ts";
import { VIEW_NAMES, VIEWS, type WidgetView } from "./views.ts";

export type RowOptions = Pick<ShownTask, "isResting" | "canComplete">;

/** Where each list was scrolled to, also for the card that a redraw of the dashboard puts in the place of this one. */
const scrollPositions: Record<WidgetView, number> = { overdue: 0, today: 0 };

/** The overdue tasks and those of today, one list at a time, under their tabs. */
export function createAttentionLists() {
  const tabs = VIEW_NAMES.map(createTab);
  const list = element("div", { class: "scrolling-list tasks-widget-task-list" });
  const showRows = createRows(list, ({ item }: ShownTask) => item.id, createTaskRow);
  const panel = element("section", { class: "tasks-widget-view", role: "tabpanel" });
  let shown: WidgetView | null = null;

  const keepPosition = () => {
    if (shown && list.checkVisibility()) scrollPositions[shown] = list.scrollTop;
  };
  list.addEventListener("scroll", keepPosition);

  return {
    elements: [
      element(
        "div",
        { class: "tasks-widget-tabs", role: "tablist", "aria-label": "Представление Task, требующих внимания" },
        ...tabs.map((tab) => tab.element),
      ),
      panel,
    ],

    update(summary: ShownWidgetSummary, view: WidgetView, options: RowOptions): void {
      for (const tab of tabs) tab.update(summary, view);
      const isNew = view !== shown;
      if (isNew) keepPosition(); // the browser tells of scrolling a little later
      const position = scrollPositions[view];
      shown = view;
      setAttributes(panel, { "data-tasks-widget-panel": view, "aria-label": VIEWS[view].label });
      const { items } = summary[view];
      showRows(items.map((item) => ({ item, view, ...options })));
      if (items.length > 0) placeChildren(panel, [list]);
      else if (isNew || list.isConnected || !panel.firstChild) panel.replaceChildren(createEmptyPanel(view));
      if (isNew) list.scrollTop = position;
      // A new card is not on the page yet, and can't be scrolled before.
      if (isNew && !panel.isConnected) requestAnimationFrame(() => list.scrollTo(0, position));
    },
  };
}

function createTab(view: WidgetView) {
  const count = element("strong", { class: "tasks-widget-tab-count" });
  const tab = createButton(
    "tasks-widget-tab",
    element("span", { class: "tasks-widget-tab-label" }, VIEWS[view].label),
    count,
  );
  setAttributes(tab, { role: "tab", "data-tasks-action": "switch-view", "data-tasks-view": view });
  return {
    element: tab,
    update(summary: ShownWidgetSummary, active: WidgetView): void {
      const isActive = view === active;
      setText(count, String(summary[view].count));
      tab.ariaSelected = String(isActive);
      tab.tabIndex = isActive ? 0 : -1;
      tab.classList.toggle("is-active", isActive);
    },
  };
}

function createEmptyPanel(view: WidgetView): HTMLElement {
  return createWidgetStatePanel({ tone: "neutral", title: VIEWS[view].emptyTitle, text: VIEWS[view].emptyText });
}
