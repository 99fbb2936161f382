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
import type { Command } from "prosemirror-state";
import type { NoteTextSize } from "../../../model/dashboard.ts";
import { isItem, schema } from "./note-schema.ts";

const { list, item, lineBreak } = schema.nodes;

/** Makes items of the selected lines, or paragraphs if all of them are items. */
const toggleList: Command = ({ doc, selection: { from, to }, tr }, dispatch) => {
  const lines: number[] = [];
  // A line at whose start the selection ends is not meant.
  doc.nodesBetween(from, Math.max(from, to - 1), (node, pos) => {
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
