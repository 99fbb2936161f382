import { isCardNoteEmpty } from "../../../model/card-note.ts";
import type { CardRecord } from "../../../model/dashboard.ts";
import { createIconButton, setPressed } from "../../ui/buttons.ts";
import { showNotification } from "../../ui/notifications.ts";
import { whileBusy } from "../../ui/while-busy.ts";
import { findCard } from "../document.ts";

/** Opens the card's note, and shows whether there is one. */
export function createCardNoteButton(card: CardRecord): HTMLButtonElement {
  const hasNote = !isCardNoteEmpty(card.note);
  const label = hasNote ? "Открыть заметку карточки" : "Добавить заметку карточки";
  const button = createIconButton("📝", label, hasNote ? "card-note-button has-note" : "card-note-button");
  setPressed(button, hasNote);
  button.setAttribute("aria-haspopup", "dialog");
  button.addEventListener("click", () => void whileBusy(button, () => openNote(card)));
  return button;
}

/** The editor is loaded with the first note. */
async function openNote(card: CardRecord): Promise<void> {
  const dialog = await import("./note-dialog.ts").catch((error) => console.error(error));
  if (dialog) {
    // Another window may have written into it since the button was drawn.
    dialog.openCardNoteDialog(findCard(card.id ?? "") ?? card);
  } else {
    const message = "Модуль заметок не загрузился. Перезапустите приложение.";
    showNotification({ type: "error", title: "Заметка недоступна", message });
  }
}
