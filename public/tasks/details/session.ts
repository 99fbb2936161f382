import type { CreateTaskPayload } from "../../../model/tasks/api.ts";
import type { TaskRecord } from "../../../model/tasks/state.ts";
import type { TaskSnapshot } from "../store/snapshot.ts";
import type { DetailsPanel } from "./panel.ts";
import type { findSavedElsewhere } from "./saved-elsewhere.ts";
import type { Editing } from "./view.ts";

/** One opening of the panel, until it is closed or shows another task. */
export interface Session extends Editing {
  panel: DetailsPanel;
  /** A new task as it was sent. Its answer may be lost although the task was made. */
  sent: CreateTaskPayload | null;
  /** What that has made, as it turned out later. */
  lateTask: TaskRecord | null;
  /** What of another window's changes the user has been led to. */
  toldElsewhere: ReturnType<typeof findSavedElsewhere>;
  /** Has the focus again when the panel is closed. */
  opener: Element | null;
  /** Have it when the opener is gone by then, as a card that a filter no longer lets through. */
  besideOpener: (Element | null | undefined)[];
}

/** What those who work on the open panel may ask of its owner. */
export interface PanelOwner {
  getSession(): Session | null;
  /** The last tasks that were loaded. */
  getSnapshot(): TaskSnapshot;
  draw(): void;
  close(): void;
}
