/** What can be done to a note. One writes it in lines, some of which are items of a numbered list. */

import {
  chainCommands,
  deleteSelection,
  joinTextblockBackward,
  joinTextblockForward,
  lift,
  liftEmptyBlock,
  toggleMark,
} from "prosemirror-commands";
import { redo, undo } from "prosemirror-history";
import type { Command, EditorState, Selection, Transaction } from "prosemirror-state";
import type { NoteTextSize } from "../../../model/dashboard.ts";
import { isItem, schema } from "./note-schema.ts";
import { selectText } from "./note-selecting.ts";

const { list, item, lineBreak } = schema.nodes;

/** Makes items of the selected lines, or paragraphs if all of them are items. */
const toggleList: Command = (state, dispatch) => {
  const tr = splitAtBreaks(state);
  const { doc, selection } = tr;
  const lines: number[] = [];
  doc.nodesBetween(selection.from, lastOf(selection), (node, pos) => {
    if (node.isTextblock) lines.unshift(pos + 1);
  });
  const areItems = lines.every((line) => isItem(doc.resolve(line)));
  for (const line of lines) {
    const range = tr.doc.resolve(line).blockRange();
    if (range && areItems) tr.lift(range, 0);
    else if (range?.depth === 0) tr.wrap(range, [{ type: list }, { type: item }]);
  }
  dispatch?.(tr.scrollIntoView());
  return true;
};

/** Makes paragraphs of the selected lines that only line breaks keep apart, as in a pasted chat. */
function splitAtBreaks(state: EditorState): Transaction {
  const tr = selectText(state);
  const { doc, selection } = tr;
  const hasBreak = (from: number, to: number) => doc.textBetween(from, to).includes("\n");
  doc.nodesBetween(selection.from, lastOf(selection), (line, pos, parent) => {
    if (!line.isTextblock || parent !== doc) return;
    line.forEach(({ type }, offset) => {
      const end = pos + 1 + offset;
      if (type !== lineBreak || hasBreak(end + 1, selection.from) || hasBreak(lastOf(selection), end)) return;
      const next = tr.mapping.map(end + 1);
      tr.split(next).delete(next - 1, next);
    });
  });
  return tr;
}

/** A line at whose start the selection ends is not meant. */
const lastOf = ({ from, to }: Selection): number => Math.max(from, to - 1);

const toggle = (mark: "bold" | "italic" | "underline") =>
  toggleMark(schema.marks[mark], null, { removeWhenPresent: false, includeWhitespace: true });

const setSize =
  (size: NoteTextSize): Command =>
  ({ selection: { empty, from, to }, tr }, dispatch) => {
    const mark = schema.mark("size", { size });
    if (size === "normal") empty ? tr.removeStoredMark(mark.type) : tr.removeMark(from, to, mark.type);
    else empty ? tr.addStoredMark(mark) : tr.addMark(from, to, mark);
    dispatch?.(tr);
    return true;
  };

const splitLine: Command = ({ tr }, dispatch) => {
  const { $from } = tr.deleteSelection().selection;
  dispatch?.(tr.split($from.pos, isItem($from) ? 2 : 1).scrollIntoView());
  return true;
};

const breakLine: Command = ({ tr }, dispatch) => {
  dispatch?.(tr.replaceSelectionWith(lineBreak.create()).scrollIntoView());
  return true;
};

const leaveList: Command = (state, dispatch) => state.selection.$from.parentOffset === 0 && lift(state, dispatch);

/** What follows stays as it is, such as the first item of a list. */
const removeEmptyLine: Command = ({ selection: { $from }, doc, tr }, dispatch) => {
  if ($from.parent.content.size > 0 || $from.after(1) === doc.content.size) return false;
  dispatch?.(tr.deleteRange($from.before(), $from.after()).scrollIntoView());
  return true;
};

const backspace = chainCommands(deleteSelection, leaveList, joinTextblockBackward);
const remove = chainCommands(deleteSelection, removeEmptyLine, joinTextblockForward);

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
  Enter: chainCommands(liftEmptyBlock, splitLine),
  "Shift-Enter": breakLine,
  Backspace: backspace,
  "Shift-Backspace": backspace,
  "Mod-Backspace": backspace,
  Delete: remove,
  "Mod-Delete": remove,
  "Mod-b": toggle("bold"),
  "Mod-i": toggle("italic"),
  "Mod-u": toggle("underline"),
  "Mod-z": undo,
  "Mod-y": redo,
  "Shift-Mod-z": redo,
};
