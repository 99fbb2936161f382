import buildSettings from "../../model/build-settings.json" with { type: "json" };
import { createIconButton, setPressed } from "./buttons.ts";
import { element } from "./element.ts";
import { syncThemeButtons } from "./theme.ts";

/**
 * The pieces that the headers of all screens share. Mark and mascot are copies of those in the page's own markup, so
 * that they are drawn in one place only. A scope is the name of the screen that asks: "kanban", "ai-bridge", "recovery".
 */
export const headerKit = {
  createBrand,
  createMascot,
  createThemeToggle,
  syncThemeToggle: syncThemeButtons,
  rewriteSvgIds,
  decorateDashboard,
};

/** A copy of the mark, or nothing when the page has none. */
function createBrand({ scope = "" } = {}): HTMLElement | null {
  const brand = copyOf(brandCorner());
  brand?.classList.replace("dashboard-brand-corner", "tq-global-header-brand");
  brand?.setAttribute("data-tq-brand-scope", scope || "header");
  return brand;
}

let mascotCopies = 0;

/** A copy of the hedgehog. Its ids are its own: the moon's mask would otherwise go when another copy is hidden. */
function createMascot({ scope = "" } = {}): SVGSVGElement | null {
  const mascot = copyOf(mascotScene());
  if (!mascot) return null;
  mascotCopies += 1;
  mascot.classList.add("tq-global-header-mascot");
  mascot.setAttribute("data-tq-mascot-scope", scope || "header");
  mascot.setAttribute("aria-hidden", "true");
  return rewriteSvgIds(mascot, `tq-${idPart(scope)}-${mascotCopies}-`);
}

/** The page-wide click handler serves these buttons like all theme buttons. */
function createThemeToggle({ ariaLabel = "", scope = "" } = {}): HTMLElement {
  const group = element(
    "div",
    {
      class: "button-group tq-global-theme-toggle",
      role: "group",
      "aria-label": ariaLabel || "Тема интерфейса",
      "data-tq-theme-scope": scope || "header",
    },
    themeButton("dark", "☾", "Тёмная тема", "Включить тёмную тему"),
    themeButton("light", "☀", "Светлая тема", "Включить светлую тему"),
  );
  syncThemeButtons(group);
  return group;
}

function themeButton(theme: string, glyph: string, title: string, label: string): HTMLButtonElement {
  const button = createIconButton(glyph, label, "tq-global-theme-button");
  button.title = title;
  button.dataset.themeValue = theme;
  setPressed(button, false);
  return button;
}

/** Puts a prefix before every id below the root, and into every reference to one of them. */
function rewriteSvgIds<Root extends Element>(root: Root, prefix: string): Root {
  const elements = [...root.querySelectorAll("*")];
  const ids = elements.map(({ id }) => id).filter((id) => id !== "");
  for (const part of elements) {
    if (part.id) part.id = prefix + part.id;
    for (const { name, value } of [...part.attributes]) {
      const rewritten = value.replace(/#([^\s")]+)/g, (reference, id) =>
        ids.includes(id) ? `#${prefix}${id}` : reference,
      );
      if (rewritten !== value) part.setAttribute(name, rewritten);
    }
  }
  return root;
}

/** Prepares the dashboard's own pieces, which the copies are made from. */
function decorateDashboard(): void {
  dashboardHeader()?.classList.add("tq-global-header-dashboard");
  brandCorner()?.classList.add("tq-global-header-brand-source");
  mascotScene()?.classList.add("tq-global-header-mascot-source");
  if (buildSettings.makerUrl) brandCorner()?.setAttribute("href", buildSettings.makerUrl);
}

function dashboardHeader(): HTMLElement | null {
  return document.querySelector("#dashboardScreen .header");
}

function brandCorner(): HTMLElement | null {
  return document.querySelector("#dashboardScreen .dashboard-brand-corner");
}

function mascotScene(): SVGSVGElement | null {
  return document.querySelector("#dashboardScreen .header .mascot-scene");
}

function copyOf<Piece extends Element>(piece: Piece | null): Piece | null {
  return piece ? (piece.cloneNode(true) as Piece) : null;
}

/** The scope as it may stand in an id. */
function idPart(scope: string): string {
  return (
    scope
      .toLowerCase()
      .replace(/[^a-z0-9_-]+/g, "-")
      .replace(/^-+|-+$/g, "") || "header"
  );
}
