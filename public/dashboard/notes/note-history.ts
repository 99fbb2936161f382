import { isSameJson } from "../../../model/json.ts";
import { type NoteState, readState, showState } from "./note-state.ts";

/** What is typed within this time is one step. */
const STEP_MS = 1000;
const MOST_STEPS = 200;

/** The keys, by what they write in Latin and in Russian. */
const SHORTCUTS: Record<string, "undo" | "redo"> = { z: "undo", я: "undo", y: "redo", н: "redo" };

/**
 * Lets changes of a note be taken back and repeated: the browser can do that only with its own ones.
 * The returned operation has to be called before each change.
 */
export function keepNoteHistory(editor: HTMLElement): (change: "typing" | "other") => void {
  const past: NoteState[] = [];
  const undone: NoteState[] = [];
  let stepEnd = 0;

  function move(from: NoteState[], to: NoteState[]): void {
    const current = readState(editor);
    let state = from.pop();
    // A command may have changed nothing.
    while (state && isSameJson(state.lines, current.lines)) state = from.pop();
    if (!state) return;
    to.push(current);
    stepEnd = 0;
    showState(editor, state);
  }
  const actions = { undo: () => move(past, undone), redo: () => move(undone, past) };

  editor.addEventListener("keydown", (event) => {
    const action = (event.ctrlKey || event.metaKey) && !event.altKey && SHORTCUTS[event.key.toLowerCase()];
    if (!action) return;
    event.preventDefault();
    actions[event.shiftKey ? "redo" : action]();
  });
  editor.addEventListener("beforeinput", (event) => {
    if (event.inputType !== "historyUndo") return;
    event.preventDefault();
    actions.undo();
  });

  return (change) => {
    undone.length = 0;
    const now = performance.now();
    if (change === "typing" && now < stepEnd) return;
    stepEnd = change === "typing" ? now + STEP_MS : 0;
    past.push(readState(editor));
    if (past.length > MOST_STEPS) past.shift();
  };
}
