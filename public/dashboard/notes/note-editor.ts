import { closeHistory, history } from "prosemirror-history";
import { keymap } from "prosemirror-keymap";
import { DOMParser, type Mark, type Node } from "prosemirror-model";
import { EditorState, NodeSelection, Plugin, Selection, type Transaction } from "prosemirror-state";
import { EditorView } from "prosemirror-view";
import { getNoteLines, normalizeCardNote } from "../../../model/card-note.ts";
import { clipboard } from "./note-clipboard.ts";
import { FORMATS, KEYS } from "./note-commands.ts";
import { renderCardNote } from "./note-markup.ts";
import { isItem, schema } from "./note-schema.ts";

/** Makes an element the editable text of a note. */
export function createNoteEditor(mount: HTMLElement, note: unknown, onChange: () => void) {
  const opened = readDocument(note);
  let lastAct: unknown = null;
  const view = new EditorView(
    { mount },
    {
      ...clipboard,
      state: EditorState.create({ doc: opened, plugins: [keymap(KEYS), history(), joinLists, keepFormat] }),
      handleTripleClick: selectLine,
      handleDOMEvents: { mousedown: mayDrag, beforeinput: writeOverSelected, keypress: () => true },
      dispatchTransaction(transaction) {
        const act = actOf(transaction);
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

/** As a whole, so that it stays a line wherever it is put. */
function selectLine(view: EditorView, pos: number): boolean {
  const $line = view.state.doc.resolve(pos);
  const line = NodeSelection.create(view.state.doc, $line.before(isItem($line) ? 2 : 1));
  view.dispatch(view.state.tr.setSelection(line));
  return true;
}

/** Leaves a press on what is selected to the browser: the editor would take a quick hand for one that selects. */
function mayDrag(view: EditorView, { detail, clientX, clientY }: MouseEvent): boolean {
  const { from, to } = view.state.selection;
  const place = view.posAtCoords({ left: clientX, top: clientY })?.pos ?? 0;
  return detail === 1 && from < place && place < to;
}

/** Browsers take more away than was selected. Unlike a key, this comes also for text from a list of emoji. */
function writeOverSelected({ state, dispatch }: EditorView, event: InputEvent): void {
  if (event.inputType !== "insertText" || !event.data || state.selection.empty) return;
  event.preventDefault();
  const text = schema.text(event.data, formatOf(state));
  dispatch(state.tr.replaceSelectionWith(text, false).scrollIntoView());
}

/** How text looks that is written in place of the selected one. */
function formatOf({ selection, storedMarks }: EditorState): readonly Mark[] {
  const { $from } = Selection.near(selection.$from);
  return storedMarks ?? (selection.empty ? $from.marks() : $from.marksAcross($from)) ?? [];
}

/** Letters that are written, or removed, one after another are taken back at once; any other change by itself. */
function actOf(transaction: Transaction): unknown {
  const growth = transaction.doc.content.size - transaction.before.content.size;
  return transaction.getMeta("composition") ?? (Math.abs(growth) === 1 ? growth : null);
}

/** Lists that come to stand one below the other are one. */
const joinLists = new Plugin({
  appendTransaction(transactions, _before, { doc, tr }) {
    if (!transactions.some(({ docChanged }) => docChanged)) return null;
    doc.forEach((block, pos, index) => {
      if (index > 0 && block.type === doc.child(index - 1).type && !block.isTextblock) tr.join(tr.mapping.map(pos));
    });
    return tr.docChanged ? tr : null;
  },
});

/** What is written into a new or emptied line looks like the text before. */
const keepFormat = new Plugin({
  appendTransaction(transactions, before, { selection, storedMarks, tr }) {
    const isEmptied = selection.$from.parent.content.size === 0 && transactions.some(({ docChanged }) => docChanged);
    return isEmptied && !storedMarks ? tr.setStoredMarks(formatOf(before)) : null;
  },
});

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
