/** What is copied, pasted and dragged. Whole lines stay lines, wherever they are put. */

import { DOMParser, Fragment, type Node, Slice } from "prosemirror-model";
import { Plugin, Selection, TextSelection, type Transaction } from "prosemirror-state";
import type { EditorProps, EditorView } from "prosemirror-view";
import { isItem, removeSelected, selectedLines, selectText } from "./note-commands.ts";
import { schema } from "./note-schema.ts";
import { PastedPageParser, putStylesAside } from "./pasted-page.ts";

const { paragraph, item } = schema.nodes;

const props: EditorProps = {
  transformCopied: (slice, view) => copySelected(view.state) ?? slice,
  clipboardTextSerializer: ({ content }) => content.textBetween(0, content.size, "\n"),
  transformPastedHTML: putStylesAside,
  clipboardParser: new PastedPageParser(schema, DOMParser.fromSchema(schema).rules),
  clipboardTextParser(text, $context) {
    const lines = text.split(/\r\n?|\n/);
    const write = (line: string) => paragraph.create(null, line === "" ? null : schema.text(line, $context.marks()));
    return new Slice(Fragment.from(lines.map(write)), 1, 1);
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
    // A quick hand would be taken for one that selects: the browser knows better what it drags.
    mousedown: (view, event) => event.detail === 1 && isOnSelection(view, event),
  },
};

export const transfer = new Plugin({ props });

function isOnSelection(view: EditorView, { clientX, clientY }: MouseEvent): boolean {
  const place = view.posAtCoords({ left: clientX, top: clientY });
  return place !== null && view.state.selection.from < place.pos && place.pos < view.state.selection.to;
}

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

/** Null when it isn't whole lines that are selected. */
export function copySelected(state: { doc: Node; selection: Selection }): Slice | null {
  const { from, to, $from, $to } = state.selection;
  const lines = selectedLines(state);
  const start = lines[0]?.from ?? from;
  const end = lines.at(-1)?.to ?? to;
  if ($from.sameParent($to) || from > start || to < end) return null;
  return new Slice(state.doc.slice(start - 1, end + 1, true).content, 0, 0);
}

/** Puts a piece in the place of the selection: whole lines between others, and into a list as its items. */
export function insertSlice(tr: Transaction, slice: Slice): Transaction {
  const lines: Node[] = [];
  slice.content.descendants((node) => {
    if (node.isTextblock) lines.push(node);
  });
  const areWhole = lines.length > 0 && slice.openStart + slice.openEnd === 0;
  const { $from } = removeSelected(areWhole ? tr : selectText(tr)).selection;
  const [line] = lines;
  if (!areWhole && lines.length < 2) return tr.replaceSelection(new Slice(line?.content ?? slice.content, 0, 0));

  const fitting = isItem($from) ? asItems(lines, slice) : slice;
  if (!areWhole) return tr.replaceSelection(fitting);
  const depth = isItem($from) ? 2 : 1;
  const isNearEnd = $from.parentOffset * 2 > $from.parent.content.size;
  const place = isNearEnd ? $from.after(depth) : $from.before(depth);
  tr.replaceWith(place, $from.parent.childCount > 0 ? place : $from.after(depth), fitting.content);
  return tr.setSelection(Selection.near(tr.doc.resolve(place + fitting.content.size), -1));
}

function asItems(lines: Node[], { openStart, openEnd }: Slice): Slice {
  const items = lines.map(({ content }) => item.create(null, paragraph.create(null, content)));
  return new Slice(Fragment.from(items), Math.min(openStart, 1) * 2, Math.min(openEnd, 1) * 2);
}
