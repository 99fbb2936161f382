import type { Runtime } from "../../runtime/runtime.ts";
import { toTasksApiError } from "../api-error.ts";
import type { TasksApi } from "../requests.ts";
import { EMPTY_SNAPSHOT, normalizeSnapshot, type TaskSnapshot } from "./snapshot.ts";
import { IDLE_MUTATION, type StoreState } from "./store-state.ts";

export interface LoadingSurroundings {
  api: Pick<TasksApi, "getState">;
  runtime: Pick<Runtime, "handleApiError">;
  /** Loads once more when the changes that are on their way have ended. */
  reloadLater(): Promise<unknown>;
}

export type Loading = ReturnType<typeof createLoading>;

/** Reads the task state from the server, one request at a time. */
export function createLoading(state: StoreState, { api, runtime, reloadLater }: LoadingSurroundings) {
  let running: Promise<TaskSnapshot> | null = null;

  function start(): Promise<TaskSnapshot> {
    running = fetchState().finally(() => {
      running = null;
    });
    return running;
  }

  async function fetchState(): Promise<TaskSnapshot> {
    state.publish({ phase: "loading", error: null, mutation: IDLE_MUTATION });
    const { snapshot: before } = state.get();
    const [outcome] = await Promise.allSettled([api.getState().then((answer) => normalizeSnapshot(answer, before))]);

    const { snapshot, mutation } = state.get();
    if (snapshot !== before) {
      // Newer data came in by another way: what was asked for before them is of no use, whatever it says.
      if (!mutation.pending) return fetchState();
      reloadLater().catch(() => {});
      return snapshot;
    }
    if (outcome.status === "fulfilled") {
      state.publishSnapshot(outcome.value);
      return outcome.value;
    }
    const error = toTasksApiError(outcome.reason);
    state.publish({ phase: error.isStorageBlocked ? "blocked" : "error", snapshot: EMPTY_SNAPSHOT, error });
    runtime.handleApiError(error);
    throw error;
  }

  return {
    /** Reads the state unless it is here already; with `force` in any case, save while a change is on its way. */
    async load({ force = false }: { force?: boolean } = {}): Promise<TaskSnapshot> {
      if (running) return running;
      const { phase, snapshot, mutation } = state.get();
      if (mutation.pending || (!force && (phase === "ready" || phase === "empty"))) return snapshot;
      return start();
    },

    /** Reads the state as it is from now on: a load that is on its way already may have begun too early. */
    async reload(): Promise<TaskSnapshot> {
      await running?.catch(() => {});
      return running ?? start();
    },
  };
}
