/** What can be done to a note. One writes it in lines, some of which are items of a numbered list. */

import type { Node, ResolvedPos } from "prosemirror-model";
import { type Command, Plugin, Selection, TextSelection, type Transaction } from "prosemirror-state";
import type { NoteTextSize } from "../../../model/dashboard.ts";
import { schema } from "./note-schema.ts";

const { list, item, lineBreak } = schema.nodes;

export const isItem = ($place: ResolvedPos): boolean => $place.depth > 1;

/** The lines with selected text. One that is touched only at its edge, as after three clicks, is none of them. */
export function selectedLines({ doc, selection }: { doc: Node; selection: Selection }): { from: number; to: number }[] {
  const { from, to } = selection;
  const lines: { from: number; to: number }[] = [];
  doc.nodesBetween(from, to, (node, pos) => {
    if (node.isTextblock) lines.push({ from: pos + 1, to: pos + 1 + node.content.size });
  });
  if (lines.length > 1 && lines.at(-1)?.from === to && to < Selection.atEnd(doc).to) lines.pop();
  else if (lines.length > 1 && lines[0]?.to === from) lines.shift();
  return lines;
}

/** Makes items of the selected lines, or paragraphs if all of them are items. */
export const toggleList: Command = ({ doc, selection, tr }, dispatch) => {
  const lines = selectedLines({ doc, selection });
  const areItems = lines.every(({ from }) => isItem(doc.resolve(from)));
  for (const { from } of lines) {
    const $line = tr.doc.resolve(tr.mapping.map(from));
    const range = $line.blockRange();
    if (range && areItems) tr.lift(range, 0);
    else if (range && !isItem($line)) tr.wrap(range, [{ type: list }, { type: item }]);
  }
  dispatch?.(tr.scrollIntoView());
  return true;
};

export const setSize =
  (size: NoteTextSize): Command =>
  ({ selection: { empty, from, to }, tr }, dispatch) => {
    const mark = schema.mark("size", { size });
    if (empty) tr.removeStoredMark(mark.type);
    else tr.removeMark(from, to, mark.type);
    if (size !== "normal") empty ? tr.addStoredMark(mark) : tr.addMark(from, to, mark);
    dispatch?.(tr);
    return true;
  };

/** Enter: what is written next looks like the text before. In an empty item it ends the list. */
export const beginLine: Command = (state, dispatch) => {
  const { $from, empty } = state.selection;
  if (empty && isItem($from) && $from.parent.childCount === 0) return toggleList(state, dispatch);
  const marks = state.storedMarks ?? $from.marks();
  const tr = removeSelected(state.tr);
  const place = tr.selection.$from;
  dispatch?.(
    tr
      .split(place.pos, isItem(place) ? 2 : 1)
      .ensureMarks(marks)
      .scrollIntoView(),
  );
  return true;
};

export const breakLine: Command = ({ tr }, dispatch) => {
  dispatch?.(selectText(tr).replaceSelectionWith(lineBreak.create()).scrollIntoView());
  return true;
};

/** Removes what is selected, or joins two lines: of an empty one nothing is left. Letters are left to the browser. */
export const erase =
  (direction: -1 | 1): Command =>
  (state, dispatch) => {
    const { $from: $caret, empty } = state.selection;
    const edge = direction < 0 ? $caret.start() : $caret.end();
    if (empty && $caret.pos !== edge) return false;
    if (empty && direction < 0 && isItem($caret)) return toggleList(state, dispatch);
    const { tr } = state;
    const neighbour = empty && Selection.findFrom(tr.doc.resolve(edge + direction), direction, true);
    if (neighbour) tr.setSelection(TextSelection.between(neighbour.$from, $caret));
    dispatch?.(removeSelected(tr).scrollIntoView());
    return true;
  };

/** Removes the selected text; of whole lines nothing is left. What is written instead looks like it. */
export function removeSelected(tr: Transaction): Transaction {
  const { $from, $to } = tr.selection;
  const marks = $from.marksAcross($to);
  const areWholeLines = !$from.sameParent($to) && $from.parentOffset === 0 && $to.parentOffset === 0;
  if (areWholeLines) tr.deleteRange($from.pos, $to.pos);
  else tr.delete($from.pos, $to.pos);
  return marks ? tr.ensureMarks(marks) : tr;
}

/** What is written over whole lines leaves the next one alone. */
export function selectText(tr: Transaction): Transaction {
  const { from, to, empty } = tr.selection;
  if (empty) return tr;
  const lines = selectedLines(tr);
  const start = Math.max(from, lines[0]?.from ?? from);
  return tr.setSelection(TextSelection.create(tr.doc, start, Math.min(to, lines.at(-1)?.to ?? to)));
}

/** Lists that come to stand one below the other are one. */
export const joinLists = new Plugin({
  appendTransaction(transactions, _before, { doc, tr }) {
    if (!transactions.some(({ docChanged }) => docChanged)) return null;
    doc.forEach((block, pos, index) => {
      if (index > 0 && block.type === list && doc.child(index - 1).type === list) tr.join(tr.mapping.map(pos));
    });
    return tr.docChanged ? tr : null;
  },
});
