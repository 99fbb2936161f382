import { setPressed } from "../../ui/buttons.ts";
import { readStoredChoice, storeChoice } from "../../ui/stored-choice.ts";

const STORAGE_KEY = "tamselQuillet.displayMode";

/** Lets the user choose how the links of a card are laid out outside edit mode: as big buttons, or as a list. */
export function setUpDisplayMode(): void {
  for (const button of modeButtons()) {
    button.addEventListener("click", () => {
      const mode = button.dataset.displayMode ?? "";
      showDisplayMode(mode);
      storeChoice(STORAGE_KEY, mode);
    });
  }
  showDisplayMode(readStoredChoice(STORAGE_KEY));
}

function showDisplayMode(choice: string | null): void {
  const mode = choice === "large" ? "large" : "compact";
  document.body.classList.toggle("display-large", mode === "large");
  document.body.classList.toggle("display-compact", mode === "compact");
  for (const button of modeButtons()) setPressed(button, button.dataset.displayMode === mode);
}

function modeButtons(): NodeListOf<HTMLElement> {
  return document.querySelectorAll("[data-display-mode]");
}
