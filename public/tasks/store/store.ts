import { cloneJson, isPlainObject, isSameJson } from "../../../model/json.ts";
import { toLocalDateOnly } from "../../../model/tasks/dates.ts";
import { getTasksByStatus } from "../../../model/tasks/order.ts";
import { getStatusMap, getTerminalStatus } from "../../../model/tasks/selectors.ts";
import type { Capabilities } from "../../runtime/capabilities.ts";
import type { Runtime } from "../../runtime/runtime.ts";
import { arrangeColumns, type BoardColumn, type BoardResultSummary, summarizeColumns } from "../query/board-columns.ts";
import {
  createDefaultQueryState,
  type DndMode,
  getDndMode,
  normalizeQueryState,
  type QueryState,
  readQueryState,
} from "../query/query-state.ts";
import type { TasksApi } from "../requests.ts";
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
  type TaskSnapshot,
} from "../snapshot.ts";
import { createChanges } from "./changes.ts";
import { createLoading } from "./loading.ts";
import { createStoreState } from "./store-state.ts";

export type { TaskStoreState } from "./store-state.ts";

export interface StoreSurroundings {
  api: Pick<TasksApi, "getState">;
  capabilities: Pick<Capabilities, "allows">;
  runtime: Pick<Runtime, "getState" | "handleApiError">;
}

/** What the board shows of one state on one day. */
export interface Board {
  columns: BoardColumn[];
  result: BoardResultSummary;
  dndMode: DndMode;
}

type QueryPatch = { search?: string; filters?: Partial<QueryState["filters"]>; sort?: string };

export type TaskStore = ReturnType<typeof createTaskStore>;

/** The page's one copy of the task state. Every task screen subscribes to it and draws from it. */
export function createTaskStore({ api, capabilities, runtime }: StoreSurroundings) {
  const state = createStoreState();
  const { load, reload } = createLoading(state, { api, runtime });
  const { mutate, whenSettled, reloadAuthoritative } = createChanges(state, { capabilities, runtime, load, reload });
  const current = () => state.get().snapshot;
  let drawn: { snapshot: TaskSnapshot; query: QueryState; dateOnly: string; board: Board } | null = null;

  function setQueryState(patch: QueryPatch | ((query: QueryState) => QueryPatch)): boolean {
    const { ui, snapshot } = state.get();
    const given = typeof patch === "function" ? patch(cloneJson(ui.query)) : patch;
    const changes = isPlainObject(given) ? given : {};
    const merged = { ...ui.query, ...changes, filters: { ...ui.query.filters, ...changes.filters } };
    const query = snapshot === EMPTY_SNAPSHOT ? readQueryState(merged) : normalizeQueryState(merged, snapshot);
    if (isSameJson(query, ui.query)) return false;
    state.publish({ ui: { ...ui, query } });
    return true;
  }

  return Object.freeze({
    getState: state.get,
    subscribe: state.subscribe,
    load,
    mutate,
    whenSettled,
    reloadAuthoritative,

    /** Takes over a state that came with another answer. */
    hydrateAuthoritative(payload: unknown): TaskSnapshot {
      const snapshot = normalizeSnapshot(payload, current());
      state.publishSnapshot(snapshot);
      return snapshot;
    },

    /** True when the selection is now the wanted one. */
    setSelectedTaskId(taskId: string | null): boolean {
      const { ui, snapshot } = state.get();
      const selectedTaskId = typeof taskId === "string" && taskId.trim() !== "" ? taskId : null;
      if (selectedTaskId !== null && !snapshot.tasks.some((task) => task.id === selectedTaskId)) return false;
      if (selectedTaskId !== ui.selectedTaskId) state.publish({ ui: { ...ui, selectedTaskId } });
      return true;
    },

    setQueryState,
    resetQueryState: () => setQueryState(createDefaultQueryState()),

    /** Computed once for each state and day, however many ask; a column that stayed as it was keeps its identity. */
    getBoard(dateOnly = toLocalDateOnly()): Board {
      const { snapshot, ui } = state.get();
      if (drawn?.snapshot !== snapshot || drawn.query !== ui.query || drawn.dateOnly !== dateOnly) {
        const columns = arrangeColumns(snapshot, ui.query, dateOnly, drawn?.board.columns);
        const result = summarizeColumns(snapshot, ui.query, columns);
        drawn = { snapshot, query: ui.query, dateOnly, board: { columns, result, dndMode: getDndMode(ui.query) } };
      }
      return drawn.board;
    },

    getStatusMap: (snapshot = current()) => getStatusMap(snapshot),
    getProjectMap: (snapshot = current()) => new Map(snapshot.projects.map((project) => [project.id, project])),
    getTask: (taskId: string, snapshot = current()) => snapshot.tasks.find((task) => task.id === taskId) ?? null,
    getDoneStatus: (snapshot = current()) => getTerminalStatus(snapshot, "done"),
    getTrashStatus: (snapshot = current()) => getTerminalStatus(snapshot, "trash"),
    getWorkingStatuses: (snapshot = current()) => getWorkingStatuses(snapshot),
    getBoardStatuses: (snapshot = current()) => getBoardStatuses(snapshot),
    getTasksForStatus: (statusId: string, snapshot = current()) => getTasksByStatus(snapshot, statusId),
    getSummary: (snapshot = current()) => getSummary(snapshot),

    cloneSnapshot: (snapshot = current()) => cloneSnapshot(snapshot),
    replaceSnapshot,
    replaceTask,
    replaceProject,
    replaceWorkflow,
    deleteTaskFromSnapshot,
  });
}
