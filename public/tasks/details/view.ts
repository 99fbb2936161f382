import type { DateField, TaskRecord } from "../../../model/tasks/state.ts";
import type { TaskSnapshot } from "../store/snapshot.ts";
import type { TaskDraft } from "./draft.ts";

export interface Part {
  caption: string;
  text: string;
}

/** Each part of a task that can hold one text only, by its name. */
export type Parts = ReadonlyMap<string, Part>;

/** What is typed into an open panel, and what it started from. */
export interface Editing {
  /** Null while a new task is written. */
  task: TaskRecord | null;
  draft: TaskDraft;
  baseline: TaskDraft;
  /** What the user has seen of the stored task. */
  seen: Parts;
  /** What is wrong with the draft, or has happened to its task. */
  message: string;
  /** Date fields that are switched off but keep the draft from being saved. */
  blockingDates: DateField[];
}

/** All that the details panel shows. */
export interface DetailsView extends Editing {
  snapshot: TaskSnapshot;
  progress: "ready" | "creating" | "saving" | "unloaded";
  /** The panel itself is being saved, and closes after it: whatever else is saved keeps nobody from typing. */
  isLocked: boolean;
}

export interface Section {
  element: HTMLElement;
  update(view: DetailsView): void;
}
