/** How the links of a card are laid out outside edit mode: big buttons, or a list. */
export type DisplayMode = "large" | "compact";

const DISPLAY_MODE_STORAGE_KEY = "tamselQuillet.displayMode";

export function isDisplayMode(value: unknown): value is DisplayMode {
  return value === "large" || value === "compact";
}

export function loadDisplayMode(): DisplayMode {
  try {
    const stored = localStorage.getItem(DISPLAY_MODE_STORAGE_KEY);
    return isDisplayMode(stored) ? stored : "compact";
  } catch {
    return "compact"; // the browser keeps no storage for this page
  }
}

export function saveDisplayMode(mode: DisplayMode): void {
  try {
    localStorage.setItem(DISPLAY_MODE_STORAGE_KEY, mode);
  } catch {
    // Then the choice lasts until the page closes.
  }
}
