import type { CardNote, NoteBlock, NoteRun } from "../../../model/dashboard.ts";
import type { TextFormat } from "./note-markup.ts";

/** A note as one sees it while writing: lines, some of them items of a numbered list. */
export interface NoteLine {
  isItem: boolean;
  runs: NoteRun[];
}

/** A position in a note: it holds also when the elements that show the note are made anew. */
export interface NotePlace {
  line: number;
  offset: number;
}

export interface NoteRange {
  start: NotePlace;
  end: NotePlace;
}

export function toLines({ blocks }: CardNote): NoteLine[] {
  return blocks.flatMap((block) => {
    const isItem = block.type === "ordered-list";
    const lines = isItem ? block.items : [block.runs];
    return lines.map((runs) => ({ isItem, runs: withoutFiller(runs) }));
  });
}

/** Items that follow one another make one list. */
export function toNote(lines: NoteLine[]): CardNote {
  const blocks: NoteBlock[] = [];
  for (const { isItem, runs } of lines) {
    const last = blocks.at(-1);
    if (!isItem) blocks.push({ type: "paragraph", runs });
    else if (last?.type === "ordered-list") last.items.push(runs);
    else blocks.push({ type: "ordered-list", items: [runs] });
  }
  return { version: 1, blocks };
}

/**
 * Puts other lines in the place of a piece of text; what is left of its first and its last line joins them.
 * Tells where the inserted text ends.
 */
export function replaceText(lines: NoteLine[], { start, end }: NoteRange, inserted: NoteLine[]): NotePlace {
  const before = cutRuns(lines[start.line], 0, start.offset);
  const after = cutRuns(lines[end.line], end.offset);
  // Whoever removes whole lines finds the next one as it was.
  const host = before.length > 0 || after.length === 0 ? start.line : end.line;
  const isInList = lines[host]?.isItem === true;
  const lastIndex = inserted.length - 1;
  const made = inserted.map(({ isItem, runs }, index) => ({
    isItem: isInList || (isItem && (index > 0 || before.length === 0)),
    runs: [...(index === 0 ? before : []), ...runs, ...(index === lastIndex ? after : [])],
  }));
  lines.splice(start.line, end.line - start.line + 1, ...made);
  const lastLength = inserted[lastIndex]?.runs.reduce((length, run) => length + run.text.length, 0) ?? 0;
  return { line: start.line + lastIndex, offset: lastLength + (lastIndex === 0 ? start.offset : 0) };
}

/** Gives a piece of text another format. */
export function formatText(lines: NoteLine[], range: NoteRange, format: Partial<TextFormat>): void {
  for (const { line, from, to } of piecesOf(lines, range)) {
    const formatted = cutRuns(line, from, to).map((run) => ({ ...run, ...format }));
    line.runs = [...cutRuns(line, 0, from), ...formatted, ...cutRuns(line, to)];
  }
}

export function textWithin(lines: NoteLine[], range: NoteRange): NoteRun[] {
  return piecesOf(lines, range).flatMap(({ line, from, to }) => cutRuns(line, from, to));
}

/** Makes items of the lines, or paragraphs if all of them are items. */
export function toggleItems(lines: NoteLine[], { start, end }: NoteRange): void {
  // A line that is selected by three clicks reaches to the start of the next one.
  const last = end.offset === 0 ? Math.max(start.line, end.line - 1) : end.line;
  const chosen = lines.slice(start.line, last + 1);
  const isItem = !chosen.every((line) => line.isItem);
  for (const line of chosen) line.isItem = isItem;
}

/** What lies within the range, line by line. */
function piecesOf(lines: NoteLine[], { start, end }: NoteRange) {
  return lines.slice(start.line, end.line + 1).map((line, index) => ({
    line,
    from: index === 0 ? start.offset : 0,
    to: start.line + index === end.line ? end.offset : Number.POSITIVE_INFINITY,
  }));
}

/** A piece of a line's text with its formatting. */
function cutRuns(line: NoteLine | undefined, from: number, to = Number.POSITIVE_INFINITY): NoteRun[] {
  let position = 0;
  return (line?.runs ?? []).flatMap((run) => {
    const text = run.text.slice(Math.max(0, from - position), Math.max(0, to - position));
    position += run.text.length;
    return text === "" ? [] : [{ ...run, text }];
  });
}

/** An empty line is kept open by a line break, which is no text. */
function withoutFiller(runs: NoteRun[]): NoteRun[] {
  return runs.length === 1 && runs[0]?.text === "\n" ? [] : runs;
}
