import { readStoredChoice, storeChoice } from "../../ui/stored-choice.ts";

/** How the links of a card are laid out outside edit mode: big buttons, or a list. */
export type DisplayMode = "large" | "compact";

const DISPLAY_MODE_STORAGE_KEY = "tamselQuillet.displayMode";

export function isDisplayMode(value: unknown): value is DisplayMode {
  return value === "large" || value === "compact";
}

export function loadDisplayMode(): DisplayMode {
  const stored = readStoredChoice(DISPLAY_MODE_STORAGE_KEY);
  return isDisplayMode(stored) ? stored : "compact";
}

export function saveDisplayMode(mode: DisplayMode): void {
  storeChoice(DISPLAY_MODE_STORAGE_KEY, mode);
}
