import { DOMParser, type ParseOptions, type Slice } from "prosemirror-model";

const EMOJI = /^(?![\d#*]+$)[\p{Emoji}\p{Emoji_Component}]+$/u;

/** Puts styles aside until the text is read: the page's security policy lets no foreign ones in, not even unseen. */
export function putStylesAside(html: string): string {
  return html
    .replace(/(<\/?)style\b/gi, "$1template")
    .replace(/<[^<>]+/g, (tag) => tag.replace(/\sstyle\s*=/gi, " data-style="));
}

/** Reads a copied piece of a page. What only that page would show is put into words first. */
export class PastedPageParser extends DOMParser {
  override parseSlice(source: HTMLElement, options?: ParseOptions): Slice {
    const find = <Found extends HTMLElement>(selector: string) => source.querySelectorAll<Found>(selector);
    for (const styled of find("[data-style]")) styled.style.cssText = styled.dataset.style ?? "";
    for (const image of find<HTMLImageElement>("img")) image.replaceWith(...(EMOJI.test(image.alt) ? [image.alt] : []));
    for (const link of find<HTMLAnchorElement>("a[href]"))
      if (hidesAddress(link)) link.append(` (${link.href.replace(/^(mailto|tel):/, "")})`);
    for (const row of find<HTMLTableRowElement>("tr")) separateCells(row);
    // The editor's own copies have no line break that only keeps a line open: followed by something, the last one counts.
    if (source.querySelector("[data-pm-slice]")) for (const lineBreak of find("br")) lineBreak.after("");
    // Those of other pages may stand at the end of formatted text.
    for (const lineBreak of find("br"))
      while (!lineBreak.nextSibling && lineBreak.parentElement?.matches("a, b, em, i, span, strong, u"))
        lineBreak.parentElement.after(lineBreak);
    return super.parseSlice(source, options);
  }
}

/** Whether the link's text is something else than its address, however that is written. */
function hidesAddress(link: HTMLAnchorElement): boolean {
  const text = link.textContent.trim();
  if (text === "" || !/^(https?|ftp|mailto|tel):/.test(link.href)) return false;
  const named = document.createElement("a");
  named.href = /^\w+:/.test(text) ? text : `${link.protocol}${link.host && "//"}${text}`;
  const read = ({ href }: HTMLAnchorElement) => href.replace(/^https?:|www\.|%20|[\s()/-]/g, "");
  return read(named) !== read(link);
}

/** A row is one line, where an empty cell can be seen. Tables that hold others are there for the layout only. */
function separateCells(row: HTMLTableRowElement): void {
  if (row.cells.length < 2 || row.querySelector("table")) return;
  for (const part of row.querySelectorAll("br, div, h1, h2, h3, li, ol, p, pre, ul"))
    part.replaceWith(" ", ...part.childNodes);
  for (const cell of [...row.cells].slice(1)) cell.before(" | ");
}
