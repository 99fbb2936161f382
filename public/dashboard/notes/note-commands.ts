/** What can be done to a note. One writes it in lines, some of which are items of a numbered list. */

import { toggleMark } from "prosemirror-commands";
import { redo, undo } from "prosemirror-history";
import type { ResolvedPos } from "prosemirror-model";
import { type Command, Plugin, Selection, TextSelection, type Transaction } from "prosemirror-state";
import type { NoteTextSize } from "../../../model/dashboard.ts";
import { schema } from "./note-schema.ts";

const { list, item, lineBreak } = schema.nodes;

export const isItem = ($place: ResolvedPos): boolean => $place.depth > 1;

/** Makes items of the selected lines, or paragraphs if all of them are items. */
const toggleList: Command = (state, dispatch) => {
  const { tr, doc } = state;
  const { from, to } = selectText(state.tr).selection;
  const lines: number[] = [];
  doc.nodesBetween(from, to, (node, pos) => {
    if (node.isTextblock) lines.push(pos + 1);
  });
  const areItems = lines.every((line) => isItem(doc.resolve(line)));
  for (const line of lines) {
    const $line = tr.doc.resolve(tr.mapping.map(line));
    const range = $line.blockRange();
    if (range && areItems) tr.lift(range, 0);
    else if (range && !isItem($line)) tr.wrap(range, [{ type: list }, { type: item }]);
  }
  dispatch?.(tr.scrollIntoView());
  return true;
};

const toggle = (mark: "bold" | "italic" | "underline") =>
  toggleMark(schema.marks[mark], null, { removeWhenPresent: false, includeWhitespace: true });

const setSize =
  (size: NoteTextSize): Command =>
  ({ selection: { empty, from, to }, tr }, dispatch) => {
    const mark = schema.mark("size", { size });
    if (empty) tr.removeStoredMark(mark.type);
    else tr.removeMark(from, to, mark.type);
    if (size !== "normal") empty ? tr.addStoredMark(mark) : tr.addMark(from, to, mark);
    dispatch?.(tr);
    return true;
  };

/** What is written next looks like the text before. In an empty item it ends the list. */
const beginLine: Command = (state, dispatch) => {
  const { $from, empty } = state.selection;
  if (empty && isItem($from) && $from.parent.childCount === 0) return toggleList(state, dispatch);
  const marks = state.storedMarks ?? $from.marks();
  const tr = removeSelected(state.tr);
  tr.split(tr.selection.from, isItem(tr.selection.$from) ? 2 : 1).ensureMarks(marks);
  dispatch?.(tr.scrollIntoView());
  return true;
};

const breakLine: Command = ({ tr }, dispatch) => {
  dispatch?.(selectText(tr).replaceSelectionWith(lineBreak.create()).scrollIntoView());
  return true;
};

/** Removes what is selected, or joins two lines: of an empty one nothing is left. Letters are left to the browser. */
const erase =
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

/** By the commands and values that the toolbar's buttons carry. */
export const FORMATS: Record<string, Command> = {
  bold: toggle("bold"),
  italic: toggle("italic"),
  underline: toggle("underline"),
  insertOrderedList: toggleList,
  fontSize2: setSize("small"),
  fontSize3: setSize("normal"),
  fontSize5: setSize("large"),
};

export const KEYS: Record<string, Command> = {
  Enter: beginLine,
  "Shift-Enter": breakLine,
  Backspace: erase(-1),
  "Shift-Backspace": erase(-1),
  "Mod-Backspace": erase(-1),
  Delete: erase(1),
  "Mod-Delete": erase(1),
  "Mod-b": toggle("bold"),
  "Mod-i": toggle("italic"),
  "Mod-u": toggle("underline"),
  "Mod-z": undo,
  "Mod-y": redo,
  "Shift-Mod-z": redo,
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

/** Leaves out a line that is touched only at its edge, as after three clicks. */
export function selectText(tr: Transaction): Transaction {
  const { doc, selection } = tr;
  const { $from, $to } = selection;
  if ($from.sameParent($to)) return tr;
  const endsBefore = $to.parentOffset === 0 && $to.pos < Selection.atEnd(doc).to;
  const startsAfter = !endsBefore && $from.pos === $from.end();
  const from = startsAfter ? Selection.near(doc.resolve($from.after())).from : $from.pos;
  const to = endsBefore ? Selection.near(doc.resolve($to.before()), -1).to : $to.pos;
  return tr.setSelection(TextSelection.create(doc, from, to));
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
