import type { NoteTextSize } from "../../../model/dashboard.ts";
import { isSameJson } from "../../../model/json.ts";
import { formatText, type NotePlace, textWithin } from "./note-lines.ts";
import type { TextFormat } from "./note-markup.ts";
import { readState, showState, toNoteRange } from "./note-state.ts";

type Toggle = "bold" | "italic" | "underline";

/** The format of what is going to be typed at a place. */
interface NextFormat {
  place: NotePlace;
  format: Partial<TextFormat>;
}

/**
 * Formats the selected text, or what is typed next at the caret. The browser's own commands would also turn formats of
 * the text around into styles, which no note keeps.
 */
export function createNoteFormatter(editor: HTMLElement): (change: Toggle | { size: NoteTextSize }) => void {
  let next: NextFormat | null = null;

  function formatTyped(): void {
    if (!next) return;
    const { place, format } = next;
    const state = readState(editor);
    const { end } = state.selected;
    if (end.line === place.line && end.offset > place.offset) {
      next = null;
      formatText(state.lines, { start: place, end }, format);
      showState(editor, state);
    } else {
      next.place = end; // a line was begun, or something removed
    }
  }
  editor.addEventListener("beforeinput", (event) => {
    if (next && !isSameJson(next.place, readState(editor).selected.start)) next = null;
    if (event.inputType.startsWith("delete")) next ??= keepRemovedSize(editor, event);
  });
  editor.addEventListener("input", (event) => {
    if (!(event instanceof InputEvent)) next = null;
    else if (!event.isComposing) formatTyped();
  });
  editor.addEventListener("compositionend", formatTyped);

  return (change) => {
    const state = readState(editor);
    const place = state.selected.start;
    const chosen = textWithin(state.lines, state.selected);
    const choose = (isOn: (name: Toggle) => boolean): Partial<TextFormat> =>
      typeof change === "string" ? { [change]: !isOn(change) } : change;

    if (chosen.length > 0) {
      const format = choose((name) => chosen.every((run) => run[name]));
      formatText(state.lines, state.selected, format);
      showState(editor, state);
    } else {
      const before = next && isSameJson(next.place, place) ? next.format : {};
      next = { place, format: { ...before, ...choose((name) => before[name] ?? document.queryCommandState(name)) } };
    }
  };
}

/**
 * Whoever removes a heading and types another one expects it to look the same. The browser sees to that by itself, but
 * gives a size as a style, which no note keeps.
 */
function keepRemovedSize(editor: HTMLElement, event: InputEvent): NextFormat | null {
  const [range] = event.getTargetRanges();
  if (!range) return null;
  const { lines } = readState(editor);
  const { start, end } = toNoteRange(editor, range);
  const [removed] = textWithin(lines, { start, end });
  const [before] = textWithin(lines, { start: { ...start, offset: start.offset - 1 }, end: start });
  if (!removed || removed.size === (before?.size ?? "normal")) return null;
  return { place: start, format: { size: removed.size } };
}
