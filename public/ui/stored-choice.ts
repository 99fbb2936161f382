import { createLastingStore } from "./lasting-store.ts";

/** What the user chose for the look of the page. */
const choices = createLastingStore(globalThis, "");

export function readStoredChoice(key: string): string | null {
  const choice = choices.getItem(key);
  if (choice !== null) storeChoice(key, choice); // the time of its cookie begins anew
  return choice;
}

export function storeChoice(key: string, choice: string): void {
  choices.setItem(key, choice);
}
