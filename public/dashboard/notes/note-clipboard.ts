import { DOMParser, Fragment, type ResolvedPos, Slice } from "prosemirror-model";
import type { EditorProps } from "prosemirror-view";
import { schema } from "./note-schema.ts";
import { PastedPageParser, putStylesAside } from "./pasted-page.ts";

/** How a note is copied as text, and what is pasted into it read. */
export const clipboard: EditorProps = {
  transformCopied(slice, { state: { doc, selection } }) {
    const { $from, $to } = selection;
    const areWholeLines = !$from.sameParent($to) && $from.parentOffset === 0 && $to.parentOffset === 0;
    return areWholeLines ? doc.slice(startOfLine($from), startOfLine($to)) : slice;
  },
  clipboardTextSerializer: ({ content }) => content.textBetween(0, content.size, "\n"),
  clipboardTextParser(text, $context) {
    const write = (line: string) => schema.node("paragraph", null, line ? schema.text(line, $context.marks()) : []);
    return new Slice(Fragment.from(text.split(/\r\n?|\n/).map(write)), 1, 1);
  },
  transformPastedHTML: putStylesAside,
  clipboardParser: new PastedPageParser(schema, DOMParser.fromSchema(schema).rules),
  handlePaste(view, event, slice) {
    const text = event.clipboardData?.getData("text/plain");
    return slice.size === 0 && !!text && view.pasteText(text); // a single blank is lost between the tags of a page
  },
};

/** Before the line, and before the list that it begins. */
function startOfLine($place: ResolvedPos): number {
  let { depth } = $place;
  while (depth > 1 && $place.index(depth - 1) === 0) depth--;
  return $place.before(depth);
}
