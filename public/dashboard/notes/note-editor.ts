import { closeHistory, history } from "prosemirror-history";
import { keymap } from "prosemirror-keymap";
import { DOMParser, type Node } from "prosemirror-model";
import { EditorState, type Selection, TextSelection, type Transaction } from "prosemirror-state";
import { EditorView } from "prosemirror-view";
import { getNoteLines, normalizeCardNote } from "../../../model/card-note.ts";
import { FORMATS, joinLists, KEYS, removeSelected, selectText } from "./note-commands.ts";
import { renderCardNote } from "./note-markup.ts";
import { schema } from "./note-schema.ts";
import { transfer } from "./note-transfer.ts";

/** Makes an element the editable text of a note. */
export function createNoteEditor(mount: HTMLElement, note: unknown, onChange: () => void) {
  const opened = readDocument(note);
  let lastAct: unknown = null;
  const view = new EditorView(
    { mount },
    {
      state: EditorState.create({ doc: opened, plugins: [keymap(KEYS), history(), joinLists, transfer] }),
      handleDOMEvents: {
        beforeinput: writeOverSelected,
        keypress: () => true, // the event above comes also for text without keys, as from a list of emoji
      },
      dispatchTransaction(given) {
        const isCut = given.getMeta("uiEvent") === "cut";
        const transaction = isCut ? removeSelected(view.state.tr).scrollIntoView() : given;
        const act = actOf(transaction, view.state.selection);
        if (act === null || act !== lastAct) closeHistory(transaction);
        lastAct = act;
        view.updateState(view.state.apply(transaction));
        if (transaction.docChanged) onChange();
      },
    },
  );
  return {
    format(name: string) {
      FORMATS[name]?.(view.state, view.dispatch, view);
      view.focus();
    },
    isChanged: () => !view.state.doc.eq(opened),
    setEditable: (isEditable: boolean) => view.setProps({ editable: () => isEditable }),
    destroy: () => view.destroy(),
  };
}

/** Left to themselves, browsers take more away than was selected, each in its own way. */
function writeOverSelected(view: EditorView, event: InputEvent): void {
  const [range] = event.getTargetRanges();
  if (event.inputType !== "insertText" || !event.data || !range || range.collapsed) return;
  event.preventDefault();
  const { tr } = view.state;
  const $from = tr.doc.resolve(view.posAtDOM(range.startContainer, range.startOffset));
  const $to = tr.doc.resolve(view.posAtDOM(range.endContainer, range.endOffset));
  tr.setSelection(TextSelection.between($from, $to));
  view.dispatch(selectText(tr).insertText(event.data).scrollIntoView());
}

/** Letters that are written, or removed, one after another are taken back at once; any other change by itself. */
function actOf(transaction: Transaction, { from, to }: Selection): unknown {
  const growth = transaction.doc.content.size - transaction.before.content.size;
  if (transaction.getMeta("uiEvent") || !transaction.selection.empty) return null;
  if (growth + to - from === 1) return "writing"; // also over what was selected
  return transaction.getMeta("composition") ?? (growth === -1 ? "erasing" : null);
}

/** A line break at the end of a line, and the one of an empty line, only keeps it open. */
function readDocument(note: unknown): Node {
  const shown = normalizeCardNote(note);
  for (const runs of getNoteLines(shown)) {
    const last = runs.at(-1);
    if (last) last.text = last.text.replace(/\n$/, "");
  }
  const drawn = document.createElement("div");
  renderCardNote(drawn, shown);
  for (const filler of drawn.querySelectorAll("br")) filler.remove();
  return DOMParser.fromSchema(schema).parse(drawn, { preserveWhitespace: true });
}
