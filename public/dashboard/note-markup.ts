/** A card's note as elements that can be edited, and back. */

import { normalizeCardNote } from "../../model/card-note.ts";
import type { CardNote, NoteBlock, NoteRun } from "../../model/dashboard.ts";
import { element } from "../ui/element.ts";

/** Replaces the content of an editable element. */
export function renderCardNote(editor: HTMLElement, value: unknown): void {
  const note = normalizeCardNote(value);
  editor.replaceChildren(...(note.blocks.length > 0 ? createNoteElements(note) : [element("p", {}, element("br"))]));
}

function createNoteElements({ blocks }: CardNote): HTMLElement[] {
  return blocks.map((block) =>
    block.type === "paragraph"
      ? element("p", {}, ...renderRuns(block.runs))
      : element("ol", {}, ...block.items.map((runs) => element("li", {}, ...renderRuns(runs)))),
  );
}

export function readCardNote(editor: HTMLElement): CardNote {
  return normalizeCardNote(readWholeNote(editor));
}

/** The note as it stands, before any limit cuts it. */
export function readWholeNote(editor: HTMLElement): CardNote {
  return readNoteElements([...editor.childNodes]);
}

export function readNoteElements(nodes: Node[]): CardNote {
  const lines: Node[][] = [];
  // Editing commands may leave paragraphs inside others, or the text of a line loose between them.
  for (const node of nodes.flatMap(unwrapBlocks)) {
    const line = lines.at(-1);
    if (line?.every(isLoose) && isLoose(node)) line.push(node);
    else lines.push([node]);
  }
  return { version: 1, blocks: lines.map(readBlock) };
}

function unwrapBlocks(node: Node): Node[] {
  const isWrapper = node instanceof Element && node.nodeName !== "OL" && node.querySelector("p, ol, div") !== null;
  return isWrapper ? [...node.childNodes].flatMap(unwrapBlocks) : [node];
}

function isLoose({ nodeName }: Node): boolean {
  return ["#text", "B", "BR", "EM", "FONT", "I", "SPAN", "STRONG", "U"].includes(nodeName);
}

function readBlock(line: Node[]): NoteBlock {
  const [first] = line;
  if (first?.nodeName !== "OL") return { type: "paragraph", runs: line.flatMap((node) => readRuns(node)) };
  const items = [...first.childNodes].filter((child) => child.nodeName === "LI");
  return { type: "ordered-list", items: items.map((item) => readRuns(item)) };
}

/** Puts a note in the place of the selection, in a way that can be undone. The markup is made here from plain texts. */
export function insertNote(note: CardNote): void {
  const markup = createNoteElements(note).map((block) => block.outerHTML);
  document.execCommand("insertHTML", false, markup.join(""));
}

/** Puts a piece of text into the line of the caret. */
export function insertRuns(runs: NoteRun[]): void {
  document.execCommand("insertHTML", false, element("p", {}, ...renderRuns(runs)).innerHTML);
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
