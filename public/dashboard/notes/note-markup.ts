/** A card's note as elements that can be edited, and back. */

import { MAX_NOTE_BLOCKS, MAX_NOTE_RUNS, normalizeCardNote } from "../../../model/card-note.ts";
import type { CardNote, NoteBlock, NoteRun } from "../../../model/dashboard.ts";
import { element } from "../../ui/element.ts";

/** Replaces the content of an editable element, if there is one. */
export function renderCardNote(editor: HTMLElement | null, value: unknown): void {
  const elements = normalizeCardNote(value).blocks.map((block) =>
    block.type === "paragraph"
      ? element("p", {}, ...renderRuns(block.runs))
      : element("ol", {}, ...block.items.map((runs) => element("li", {}, ...renderRuns(runs)))),
  );
  editor?.replaceChildren(...(elements.length > 0 ? elements : [element("p", {}, element("br"))]));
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

export function readCardNote(editor: HTMLElement): CardNote {
  return normalizeCardNote(readWholeNote(editor));
}

/** The note as it stands, before any limit cuts it. */
export function readWholeNote(editor: HTMLElement): CardNote {
  const blocks = [...editor.childNodes].map(readBlock);
  return { version: 1, blocks: blocks.length > MAX_NOTE_BLOCKS ? joinParagraphs(blocks) : blocks };
}

/** Neighbouring paragraphs as one with line breaks, as far as their formatting has room in one: all lines are kept. */
function joinParagraphs(blocks: NoteBlock[]): NoteBlock[] {
  const joined: NoteBlock[] = [];
  for (const block of blocks) {
    const last = joined.at(-1);
    const areParagraphs = last?.type === "paragraph" && block.type === "paragraph";
    if (areParagraphs && last.runs.length + block.runs.length < MAX_NOTE_RUNS) {
      if (last.runs.at(-1)?.text === "\n") last.runs.pop(); // only keeps the line open
      last.runs.push({ text: "\n", ...PLAIN }, ...block.runs);
    } else {
      joined.push(block);
    }
  }
  return joined;
}

function readBlock(node: Node): NoteBlock {
  if (node.nodeName !== "OL") return { type: "paragraph", runs: readRuns(node) };
  const items = [...node.childNodes].filter((child) => child.nodeName === "LI");
  return { type: "ordered-list", items: items.map((item) => readRuns(item)) };
}

const PLAIN: Omit<NoteRun, "text"> = { bold: false, italic: false, underline: false, size: "normal" };

function readRuns(node: Node, format = PLAIN): NoteRun[] {
  if (node instanceof Text) return [{ text: node.data, ...format }];
  if (!(node instanceof Element)) return [];
  const is = (...names: string[]) => names.includes(node.nodeName);
  if (is("BR")) return [{ text: "\n", ...format }];
  const inner = {
    bold: format.bold || is("B", "STRONG"),
    italic: format.italic || is("I", "EM"),
    underline: format.underline || is("U"),
    size: readSize(node) ?? format.size,
  };
  return [...node.childNodes].flatMap((child) => readRuns(child, inner));
}

function readSize(node: Element): NoteRun["size"] | null {
  const size = node.getAttribute("data-note-size");
  if (size === "small" || size === "normal" || size === "large") return size;
  if (node.nodeName !== "FONT") return null;
  const step = Number(node.getAttribute("size"));
  if (step <= 2) return "small";
  return step >= 4 ? "large" : null;
}
