import { type Child, element } from "./element.ts";
import { headerKit } from "./header-kit.ts";

export interface ScreenHeader {
  /** The screen's name among the copies of the shared pieces. */
  scope: string;
  /** The way back to the dashboard. */
  backButton: HTMLButtonElement;
  overline: string;
  title: string;
  subtitle: string | HTMLElement;
  /** The tour's name for the titles. */
  titlesAnchor?: string;
  /** What stands behind the theme buttons. */
  controls: Child[];
}

/** The header of every screen but the dashboard, whose own stands in the markup. */
export function createScreenHeader({ scope, titlesAnchor, ...parts }: ScreenHeader): HTMLElement {
  const { subtitle } = parts;
  return element(
    "header",
    { class: "header tq-global-header" },
    element(
      "div",
      { class: "tq-global-header-primary" },
      parts.backButton,
      element(
        "div",
        { class: "screen-titles", "data-onboarding-id": titlesAnchor },
        element("p", { class: "screen-overline" }, parts.overline),
        element("h1", { class: "screen-title" }, parts.title),
        typeof subtitle === "string" ? element("p", { class: "screen-subtitle", title: subtitle }, subtitle) : subtitle,
      ),
    ),
    headerKit.createMascot({ scope }),
    element("div", { class: "tq-global-header-controls" }, headerKit.createThemeToggle({ scope }), ...parts.controls),
  );
}
