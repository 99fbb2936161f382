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
  read(new DOMParser().parseFromString(html, "text/html").body, PLAIN_FORMAT);
  endLine();
  return { version: 1, blocks };
}

/** Text processors say with styles what the elements say elsewhere, or take it back. */
function withStyle({ style }: HTMLElement, format: TextFormat): TextFormat {
  const { fontWeight, fontStyle, textDecorationLine } = style;
  return {
    ...format,
    bold: fontWeight ? fontWeight === "bold" || Number(fontWeight) >= 600 : format.bold,
    italic: fontStyle ? fontStyle === "italic" : format.italic,
    underline: format.underline || textDecorationLine.includes("underline"),
  };
}
