/** What is copied, pasted and dragged. Whole lines stay lines, wherever they are put. */

import { DOMParser, Fragment, type Node, Slice } from "prosemirror-model";
import { type EditorState, Plugin, Selection, TextSelection, type Transaction } from "prosemirror-state";
import type { EditorView } from "prosemirror-view";
import { isItem, removeSelected, selectText } from "./note-commands.ts";
import { schema } from "./note-schema.ts";
import { PastedPageParser, putStylesAside } from "./pasted-page.ts";

const { paragraph, item } = schema.nodes;

export const transfer = new Plugin({
  props: {
    transformCopied: (_slice, view) => copySelected(view.state),
    clipboardTextSerializer: ({ content }) => content.textBetween(0, content.size, "\n"),
    transformPastedHTML: putStylesAside,
    clipboardParser: new PastedPageParser(schema, DOMParser.fromSchema(schema).rules),
    clipboardTextParser(text, $context) {
      const write = (line: string) => paragraph.create(null, line === "" ? null : schema.text(line, $context.marks()));
      return new Slice(Fragment.from(text.split(/\r\n?|\n/).map(write)), 1, 1);
    },
    handlePaste(view, event, slice) {
      const text = event.clipboardData?.getData("text/plain");
      if (slice.size > 0) view.dispatch(insertSlice(view.state.tr, slice).scrollIntoView().setMeta("uiEvent", "paste"));
      else if (text) view.pasteText(text); // a single blank is lost between the tags of a page
      return true;
    },
    handleDrop(view, event, slice, isMoved) {
      const place = view.posAtCoords({ left: event.clientX, top: event.clientY });
      if (!place) return false;
      const { tr } = view.state;
      if (isMoved) removeSelected(tr);
      tr.setSelection(Selection.near(tr.doc.resolve(tr.mapping.map(place.pos))));
      view.dispatch(insertSlice(tr, slice).setMeta("uiEvent", "drop"));
      view.focus();
      return true;
    },
    handleTripleClick: selectLine,
    handleDOMEvents: {
      /** Left to the browser where it may drag what is selected: a quick hand would be taken for one that selects. */
      mousedown(view, { detail, clientX, clientY }) {
        const place = view.posAtCoords({ left: clientX, top: clientY })?.pos ?? 0;
        return detail === 1 && view.state.selection.from < place && place < view.state.selection.to;
      },
    },
  },
});

/** Takes the line with its end, so that nothing is left of it where it is cut out. */
function selectLine(view: EditorView, pos: number): boolean {
  const { doc, tr } = view.state;
  const $line = doc.resolve(pos);
  const next = Selection.findFrom(doc.resolve($line.after()), 1, true);
  const previous = Selection.findFrom(doc.resolve($line.before()), -1, true);
  const start = next || !previous ? $line.start() : previous.to;
  view.dispatch(tr.setSelection(TextSelection.create(doc, start, next ? next.from : $line.end())));
  return true;
}

function copySelected({ doc, selection, tr }: EditorState): Slice {
  const { $from, $to } = selectText(tr).selection;
  const areWholeLines = $from.parentOffset === 0 && $to.pos === $to.end();
  if (!areWholeLines || selection.$from.sameParent(selection.$to)) return selection.content();
  return new Slice(doc.slice($from.pos - 1, $to.pos + 1, true).content, 0, 0);
}

/** Puts a piece in the place of the selection: whole lines between others, and into a list as its items. */
function insertSlice(tr: Transaction, slice: Slice): Transaction {
  const lines: Node[] = [];
  slice.content.descendants((node) => {
    if (node.isTextblock) lines.push(node);
  });
  const areWhole = lines.length > 0 && slice.openStart === 0;
  const { $from } = removeSelected(areWhole ? tr : selectText(tr)).selection;
  const [line] = lines;
  if (!areWhole && lines.length < 2) return tr.replaceSelection(new Slice(line?.content ?? slice.content, 0, 0));

  const inList = isItem($from);
  const items = lines.map(({ content }) => item.create(null, paragraph.create(null, content)));
  const content = inList ? Fragment.from(items) : slice.content;
  if (!areWhole && inList) return tr.replace($from.pos, $from.pos, new Slice(content, 2, 2));
  if (!areWhole) return tr.replaceSelection(slice);

  const depth = inList ? 2 : 1;
  const isNearEnd = $from.parentOffset * 2 > $from.parent.content.size;
  const start = isNearEnd ? $from.after(depth) : $from.before(depth);
  tr.replaceWith(start, $from.parent.childCount > 0 ? start : $from.after(depth), content);
  return tr.setSelection(Selection.near(tr.doc.resolve(start + content.size), -1));
}
