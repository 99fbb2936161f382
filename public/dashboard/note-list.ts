import { getNoteLines } from "../../model/card-note.ts";
import type { CardNote } from "../../model/dashboard.ts";
import { insertNote, readNoteElements } from "./note-markup.ts";

/**
 * Turns the selected paragraphs into a numbered list, which takes in a list beside them, or a list back into paragraphs.
 * The browser's own command would leave a new list inside a paragraph, and the caret at its start.
 */
export function toggleOrderedList(editor: HTMLElement): void {
  const selection = getSelection();
  if (!selection || selection.rangeCount === 0) return;
  const selected = getSelectedBlocks(editor, selection.getRangeAt(0));
  if (selected.every(isList)) {
    document.execCommand("insertOrderedList");
    document.execCommand("formatBlock", false, "p");
    return;
  }
  const blocks = [selected[0]?.previousElementSibling, ...selected, selected.at(-1)?.nextElementSibling].filter(
    (block): block is Element => block != null && (selected.includes(block) || isList(block)),
  );
  const first = blocks[0];
  const last = blocks.at(-1);
  if (!first || !last) return;

  const anchor = describePlace(editor, selection.anchorNode, selection.anchorOffset);
  const focus = describePlace(editor, selection.focusNode, selection.focusOffset);
  selection.setBaseAndExtent(first, 0, last, last.childNodes.length);
  insertNote(toList(readNoteElements(blocks)));
  selection.setBaseAndExtent(...findPlace(editor, anchor), ...findPlace(editor, focus));
}

/** Every line of a note as an item of one list. */
export function toList(note: CardNote): CardNote {
  return { version: 1, blocks: [{ type: "ordered-list", items: getNoteLines(note) }] };
}

function isList(block: Element): boolean {
  return block.nodeName === "OL";
}

function getSelectedBlocks(editor: HTMLElement, range: Range): Element[] {
  const touched = [...editor.children].filter((block) => range.intersectsNode(block));
  // A paragraph selected by three clicks reaches to the start of the next one.
  return range.endOffset === 0 && touched.length > 1 ? touched.slice(0, -1) : touched;
}

/** A position by its line and the characters before it: this stays the same when a line becomes an item. */
interface Place {
  line: number;
  offset: number;
}

function linesOf(editor: HTMLElement): Element[] {
  return [...editor.querySelectorAll("p, li")];
}

function describePlace(editor: HTMLElement, node: Node | null, offset: number): Place {
  const line = linesOf(editor).findIndex((candidate) => candidate.contains(node));
  const before = document.createRange();
  before.setStart(linesOf(editor)[line] ?? editor, 0);
  if (node) before.setEnd(node, offset);
  return { line, offset: before.toString().length };
}

function findPlace(editor: HTMLElement, place: Place): [Node, number] {
  const line = linesOf(editor)[place.line] ?? editor;
  const texts = document.createTreeWalker(line, NodeFilter.SHOW_TEXT);
  let offset = place.offset;
  for (let text = texts.nextNode(); text instanceof Text; text = texts.nextNode()) {
    if (offset <= text.length) return [text, offset];
    offset -= text.length;
  }
  return [line, 0];
}
