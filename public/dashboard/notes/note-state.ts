import { type NoteLine, type NotePlace, type NoteRange, toLines, toNote } from "./note-lines.ts";
import { drawNote, readWholeNote } from "./note-markup.ts";

/** What stands in a note's editor, and what is selected there. */
export interface NoteState {
  lines: NoteLine[];
  selected: NoteRange;
}

export function readState(editor: HTMLElement): NoteState {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : document.createRange();
  return { lines: toLines(readWholeNote(editor)), selected: toNoteRange(editor, range) };
}

export function showState(editor: HTMLElement, { lines, selected }: NoteState): void {
  drawNote(editor, toNote(lines));
  const selection = getSelection();
  selection?.setBaseAndExtent(...findPlace(editor, selected.start), ...findPlace(editor, selected.end));
  selection?.focusNode?.parentElement?.scrollIntoView({ block: "nearest" });
  editor.dispatchEvent(new Event("input"));
}

/** Where a range of the elements lies in the text that they show. */
export function toNoteRange(editor: HTMLElement, range: AbstractRange): NoteRange {
  return {
    start: toPlace(editor, range.startContainer, range.startOffset),
    end: toPlace(editor, range.endContainer, range.endOffset),
  };
}

function toPlace(editor: HTMLElement, node: Node, offset: number): NotePlace {
  const lines = linesIn(editor);
  const before = document.createRange();
  before.setStart(editor, 0);
  before.setEnd(node, offset);
  const line = Math.max(
    0,
    lines.findLastIndex((candidate) => before.comparePoint(candidate, 0) === 0),
  );
  before.setStart(lines[line] ?? editor, 0);
  return { line, offset: before.toString().length };
}

function findPlace(editor: HTMLElement, place: NotePlace): [Node, number] {
  const line = linesIn(editor)[place.line] ?? editor;
  const texts = document.createTreeWalker(line, NodeFilter.SHOW_TEXT);
  let offset = place.offset;
  for (let text = texts.nextNode(); text instanceof Text; text = texts.nextNode()) {
    if (offset <= text.length) return [text, offset];
    offset -= text.length;
  }
  return [line, 0];
}

function linesIn(editor: HTMLElement): Element[] {
  return [...editor.querySelectorAll("p, li")];
}
