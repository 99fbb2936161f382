import { setPressed } from "./buttons.ts";
import { showStatus } from "./status-line.ts";
import { isTheme, showTheme, storeTheme, type Theme } from "./stored-theme.ts";

/** Serves every theme button of the page, whichever screen has drawn it. */
export function setupThemeToggle(): void {
  syncThemeButtons();
  document.addEventListener("click", ({ target }) => {
    const button = target instanceof Element ? target.closest<HTMLElement>("[data-theme-value]") : null;
    const theme = button?.dataset.themeValue;
    if (isTheme(theme) && theme !== currentTheme()) applyTheme(theme);
  });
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

function currentTheme(): Theme {
  const shown = document.documentElement.dataset.theme;
  return isTheme(shown) ? shown : "dark";
}

function applyTheme(theme: Theme): void {
  showTheme(theme);
  startThemeTransition(theme);
  storeTheme(theme);
  syncThemeButtons();
  showStatus(theme === "light" ? "Светлая тема включена" : "Тёмная тема включена", "success");
}

const TRANSITION_MS = 920;
const TRANSITION_CLASSES = ["theme-is-transitioning", "theme-to-light", "theme-to-dark"];
let transitionTimer = 0;

function startThemeTransition(theme: Theme): void {
  const root = document.documentElement;
  clearTimeout(transitionTimer);
  root.classList.remove(...TRANSITION_CLASSES);
  void root.offsetWidth; // lets an animation that still runs start over
  root.classList.add("theme-is-transitioning", `theme-to-${theme}`);
  transitionTimer = window.setTimeout(() => root.classList.remove(...TRANSITION_CLASSES), TRANSITION_MS);
}
