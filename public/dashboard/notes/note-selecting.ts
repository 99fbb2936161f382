import { type EditorState, NodeSelection, TextSelection, type Transaction } from "prosemirror-state";
import type { EditorProps, EditorView } from "prosemirror-view";
import { isItem } from "./note-schema.ts";

/** Where browsers or the editor would do something else with selected text than the user means. */
export const selecting: EditorProps = {
  handleTripleClick: selectLine,
  handleKeyDown: selectTextOfLine,
  handleDOMEvents: {
    // Left to the browser: it selects beyond what is in view, and doesn't take a quick hand that drags for a selecting one.
    mousedown: (_view, { detail }) => detail < 3,
    beforeinput: writeOverSelected,
  },
};

/** As a whole, so that it stays a line wherever it is put. */
function selectLine(view: EditorView, pos: number): boolean {
  if (!view.editable) return false; // browsers show and copy only text there
  const $line = view.state.doc.resolve(pos);
  const line = NodeSelection.create(view.state.doc, $line.before(isItem($line) ? 2 : 1));
  view.dispatch(view.state.tr.setSelection(line));
  return true;
}

/** To all keys but those that cut and copy, a line that was taken as a whole is its text. */
function selectTextOfLine({ state, dispatch }: EditorView, { ctrlKey, metaKey }: KeyboardEvent): void {
  if (state.selection instanceof NodeSelection && !ctrlKey && !metaKey) dispatch(selectText(state));
}

export const selectText = ({ selection, tr }: EditorState): Transaction =>
  selection instanceof NodeSelection ? tr.setSelection(TextSelection.between(selection.$from, selection.$to)) : tr;

/** Browsers take more away than was selected. Unlike a key, this comes also for text from a list of emoji. */
function writeOverSelected({ state, dispatch }: EditorView, event: InputEvent): void {
  if (event.inputType !== "insertText" || !event.data || state.selection.empty) return;
  event.preventDefault();
  dispatch(selectText(state).insertText(event.data).scrollIntoView());
}
