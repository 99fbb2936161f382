import { readStoredChoice, storeChoice } from "./stored-choice.ts";

export type Theme = "dark" | "light";

const THEME_STORAGE_KEY = "tamselQuillet.theme";

export function isTheme(value: unknown): value is Theme {
  return value === "dark" || value === "light";
}

/** Dark unless the user chose otherwise. */
export function readStoredTheme(): Theme {
  const stored = readStoredChoice(THEME_STORAGE_KEY);
  return isTheme(stored) ? stored : "dark";
}

export function storeTheme(theme: Theme): void {
  storeChoice(THEME_STORAGE_KEY, theme);
}

/** Colours follow the root element, and so do the browser's own scroll bars and fields. */
export function showTheme(theme: Theme): void {
  document.documentElement.dataset.theme = theme;
  document.documentElement.style.colorScheme = theme;
}
