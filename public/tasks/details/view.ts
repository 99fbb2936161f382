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
  /** What the whole panel is being sent for: it closes with the answer, and can't be touched until then. */
  sending: "creating" | "saving" | null;
  /** What is wrong with the draft, or has happened to its task. */
  message: string;
  /** A text of another window that a save would replace, until the user has been told. */
  elsewhere: string;
}

/** All that the details panel shows. */
export interface DetailsView extends Editing {
  /** What the notice tells, also of a change made elsewhere on the page: that one keeps nobody from typing. */
  progress: "ready" | "creating" | "saving" | "unloaded";
}

export interface Section {
  element: HTMLElement;
  update(view: DetailsView): void;
}
