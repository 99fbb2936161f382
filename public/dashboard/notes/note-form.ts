import { MAX_NOTE_CHARS } from "../../../model/card-note.ts";
import type { CardRecord } from "../../../model/dashboard.ts";
import { createButton, createIconButton, createSmallButton } from "../../ui/buttons.ts";
import { createDialog } from "../../ui/dialog.ts";
import { element } from "../../ui/element.ts";
import { emoji } from "../../ui/icons.ts";
import { createNoteEditor } from "./note-editor.ts";
import { createNoteToolbar } from "./note-toolbar.ts";

/** The dialog with a card's note; without `isEditable` it can only be read. */
export function createNoteForm(card: CardRecord, isEditable: boolean) {
  const editor = element("div", {
    class: "note-editor",
    role: "textbox",
    spellcheck: "true",
    "aria-multiline": true,
    "aria-label": `Заметка: ${card.title}`,
    "data-placeholder": "Набросайте идею, короткий план или полезную мысль…",
  });
  const { format, isChanged, setEditable, destroy } = createNoteEditor(editor, card.note, updateCounter);
  const toolbar = createNoteToolbar(format);
  const counter = element("span", { class: "note-counter" });
  const closeButton = createIconButton("×", "Закрыть заметку");
  const cancelButton = createSmallButton("Отмена");
  const saveButton = createButton("button button-primary", "Сохранить заметку");
  const help = isEditable
    ? "Заметка хранится вместе с карточкой в config.json."
    : "Просмотр доступен, но сохранение отключено в режиме восстановления.";
  const dialog = createDialog({
    className: "dialog-note-editor",
    eyebrow: card.kind === "project" ? "Заметка проекта" : "Заметка карточки",
    title: [emoji(card.icon), " ", card.title],
    closeButton,
    content: [toolbar, editor],
    footer: [element("p", { class: "dialog-note" }, help), counter, cancelButton, saveButton],
  });

  function updateCounter(): void {
    const { length } = editor.textContent;
    editor.classList.toggle("is-empty", length === 0 && !editor.querySelector("ol, p + p, br + br"));
    const isTooLong = length > MAX_NOTE_CHARS;
    counter.textContent = `${Math.min(length, MAX_NOTE_CHARS)} / ${MAX_NOTE_CHARS}`;
    counter.classList.toggle("is-over-limit", isTooLong);
    saveButton.disabled = isTooLong || !isEditable;
  }
  /** While a note is being saved nothing in the dialog can be changed. */
  function setSaving(isSaving: boolean): void {
    const canChange = isEditable && !isSaving;
    dialog.classList.toggle("is-saving", isSaving);
    setEditable(canChange);
    for (const button of toolbar.querySelectorAll("button")) button.disabled = !canChange;
    for (const button of [closeButton, cancelButton]) button.disabled = isSaving;
  }
  setSaving(false);
  updateCounter();
  return { dialog, editor, closeButton, cancelButton, saveButton, isChanged, setSaving, destroy };
}
