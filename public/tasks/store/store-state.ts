import { isSameJson } from "../../../model/json.ts";
import type { TasksApiError } from "../api-error.ts";
import { createDefaultQueryState, normalizeQueryState, type QueryState } from "../query/query-state.ts";
import { EMPTY_SNAPSHOT, getSummary, type SnapshotSummary, type TaskSnapshot } from "../snapshot.ts";

/** The change that is being saved, if there is one. */
export interface MutationStatus {
  pending: boolean;
  action: string | null;
  taskId: string | null;
}

export const IDLE_MUTATION: MutationStatus = Object.freeze({ pending: false, action: null, taskId: null });

/** Read-only, with everything in it; each change makes a new one. */
export interface TaskStoreState {
  phase: "idle" | "loading" | "ready" | "empty" | "blocked" | "error";
  snapshot: TaskSnapshot;
  /** Why the last load has failed. The tasks from before may still be there. */
  error: TasksApiError | null;
  mutation: MutationStatus;
  ui: { selectedTaskId: string | null; query: QueryState };
  summary: SnapshotSummary;
}

export type StoreState = ReturnType<typeof createStoreState>;

/** The state that all task screens share, and those who follow it. */
export function createStoreState() {
  let state: TaskStoreState = {
    phase: "idle",
    snapshot: EMPTY_SNAPSHOT,
    error: null,
    mutation: IDLE_MUTATION,
    ui: { selectedTaskId: null, query: createDefaultQueryState() },
    summary: getSummary(EMPTY_SNAPSHOT),
  };
  const listeners = new Set<(state: TaskStoreState) => void>();

  /** Shows the new state to every subscriber before the change that made it goes on. */
  function publish(change: Partial<Omit<TaskStoreState, "summary">>): void {
    const next = { ...state, ...change };
    if (next.snapshot !== state.snapshot) {
      next.summary = getSummary(next.snapshot);
      next.ui = fitToSnapshot(next.ui, next.snapshot);
    }
    state = next;
    for (const listener of [...listeners]) {
      try {
        listener(next);
      } catch (error) {
        console.error("Tamsel Tasks subscriber failed.", error);
      }
    }
  }

  return {
    get: () => state,
    publish,

    /** Shows tasks that are safe to work with. */
    publishSnapshot(snapshot: TaskSnapshot, mutation = IDLE_MUTATION, error: TasksApiError | null = null): void {
      const phase = getSummary(snapshot).keptCount === 0 ? "empty" : "ready";
      publish({ phase, snapshot, error, mutation });
    },

    /** Calls the listener now and after every change. Returns what ends it. */
    subscribe(listener: (state: TaskStoreState) => void): () => void {
      listeners.add(listener);
      listener(state);
      return () => void listeners.delete(listener);
    },
  };
}

/** Without tasks nothing can be judged: selection and query wait until they are back. */
function fitToSnapshot(ui: TaskStoreState["ui"], snapshot: TaskSnapshot): TaskStoreState["ui"] {
  if (snapshot === EMPTY_SNAPSHOT) return ui;
  const query = normalizeQueryState(ui.query, snapshot);
  const isSelectionThere = snapshot.tasks.some((task) => task.id === ui.selectedTaskId);
  return {
    selectedTaskId: isSelectionThere ? ui.selectedTaskId : null,
    query: isSameJson(query, ui.query) ? ui.query : query,
  };
}
