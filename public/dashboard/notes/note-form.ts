import { MAX_NOTE_CHARS } from "../../../model/card-note.ts";
import type { CardRecord } from "../../../model/dashboard.ts";
import { createButton, createIconButton, createSmallButton } from "../../ui/buttons.ts";
import { createDialog } from "../../ui/dialog.ts";
import { element } from "../../ui/element.ts";
import { emoji } from "../../ui/icons.ts";
import { createNoteEditor } from "./note-editor.ts";
import { createNoteToolbar } from "./note-toolbar.ts";

export interface NoteForm {
  dialog: HTMLElement;
  editor: HTMLElement;
  closeButton: HTMLButtonElement;
  cancelButton: HTMLButtonElement;
  saveButton: HTMLButtonElement;
  /** While a note is being saved nothing in the dialog can be changed. */
  setSaving(isSaving: boolean): void;
}

/** The dialog with a card's note; without `isEditable` it can only be read. */
export function createNoteForm(card: CardRecord, isEditable: boolean): NoteForm {
  const { element: editor, format } = createNoteEditor(`Заметка: ${card.title}`, card.note);
  const toolbar = createNoteToolbar(format);
  const counter = element("span", { class: "note-counter" });
  const closeButton = createIconButton("×", "Закрыть заметку");
  const cancelButton = createSmallButton("Отмена");
  const saveButton = createButton("button button-primary");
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
    const { length } = editor.textContent.replaceAll("\n", "");
    editor.classList.toggle("is-empty", length === 0 && !editor.querySelector("ol, p + p"));
    const isTooLong = length > MAX_NOTE_CHARS;
    counter.textContent = `${Math.min(length, MAX_NOTE_CHARS)} / ${MAX_NOTE_CHARS}`;
    counter.classList.toggle("is-over-limit", isTooLong);
    saveButton.disabled = isTooLong || editor.contentEditable !== "true";
  }
  function setSaving(isSaving: boolean): void {
    const canChange = isEditable && !isSaving;
    dialog.classList.toggle("is-saving", isSaving);
    editor.contentEditable = String(canChange);
    for (const button of toolbar.querySelectorAll("button")) button.disabled = !canChange;
    for (const button of [closeButton, cancelButton]) button.disabled = isSaving;
    saveButton.textContent = isSaving ? "Сохраняю…" : "Сохранить заметку";
    updateCounter();
  }
  editor.addEventListener("input", updateCounter);
  setSaving(false);
  return { dialog, editor, closeButton, cancelButton, saveButton, setSaving };
}
