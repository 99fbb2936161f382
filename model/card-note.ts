/** A card's short formatted note: paragraphs and ordered lists of text runs, within fixed limits. */

import type { CardNote, NoteBlock, NoteRun, NoteTextSize } from "./dashboard.ts";
import { isPlainObject, listOf, toText } from "./json.ts";

export const NOTE_VERSION = 1;
/** Of the whole note, line breaks within a paragraph included. */
export const MAX_NOTE_CHARS = 20000;
/** Blocks of a note, and items of one list. */
export const MAX_NOTE_BLOCKS = 100;
/** Of one paragraph or list item. */
export const MAX_NOTE_RUNS = 500;
export const NOTE_SIZES: readonly NoteTextSize[] = Object.freeze(["small", "normal", "large"] as const);

export type NoteLimit = "characters" | "blocks" | "items" | "runs";

/** The note in its stored form. What exceeds the limits is cut without a word: see `getExceededNoteLimits`. */
export function normalizeCardNote(value: unknown): CardNote {
  return fitToLimits(value).note;
}

/**
 * The limits at which `normalizeCardNote` would cut the note; none when it keeps everything. An editor asks before it
 * saves, with the note as it was read, before any limit was applied to it.
 */
export function getExceededNoteLimits(value: unknown): NoteLimit[] {
  return [...fitToLimits(value).exceeded];
}

/** The plain text, a line for each paragraph and list item. */
export function getCardNoteText(value: unknown): string {
  return getNoteLines(normalizeCardNote(value))
    .map((runs) => runs.map((run) => run.text).join(""))
    .join("\n");
}

export function isCardNoteEmpty(value: unknown): boolean {
  return normalizeNoteWithText(value) === undefined;
}

/** The stored form of a note that says something; undefined for any other. */
export function normalizeNoteWithText(value: unknown): CardNote | undefined {
  const note = normalizeCardNote(value);
  const saysSomething = getNoteLines(note).some((runs) => runs.some((run) => run.text.trim() !== ""));
  return saysSomething ? note : undefined;
}

/** The runs of each paragraph and list item. */
export function getNoteLines({ blocks }: CardNote): NoteRun[][] {
  return blocks.flatMap((block) => (block.type === "paragraph" ? [block.runs] : block.items));
}

function fitToLimits(value: unknown): { note: CardNote; exceeded: Set<NoteLimit> } {
  const exceeded = new Set<NoteLimit>();
  let charsLeft = MAX_NOTE_CHARS;

  /** Takes each entry while there are characters left; those after that are only looked at for text that gets lost. */
  function fitEach<Fitted>(entries: unknown[], most: number, limit: NoteLimit, fit: (entry: unknown) => Fitted | null) {
    const kept: Fitted[] = [];
    for (const entry of entries) {
      const hadChars = charsLeft > 0;
      if (kept.length === most) {
        exceeded.add(limit);
        break;
      }
      const fitted = fit(entry);
      if (fitted !== null && hadChars) kept.push(fitted);
    }
    return kept;
  }

  function fitRuns(entries: unknown): NoteRun[] {
    const runs: NoteRun[] = [];
    for (const entry of listOf(entries)) {
      const run = readRun(entry);
      if (run.text === "") continue;
      if (runs.length === MAX_NOTE_RUNS) {
        exceeded.add("runs");
        break;
      }
      if (run.text.length > charsLeft) {
        exceeded.add("characters");
        // Half an emoji is left out.
        run.text = run.text.slice(0, charsLeft).replace(/[\ud800-\udbff]$/, "");
        charsLeft = run.text.length;
      }
      if (run.text === "") break;
      charsLeft -= run.text.length;
      const last = runs.at(-1);
      if (last && haveEqualFormat(last, run)) last.text += run.text;
      else runs.push(run);
    }
    return runs;
  }

  function fitBlock(entry: unknown): NoteBlock | null {
    if (!isPlainObject(entry)) return null;
    if (entry.type === "paragraph") return { type: "paragraph", runs: fitRuns(entry.runs) };
    if (entry.type !== "ordered-list") return null;
    const items = fitEach(listOf(entry.items), MAX_NOTE_BLOCKS, "items", fitRuns);
    return items.length > 0 ? { type: "ordered-list", items } : null;
  }

  const blocks = fitEach(listOf(isPlainObject(value) ? value.blocks : null), MAX_NOTE_BLOCKS, "blocks", fitBlock);
  return { note: { version: NOTE_VERSION, blocks }, exceeded };
}

function readRun(entry: unknown): NoteRun {
  const given = isPlainObject(entry) ? entry : {};
  return {
    text: toText(given.text).replace(/\r\n?/g, "\n"),
    bold: given.bold === true,
    italic: given.italic === true,
    underline: given.underline === true,
    size: NOTE_SIZES.find((size) => size === given.size) ?? "normal",
  };
}

function haveEqualFormat(a: NoteRun, b: NoteRun): boolean {
  return a.bold === b.bold && a.italic === b.italic && a.underline === b.underline && a.size === b.size;
}
