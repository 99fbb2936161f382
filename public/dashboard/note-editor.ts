import type { CardNote } from "../../model/dashboard.ts";
import { element } from "../ui/element.ts";
import { toggleOrderedList, toList } from "./note-list.ts";
import { insertNote, renderCardNote } from "./note-markup.ts";
import { readPastedNote } from "./pasted-note.ts";

/** The editable text of a note. Everything that changes it goes through the browser's own commands, so it can be undone. */
export function createNoteEditor(label: string, note: CardNote | undefined): HTMLElement {
  const editor = element("div", {
    class: "note-editor",
    role: "textbox",
    spellcheck: "true",
    "aria-multiline": true,
    "aria-label": label,
    "data-placeholder": "Набросайте идею, короткий план или полезную мысль…",
  });
  renderCardNote(editor, note);
  editor.addEventListener("beforeinput", (event) => {
    const { dataTransfer } = event;
    if (!dataTransfer) return;
    event.preventDefault();
    insertForeignText(dataTransfer);
  });
  return editor;
}

/** Runs a command of the toolbar on the selected text. */
export function formatNote(editor: HTMLElement, command: string, value?: string): void {
  editor.focus();
  if (command === "insertOrderedList") toggleOrderedList(editor);
  else document.execCommand(command, false, value);
}

/** Pasted or dropped markup is reduced to a note, and only markup made from that note gets in. */
function insertForeignText(data: DataTransfer): void {
  const html = data.getData("text/html");
  if (html === "") {
    document.execCommand("insertText", false, data.getData("text/plain"));
    return;
  }
  const note = readPastedNote(html);
  const isInList = getSelection()?.focusNode?.parentElement?.closest("li") != null;
  insertNote(isInList ? toList(note) : note);
}
