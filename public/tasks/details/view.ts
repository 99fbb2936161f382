import type { TaskRecord } from "../../../model/tasks/state.ts";
import type { TaskSnapshot } from "../snapshot.ts";
import type { TaskDraft } from "./draft.ts";

/** What is typed into an open panel, and what it started from. */
export interface Editing {
  /** Null while a new task is written. */
  task: TaskRecord | null;
  draft: TaskDraft;
  baseline: TaskDraft;
  /** A failed load takes nothing away from an open panel: it keeps the tasks from before. */
  snapshot: TaskSnapshot;
  /** What is wrong with the draft, or has happened to its task. */
  message: string;
  /** A text of another window that a save would replace, until the user has been told. */
  elsewhere: string;
}

/** All that the details panel shows. */
export interface DetailsView extends Editing {
  progress: "ready" | "creating" | "saving" | "unloaded";
  /** The panel itself is being saved, and closes after it: whatever else is saved keeps nobody from typing. */
  isLocked: boolean;
}

export interface Section {
  element: HTMLElement;
  update(view: DetailsView): void;
}
