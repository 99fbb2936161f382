/** A card's note as elements that can be edited, and back. */

import { normalizeCardNote } from "../../../model/card-note.ts";
import type { CardNote, NoteBlock, NoteRun } from "../../../model/dashboard.ts";
import { element } from "../../ui/element.ts";

/** Replaces the content of an editable element, if there is one. */
export function renderCardNote(editor: HTMLElement | null, value: unknown): void {
  if (editor) drawNote(editor, normalizeCardNote(value));
}

/** The same, without a look at the limits: what is being written may exceed them for a while. */
export function drawNote(editor: HTMLElement, { blocks }: CardNote): void {
  const elements = blocks.map((block) =>
    block.type === "paragraph"
      ? element("p", {}, ...renderRuns(block.runs))
      : element("ol", {}, ...block.items.map((runs) => element("li", {}, ...renderRuns(runs)))),
  );
  editor.replaceChildren(...(elements.length > 0 ? elements : [element("p", {}, element("br"))]));
}

export function readCardNote(editor: HTMLElement): CardNote {
  return normalizeCardNote(readWholeNote(editor));
}

/** The note as it stands, before any limit cuts it. */
export function readWholeNote(editor: HTMLElement): CardNote {
  return { version: 1, blocks: [...editor.childNodes].flatMap(readBlock) };
}

function readBlock(node: Node): NoteBlock[] {
  if (node.nodeName !== "OL") return [{ type: "paragraph", runs: readRuns(node) }];
  const items = [...node.childNodes].filter((child) => child.nodeName === "LI");
  return items.length > 0 ? [{ type: "ordered-list", items: items.map((item) => readRuns(item)) }] : [];
}

export type TextFormat = Omit<NoteRun, "text">;

export const PLAIN_FORMAT: TextFormat = { bold: false, italic: false, underline: false, size: "normal" };

/** What an element adds to the format of the text around it, whether the note or an editing command made it. */
export function formatOf(styled: Element, inherited: TextFormat): TextFormat {
  const is = (...names: string[]) => names.includes(styled.nodeName);
  return {
    bold: inherited.bold || is("B", "STRONG"),
    italic: inherited.italic || is("I", "EM"),
    underline: inherited.underline || is("U"),
    size: sizeOf(styled) ?? inherited.size,
  };
}

function sizeOf(styled: Element): TextFormat["size"] | null {
  const size = styled.getAttribute("data-note-size");
  if (size === "small" || size === "normal" || size === "large") return size;
  if (styled.nodeName !== "FONT") return null;
  const step = Number(styled.getAttribute("size"));
  if (step <= 2) return "small";
  return step >= 4 ? "large" : null;
}

function readRuns(node: Node, format = PLAIN_FORMAT): NoteRun[] {
  if (node instanceof Text) return [{ text: node.data, ...format }];
  if (!(node instanceof Element)) return [];
  if (node.nodeName === "BR") return [{ text: "\n", ...format }];
  const inner = formatOf(node, format);
  return [...node.childNodes].flatMap((child) => readRuns(child, inner));
}

function renderRuns(runs: NoteRun[]): Node[] {
  return runs.length > 0 ? runs.map(renderRun) : [element("br")];
}

function renderRun({ text, bold, italic, underline, size }: NoteRun): Node {
  let node: Node = document.createTextNode(text);
  if (underline) node = element("u", {}, node);
  if (italic) node = element("em", {}, node);
  if (bold) node = element("strong", {}, node);
  if (size !== "normal") node = element("span", { class: `card-note-size-${size}`, "data-note-size": size }, node);
  return node;
}
