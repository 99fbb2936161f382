import { cloneJson, isPlainObject } from "../../model/json.ts";
import { getTasksByStatus } from "../../model/tasks/order.ts";
import { getStatusMap, getTerminalStatus } from "../../model/tasks/selectors.ts";
import type { TasksApi } from "./api.ts";
import { TasksApiError } from "./api-error.ts";
import { createDefaultQueryState, normalizeQueryState, type QueryState } from "./query-state.ts";
import {
  cloneSnapshot,
  deleteTaskFromSnapshot,
  EMPTY_SNAPSHOT,
  getBoardStatuses,
  getSummary,
  getWorkingStatuses,
  normalizeSnapshot,
  replaceProject,
  replaceSnapshot,
  replaceTask,
  replaceWorkflow,
  type SnapshotSummary,
  type TaskSnapshot,
} from "./snapshot.ts";

export interface MutationStatus {
  pending: boolean;
  action: string | null;
  taskId: string | null;
}

export interface TaskStoreState {
  phase: "idle" | "loading" | "ready" | "empty" | "blocked" | "error";
  /** The store's own: to be read only. */
  snapshot: TaskSnapshot;
  error: TasksApiError | null;
  mutation: MutationStatus;
  ui: { selectedTaskId: string | null; query: QueryState };
  summary: SnapshotSummary;
}

type QueryPatch = { search?: string; filters?: Partial<QueryState["filters"]>; sort?: string };

export type TaskStore = ReturnType<typeof createTaskStore>;

/** The page's one copy of the task state. Every task screen subscribes to it and draws from it. */
export function createTaskStore(api: Pick<TasksApi, "getState">) {
  let state: Omit<TaskStoreState, "summary"> = {
    phase: "idle",
    snapshot: EMPTY_SNAPSHOT,
    error: null,
    mutation: { pending: false, action: null, taskId: null },
    ui: { selectedTaskId: null, query: createDefaultQueryState() },
  };
  let runningLoad: Promise<TaskSnapshot> | null = null;
  const listeners = new Set<(state: TaskStoreState) => void>();

  function getState(): TaskStoreState {
    return {
      ...state,
      mutation: { ...state.mutation },
      ui: { ...state.ui, query: normalizeQueryState(state.ui.query) },
      summary: getSummary(state.snapshot),
    };
  }

  /** Shows the new state to every subscriber before the change that made it goes on. */
  function publish(change: Partial<typeof state>): void {
    const next = { ...state, ...change };
    const { selectedTaskId } = next.ui;
    const isSelectionThere = next.snapshot.tasks.some((task) => task.id === selectedTaskId);
    state = { ...next, ui: { ...next.ui, selectedTaskId: isSelectionThere ? selectedTaskId : null } };

    const published = getState();
    for (const listener of [...listeners]) {
      try {
        listener(published);
      } catch (error) {
        console.error("Tamsel Tasks subscriber failed.", error);
      }
    }
  }

  function publishSnapshot(snapshot: TaskSnapshot): TaskSnapshot {
    publish({ phase: getSummary(snapshot).activeCount === 0 ? "empty" : "ready", snapshot, error: null });
    return snapshot;
  }

  async function fetchState(): Promise<TaskSnapshot> {
    publish({ phase: "loading", error: null });
    try {
      return publishSnapshot(normalizeSnapshot(await api.getState()));
    } catch (failure) {
      const error = normalizeError(failure);
      publish({ phase: error.isStorageBlocked ? "blocked" : "error", snapshot: EMPTY_SNAPSHOT, error });
      throw error;
    }
  }

  /** Reads the state from the server, unless it is here already; with `force` in any case. */
  async function load({ force = false }: { force?: boolean } = {}): Promise<TaskSnapshot> {
    if (runningLoad) return runningLoad;
    if (!force && (state.phase === "ready" || state.phase === "empty")) return state.snapshot;
    runningLoad = fetchState().finally(() => {
      runningLoad = null;
    });
    return runningLoad;
  }

  function setQueryState(patch: QueryPatch | ((query: QueryState) => QueryPatch)): boolean {
    const current = normalizeQueryState(state.ui.query);
    const given = typeof patch === "function" ? patch(cloneJson(current)) : patch;
    const changes = isPlainObject(given) ? given : {};
    const next = normalizeQueryState({ ...current, ...changes, filters: { ...current.filters, ...changes.filters } });
    if (JSON.stringify(next) === JSON.stringify(current)) return false;
    publish({ ui: { ...state.ui, query: next } });
    return true;
  }

  return Object.freeze({
    getState,

    /** Calls the listener now and after every change. Returns what ends it. */
    subscribe(listener: (state: TaskStoreState) => void): () => void {
      listeners.add(listener);
      listener(getState());
      return () => void listeners.delete(listener);
    },

    load,

    /** Takes over a state that came with another answer. One without projects shows none until the next load. */
    hydrateAuthoritative: (payload: unknown): TaskSnapshot => publishSnapshot(normalizeSnapshot(payload)),

    /** Reads the state anew, also when a load is on its way that may have begun too early. */
    async reloadAuthoritative(): Promise<TaskSnapshot> {
      await runningLoad?.catch(() => {});
      return load({ force: true });
    },

    /** True when the selection is now the wanted one. */
    setSelectedTaskId(taskId: string | null): boolean {
      const selectedTaskId = typeof taskId === "string" && taskId.trim() !== "" ? taskId : null;
      if (selectedTaskId !== null && !state.snapshot.tasks.some((task) => task.id === selectedTaskId)) return false;
      if (selectedTaskId !== state.ui.selectedTaskId) publish({ ui: { ...state.ui, selectedTaskId } });
      return true;
    },

    setQueryState,
    resetQueryState: () => setQueryState(createDefaultQueryState()),

    getStatusMap: (snapshot = state.snapshot) => getStatusMap(snapshot),
    getProjectMap: (snapshot = state.snapshot) => new Map(snapshot.projects.map((project) => [project.id, project])),
    getTask: (taskId: string, snapshot = state.snapshot) => snapshot.tasks.find((task) => task.id === taskId) ?? null,
    getDoneStatus: (snapshot = state.snapshot) => getTerminalStatus(snapshot, "done"),
    getTrashStatus: (snapshot = state.snapshot) => getTerminalStatus(snapshot, "trash"),
    getWorkingStatuses: (snapshot = state.snapshot) => getWorkingStatuses(snapshot),
    getBoardStatuses: (snapshot = state.snapshot) => getBoardStatuses(snapshot),
    getTasksForStatus: (statusId: string, snapshot = state.snapshot) => getTasksByStatus(snapshot, statusId),
    getSummary: (snapshot = state.snapshot) => getSummary(snapshot),

    cloneSnapshot: (snapshot = state.snapshot) => cloneSnapshot(snapshot),
    replaceSnapshot,
    replaceTask,
    replaceProject,
    replaceWorkflow,
    deleteTaskFromSnapshot,
  });
}

function normalizeError(failure: unknown): TasksApiError {
  if (failure instanceof TasksApiError) return failure;
  const message = failure instanceof Error ? failure.message : "";
  return new TasksApiError(message || "Task operation failed.", { cause: failure });
}
