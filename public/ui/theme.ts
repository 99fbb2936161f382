import { setPressed } from "./buttons.ts";
import { showStatus } from "./status-line.ts";
import { isTheme, readStoredTheme, showTheme, storeTheme, type Theme } from "./stored-theme.ts";

const TRANSITION_MS = 920;
const TRANSITION_CLASSES = ["theme-is-transitioning", "theme-to-light", "theme-to-dark"];

/** The theme that the page shows now. */
export function currentTheme(): Theme {
  const shown = document.documentElement.dataset.theme;
  return isTheme(shown) ? shown : readStoredTheme();
}

export function applyTheme(
  theme: Theme,
  options: { persist?: boolean; announce?: boolean; animate?: boolean } = {},
): void {
  const previous = currentTheme();
  showTheme(theme);
  if (options.animate) startThemeTransition(previous, theme);
  if (options.persist !== false) storeTheme(theme);
  syncThemeButtons();
  if (options.announce) showStatus(theme === "light" ? "Светлая тема включена" : "Тёмная тема включена", "success");
}

/** Marks the button of the current theme, on the page or in a part of it that is not shown yet. */
export function syncThemeButtons(root: ParentNode | HTMLElement = document): void {
  const theme = currentTheme();
  const buttons =
    root instanceof HTMLElement && root.dataset.themeValue
      ? [root]
      : root.querySelectorAll<HTMLElement>("[data-theme-value]");
  for (const button of buttons) setPressed(button, button.dataset.themeValue === theme);
}

/** Serves every theme button of the page, whichever screen has drawn it. Returns what ends it. */
export function setupThemeToggle(): () => void {
  const onClick = (event: MouseEvent) => {
    const button = event.target instanceof Element ? event.target.closest<HTMLElement>("[data-theme-value]") : null;
    const theme = button?.dataset.themeValue;
    if (!isTheme(theme) || theme === currentTheme() || button?.matches(":disabled")) return;
    applyTheme(theme, { announce: true, animate: true });
  };
  document.addEventListener("click", onClick);
  applyTheme(currentTheme(), { persist: false });
  return () => document.removeEventListener("click", onClick);
}

let transitionTimer = 0;

function startThemeTransition(previous: Theme, next: Theme): void {
  if (previous === next) return;
  const root = document.documentElement;
  clearTimeout(transitionTimer);
  root.classList.remove(...TRANSITION_CLASSES);
  void root.offsetWidth; // lets an animation that still runs start over
  root.classList.add("theme-is-transitioning", `theme-to-${next}`);
  transitionTimer = window.setTimeout(() => root.classList.remove(...TRANSITION_CLASSES), TRANSITION_MS);
}
