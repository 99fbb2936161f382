/** What the page offers of notes, published as `TamselCardNotes`. */

export {
  getCardNoteText,
  isCardNoteEmpty,
  MAX_NOTE_CHARS,
  NOTE_SIZES,
  NOTE_VERSION,
  normalizeCardNote,
} from "../../../model/card-note.ts";
export { readCardNote, renderCardNote } from "./note-markup.ts";
