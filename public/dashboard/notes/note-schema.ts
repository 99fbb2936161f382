import { DOMParser, Fragment, type Mark, type Node, type ResolvedPos, Schema } from "prosemirror-model";

/** The lines of a page are those of its blocks that hold no others. */
const INNERMOST = ":not(:has(div, h1, h2, h3, li, p, pre, table))";
const isLine = (block: HTMLElement) => (block.textContent.trim() || block.querySelector("br") ? null : false);

/** Exactly what a note can hold, so that whatever is shown can be stored. What is pasted may say it in other ways. */
export const schema = new Schema({
  nodes: {
    doc: { content: "block+" },
    paragraph: {
      group: "block",
      content: "inline*",
      parseDOM: [
        { tag: `p, tr${INNERMOST}, :is(div, p, ol, ul) + br` },
        { tag: `:is(div, h1, h2, h3, ul > li)${INNERMOST}`, getAttrs: isLine },
      ],
      toDOM: () => ["p", 0],
    },
    list: { group: "block", content: "item+", parseDOM: [{ tag: "ol" }], toDOM: () => ["ol", 0] },
    item: {
      content: "paragraph",
      definingForContent: true,
      parseDOM: [{ tag: "ol > li:has(li, p + p)", getContent: joinLines }, { tag: "li:not(ul > li)" }],
      toDOM: () => ["li", 0],
    },
    text: { group: "inline" },
    lineBreak: {
      group: "inline",
      inline: true,
      selectable: false,
      leafText: () => "\n",
      linebreakReplacement: true,
      parseDOM: [{ tag: "br" }],
      toDOM: () => ["br"],
    },
  },
  marks: {
    size: {
      attrs: { size: {} },
      parseDOM: [{ tag: "[data-note-size]", getAttrs: ({ dataset }) => ({ size: dataset.noteSize }) }],
      toDOM: ({ attrs }: Mark) => ["span", { "data-note-size": attrs.size }, 0],
    },
    bold: {
      parseDOM: [
        { tag: "strong" },
        { tag: "b", getAttrs: ({ style }) => (style.fontWeight === "normal" ? false : null) },
        { style: "font-weight", getAttrs: (weight) => (/^(bold|[6-9]00)$/.test(weight) ? null : false) },
      ],
      toDOM: () => ["strong", 0],
    },
    italic: { parseDOM: [{ tag: "em" }, { tag: "i" }, { style: "font-style=italic" }], toDOM: () => ["em", 0] },
    underline: { parseDOM: [{ tag: "u" }, { style: "text-decoration=underline" }], toDOM: () => ["u", 0] },
  },
});

export const isItem = ($place: ResolvedPos): boolean => $place.depth > 1;

/** An item is one line: what a page shows below it, such as a list of its own, is kept there by line breaks. */
function joinLines(item: globalThis.Node, schema: Schema): Fragment {
  const content: Node[] = [];
  DOMParser.fromSchema(schema)
    .parse(item)
    .descendants((node) => {
      if (node.isInline) content.push(node);
      else if (node.isTextblock && content.length > 0) content.push(schema.node("lineBreak"));
    });
  return Fragment.from(schema.node("paragraph", null, content));
}
