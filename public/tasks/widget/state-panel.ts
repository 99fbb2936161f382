import { element } from "../../ui/element.ts";
import { roundIcon } from "../../ui/icons.ts";

export interface WidgetState {
  tone: "neutral" | "warning" | "danger";
  /** Without one, the moon by night and the sun by day: there is nothing to worry about. */
  glyph?: string;
  title: string;
  text: string;
}

const COLORS: Readonly<Record<WidgetState["tone"], string | null>> = { neutral: null, warning: "amber", danger: "red" };

/** Says in place of a list why there is none. */
export function createWidgetStatePanel({ tone, glyph = "", title, text }: WidgetState): HTMLElement {
  const sign = roundIcon(glyph);
  sign.classList.add("tasks-widget-state-icon");
  sign.classList.toggle("tasks-widget-state-icon-theme", glyph === "");
  return element(
    "div",
    { class: `empty-state tasks-widget-state tasks-widget-state-${tone}`, "data-tone": COLORS[tone] },
    sign,
    element(
      "div",
      { class: "tasks-widget-state-content" },
      element("strong", { class: "empty-state-title tasks-widget-state-title" }, title),
      element("p", { class: "empty-state-text tasks-widget-state-text" }, text),
    ),
  );
}

/** Holds the place of the tasks until they are there. */
export function createWidgetSkeleton(): HTMLElement {
  const lines = ["key", "title", "meta"].map((part) => `tasks-widget-skeleton-line tasks-widget-skeleton-${part}`);
  const rows = Array.from({ length: 3 }, () =>
    element("div", { class: "tasks-widget-skeleton-row" }, ...lines.map((look) => element("span", { class: look }))),
  );
  return element("div", { class: "tasks-widget-skeleton" }, ...rows);
}
