import type { CardNote, NoteBlock, NoteRun } from "../../model/dashboard.ts";
import { formatOf, PLAIN_FORMAT, type TextFormat } from "./note-markup.ts";

const BLOCKS =
  /^(ADDRESS|ARTICLE|ASIDE|BLOCKQUOTE|D[DLT]|DIV|FIGURE|FOOTER|H[1-6]|HEADER|LI|MAIN|NAV|[OU]L|P|PRE|SECTION|T(ABLE|BODY|[DHR]))$/;
const SILENT = ["HEAD", "NOSCRIPT", "SCRIPT", "STYLE", "TEMPLATE", "TITLE"];

/** What a copied piece of a page says, with the formatting that a note knows. The page itself is read, never shown. */
export function readPastedNote(html: string): CardNote {
  const blocks: NoteBlock[] = [];
  let line: NoteRun[] = [];
  let list: NoteRun[][] | null = null;

  function endLine(): void {
    if (line.some((run) => run.text.trim() !== "")) {
      if (list) list.push(line);
      else blocks.push({ type: "paragraph", runs: line });
    }
    line = [];
  }
  function read(node: Node, format: TextFormat): void {
    if (node instanceof Text) {
      const text = node.data.replace(/[ \t\r\n]+/g, " ");
      if (line.length > 0 || text !== " ") line.push({ text, ...format });
    } else if (node.nodeName === "BR") {
      line.push({ text: "\n", ...format });
    } else if (node instanceof HTMLElement && !SILENT.includes(node.nodeName)) {
      readElement(node, format);
    }
  }
  function readElement(source: HTMLElement, format: TextFormat): void {
    const isBlock = BLOCKS.test(source.nodeName);
    const opensList = source.nodeName === "OL" && !list;
    if (isBlock) endLine();
    if (opensList) list = [];
    const inner = withStyle(source, formatOf(source, format));
    for (const child of source.childNodes) read(child, inner);
    if (isBlock) endLine();
    if (opensList && list) {
      blocks.push({ type: "ordered-list", items: list });
      list = null;
    }
  }
  read(parse(html), PLAIN_FORMAT);
  endLine();
  return { version: 1, blocks };
}

/** Styles are kept as plain data: the page's security policy lets no foreign ones in, not even unseen. */
function parse(html: string): HTMLElement {
  const markup = html
    .replace(/<style.*?<\/style>/gis, "")
    .replace(/<\w[^>]*>/g, (tag) => tag.replace(/\sstyle=/i, " data-style="));
  return new DOMParser().parseFromString(markup, "text/html").body;
}

/** Text processors say with styles what others say with elements, or take it back. */
function withStyle(source: HTMLElement, format: TextFormat): TextFormat {
  const style = source.dataset.style ?? "";
  const read = (property: RegExp) => property.exec(style)?.[1];
  const weight = read(/font-weight:\s*(\w+)/i);
  const slant = read(/font-style:\s*(\w+)/i);
  return {
    ...format,
    bold: weight ? weight === "bold" || Number(weight) >= 600 : format.bold,
    italic: slant ? slant === "italic" : format.italic,
    underline: format.underline || /text-decoration[\w-]*:[^;]*underline/i.test(style),
  };
}
