import { element } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";
import { page } from "../neighbours.ts";
import { dashboard } from "../state.ts";

/** The second place of the grid: the task widget, or a card that says why there is none. */
export function createPlaceholderBlock(): HTMLElement {
  const settings = dashboard.currentConfig?.taskTracker;
  const title = settings?.title || "Tamsel Tasks";
  const sign = settings?.icon || "✓";
  if (page.capabilities.allows("taskWidget")) return page.tasks.createWidgetSlot({ title, icon: sign });

  return element(
    "article",
    {
      class: "panel card placeholder brand-placeholder workspace-placeholder task-tracker-placeholder",
      "aria-label": title,
      "data-onboarding-id": "dashboard-tasks-widget",
    },
    element(
      "header",
      { class: "card-header" },
      element("div", { class: "card-icon" }, icon(sign)),
      element("div", { class: "card-heading" }, element("h2", { class: "card-title" }, title)),
    ),
    element(
      "div",
      { class: "empty-state" },
      element(
        "p",
        { class: "empty-state-text" },
        "Виджет Task временно недоступен согласно возможностям локального сервера.",
      ),
    ),
  );
}
