import type { NoteRun } from "../../../model/dashboard.ts";
import type { NoteLine } from "./note-lines.ts";
import { formatOf, PLAIN_FORMAT, type TextFormat } from "./note-markup.ts";

const BLOCKS =
  /^(ADDRESS|ARTICLE|ASIDE|BLOCKQUOTE|D[DLT]|DIV|FIGURE|FOOTER|H[1-6]|HEADER|LI|MAIN|NAV|[OU]L|P|PRE|SECTION|T(ABLE|BODY|[DHR]))$/;
const SILENT = ["HEAD", "NOSCRIPT", "SCRIPT", "STYLE", "TEMPLATE", "TITLE"];

/** What a copied piece of a page says, with the formatting that a note knows. The page itself is read, never shown. */
export function readPastedLines(html: string): NoteLine[] {
  const lines: NoteLine[] = [];
  let runs: NoteRun[] = [];
  let lists = 0;

  function endLine(): void {
    // The line break at the end of a block only keeps its last line open.
    const hasBreak = runs.at(-1)?.text === "\n";
    if (hasBreak) runs.pop();
    if (hasBreak || runs.some((run) => run.text.trim() !== "")) lines.push({ isItem: lists > 0, runs });
    runs = [];
  }
  function read(node: Node, format: TextFormat): void {
    if (node instanceof Text) {
      const text = keepsSpace(node) ? node.data : node.data.replace(/[ \t\r\n]+/g, " ");
      if (runs.length > 0 || text !== " ") runs.push({ text, ...format });
    } else if (node.nodeName === "BR") {
      runs.push({ text: "\n", ...format });
    } else if (node instanceof HTMLElement && !SILENT.includes(node.nodeName)) {
      readElement(node, format);
    }
  }
  function readElement(source: HTMLElement, format: TextFormat): void {
    const isBlock = BLOCKS.test(source.nodeName);
    const isList = source.nodeName === "OL";
    if (isBlock) endLine();
    if (isList) lists += 1;
    const inner = withStyle(source, formatOf(source, format));
    for (const child of source.childNodes) read(child, inner);
    if (isBlock) endLine();
    if (isList) lists -= 1;
  }
  read(parse(html), PLAIN_FORMAT);
  endLine();
  return lines;
}

/** Styles are kept as plain data: the page's security policy lets no foreign ones in, not even unseen. */
function parse(html: string): HTMLElement {
  const markup = html
    .replace(/<style.*?<\/style>|<br class="Apple-interchange-newline">/gis, "")
    .replace(/<\w[^>]*>/g, (tag) => tag.replace(/\sstyle=/i, " data-style="));
  return new DOMParser().parseFromString(markup, "text/html").body;
}

/** Whether line breaks and blanks count as they stand, as in program code. */
function keepsSpace(text: Text): boolean {
  const source = text.parentElement?.closest<HTMLElement>("pre, [data-style*='white-space']");
  return source != null && !/white-space:\s*no/.test(source.dataset.style ?? "");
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
