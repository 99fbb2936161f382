import type { NoteTextSize } from "../../../model/dashboard.ts";
import { element } from "../../ui/element.ts";
import { createNoteFormatter } from "./note-format.ts";
import { keepNoteHistory } from "./note-history.ts";
import { type NoteLine, type NoteRange, replaceText, toggleItems } from "./note-lines.ts";
import { renderCardNote } from "./note-markup.ts";
import { readState, showState, toNoteRange } from "./note-state.ts";
import { readPastedLines } from "./pasted-note.ts";

const SIZES: Record<string, NoteTextSize> = { 2: "small", 3: "normal", 5: "large" };

export interface NoteEditor {
  element: HTMLElement;
  /** Runs a command of the toolbar on the selected text. Sizes are steps on the browser's scale. */
  format(command: string, value?: string): void;
}

/**
 * The editable text of a note. The browser writes within lines. Its ways to format, to join lines, to paste and to make
 * lists would leave styles and loose text behind, so those are done on the note itself.
 */
export function createNoteEditor(label: string, note: unknown): NoteEditor {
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

  const remember = keepNoteHistory(editor);
  const changeFormat = createNoteFormatter(editor);
  function format(command: string, value?: string): void {
    editor.focus();
    remember("other");
    if (command === "insertOrderedList") toggleList(editor);
    else if (command === "fontSize") changeFormat({ size: SIZES[value ?? ""] ?? "normal" });
    else if (command === "bold" || command === "italic" || command === "underline") changeFormat(command);
  }
  editor.addEventListener("beforeinput", (event) => {
    if (event.defaultPrevented) return;
    if (event.inputType.startsWith("format")) {
      event.preventDefault();
      format(event.inputType.slice("format".length).toLowerCase()); // "formatBold", by a key
      return;
    }
    const isTyping = event.inputType === "insertText" || event.inputType.startsWith("delete");
    remember(isTyping ? "typing" : "other");
    if (changeLines(editor, event)) event.preventDefault();
  });
  return { element: editor, format };
}

/** Does what concerns more than the text of one line. True when nothing is left to the browser. */
function changeLines(editor: HTMLElement, event: InputEvent): boolean {
  const { inputType, dataTransfer } = event;
  const [range] = event.getTargetRanges();
  if (!range || /Composition|ByDrag/.test(inputType)) return false;

  const target = toNoteRange(editor, range);
  const html = dataTransfer?.getData("text/html");
  if (html) {
    const lines = readPastedLines(html);
    if (lines.length > 0) replaceLines(editor, target, lines); // else nothing but pictures
    return true;
  }
  if (inputType === "deleteContentBackward" && isAtItemStart(editor)) {
    toggleList(editor);
    return true;
  }
  const isAcrossLines = target.start.line !== target.end.line;
  if (isAcrossLines) replaceLines(editor, target, [{ isItem: false, runs: [] }]);
  if (dataTransfer) document.execCommand("insertText", false, dataTransfer.getData("text/plain"));
  return dataTransfer !== null || (inputType.startsWith("delete") && (isAcrossLines || range.collapsed));
}

function replaceLines(editor: HTMLElement, range: NoteRange, inserted: NoteLine[]): void {
  const { lines } = readState(editor);
  const end = replaceText(lines, range, inserted);
  showState(editor, { lines, selected: { start: end, end } });
}

function toggleList(editor: HTMLElement): void {
  const state = readState(editor);
  toggleItems(state.lines, state.selected);
  showState(editor, state);
}

function isAtItemStart(editor: HTMLElement): boolean {
  const { lines, selected } = readState(editor);
  const isCaret = getSelection()?.isCollapsed === true;
  return isCaret && selected.start.offset === 0 && lines[selected.start.line]?.isItem === true;
}
