import { setPressed } from "../../ui/buttons.ts";
import { readStoredChoice, storeChoice } from "../../ui/stored-choice.ts";

/** How the links of a card are laid out outside edit mode: big buttons, or a list. */
type DisplayMode = "large" | "compact";

const DISPLAY_MODE_STORAGE_KEY = "tamselQuillet.displayMode";

export function setupDisplayModeToggle(): void {
  for (const button of modeButtons()) {
    button.addEventListener("click", () => {
      const mode = readMode(button.dataset.displayMode);
      updateDisplayModeUI(mode);
      saveDisplayMode(mode);
    });
  }
  updateDisplayModeUI(loadDisplayMode());
}

function loadDisplayMode(): DisplayMode {
  return readMode(readStoredChoice(DISPLAY_MODE_STORAGE_KEY));
}

function saveDisplayMode(mode: DisplayMode): void {
  storeChoice(DISPLAY_MODE_STORAGE_KEY, mode);
}

function readMode(value: unknown): DisplayMode {
  return value === "large" ? "large" : "compact";
}

function updateDisplayModeUI(mode: DisplayMode): void {
  document.body.classList.toggle("display-large", mode === "large");
  document.body.classList.toggle("display-compact", mode === "compact");
  for (const button of modeButtons()) setPressed(button, button.dataset.displayMode === mode);
}

function modeButtons(): NodeListOf<HTMLElement> {
  return document.querySelectorAll("[data-display-mode]");
}
