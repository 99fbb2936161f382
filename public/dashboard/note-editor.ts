import { getNoteLines } from "../../model/card-note.ts";
import type { CardNote } from "../../model/dashboard.ts";
import { element } from "../ui/element.ts";
import { toggleOrderedList, toList } from "./note-list.ts";
import { insertNote, insertRuns, renderCardNote } from "./note-markup.ts";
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
  document.execCommand("defaultParagraphSeparator", false, "p");
  editor.addEventListener("beforeinput", (event) => {
    const { dataTransfer } = event;
    if (!dataTransfer) return;
    event.preventDefault();
    insertForeignText(dataTransfer);
  });
  // Whoever deletes everything is left without a paragraph to write in. A command can't run inside another one.
  editor.addEventListener("input", () =>
    queueMicrotask(() => {
      if (!editor.querySelector("p, ol, div")) document.execCommand("formatBlock", false, "p");
    }),
  );
  return editor;
}

/** Runs a command of the toolbar on the selected text. */
export function formatNote(editor: HTMLElement, command: string, value?: string): void {
  editor.focus();
  if (command === "insertOrderedList") {
    toggleOrderedList(editor);
    return;
  }
  if (command === "fontSize") useBrowserSizes(editor);
  document.execCommand(command, false, value);
}

/** The browser's own command takes back only sizes that it could have set itself. */
function useBrowserSizes(editor: HTMLElement): void {
  const selection = getSelection();
  if (!selection) return;
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
  for (const sized of editor.querySelectorAll<HTMLElement>("[data-note-size]")) {
    const font = document.createElement("font");
    font.setAttribute("size", sized.dataset.noteSize === "small" ? "2" : "5");
    font.append(...sized.childNodes);
    sized.replaceWith(font);
  }
  if (anchorNode && focusNode) selection.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset);
}

/** Pasted or dropped markup is reduced to a note, and only markup made from that note gets in. */
function insertForeignText(data: DataTransfer): void {
  const html = data.getData("text/html");
  const text = data.getData("text/plain");
  if (html === "" && text !== "") document.execCommand("insertText", false, text);
  if (html === "") return;
  const note = readPastedNote(html);
  const [line, ...others] = getNoteLines(note);
  if (!line) return; // nothing but pictures
  const caret = getSelection()?.focusNode;
  const isInList = (caret instanceof Element ? caret : caret?.parentElement)?.closest("li") != null;
  if (others.length === 0) insertRuns(line);
  else insertNote(isInList ? toList(note) : note);
}
