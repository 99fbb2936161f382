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
    for (const link of find<HTMLAnchorElement>("a[href]")) if (hidesAddress(link)) link.append(` (${link.href})`);
    for (const row of find<HTMLTableRowElement>("tr")) separateCells(row);
    return super.parseSlice(source, options);
  }
}

/** Whether the link's text is something else than its address. */
function hidesAddress(link: HTMLAnchorElement): boolean {
  const text = link.textContent.trim();
  if (text === "" || !/^(https?|ftp|mailto|tel):/.test(link.href)) return false;
  const named = document.createElement("a");
  named.href = text.includes(":") ? text : `${link.protocol}//${text}`;
  return named.href !== link.href;
}

/** A row is one line, where an empty cell can be seen. Tables that hold others are there for the layout only. */
function separateCells(row: HTMLTableRowElement): void {
  if (row.cells.length < 2 || row.querySelector("table")) return;
  for (const part of row.querySelectorAll("br, div, h1, h2, h3, li, ol, p, pre, ul"))
    part.replaceWith(" ", ...part.childNodes);
  for (const cell of [...row.cells].slice(1)) cell.before(" | ");
}
