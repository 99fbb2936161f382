import { closeHistory, history } from "prosemirror-history";
import { keymap } from "prosemirror-keymap";
import { DOMParser, type Node } from "prosemirror-model";
import { EditorState, Plugin, type Selection, type Transaction } from "prosemirror-state";
import { EditorView } from "prosemirror-view";
import { getNoteLines, normalizeCardNote } from "../../../model/card-note.ts";
import { clipboard } from "./note-clipboard.ts";
import { FORMATS, KEYS } from "./note-commands.ts";
import { renderCardNote } from "./note-markup.ts";
import { schema } from "./note-schema.ts";
import { selecting } from "./note-selecting.ts";

/** Makes an element the editable text of a note. */
export function createNoteEditor(mount: HTMLElement, note: unknown, onChange: () => void) {
  const opened = readDocument(note);
  let lastAct: unknown = null;
  const view = new EditorView(
    { mount },
    {
      ...clipboard,
      ...selecting,
      scrollMargin: 16,
      state: EditorState.create({ doc: opened, plugins: [keymap(KEYS), history(), joinLists, keepFormat] }),
      dispatchTransaction(transaction) {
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

/** Letters that are written, or removed, one after another are taken back at once; any other change by itself. */
function actOf(transaction: Transaction, { from, to }: Selection): unknown {
  const written = transaction.doc.content.size - transaction.before.content.size + to - from;
  return transaction.getMeta("composition") ?? (Math.abs(written) === 1 ? written : null);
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
    return isEmptied && !storedMarks ? tr.setStoredMarks(before.storedMarks ?? before.selection.$from.marks()) : null;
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
