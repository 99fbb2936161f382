import type { Runtime } from "../../runtime/runtime.ts";
import { toTasksApiError } from "../api-error.ts";
import type { TasksApi } from "../requests.ts";
import { EMPTY_SNAPSHOT, normalizeSnapshot, type TaskSnapshot } from "../snapshot.ts";
import { IDLE_MUTATION, type StoreState } from "./store-state.ts";

export interface LoadingSurroundings {
  api: Pick<TasksApi, "getState">;
  runtime: Pick<Runtime, "handleApiError">;
}

export type Loading = ReturnType<typeof createLoading>;

/** Reads the task state from the server, one request at a time. */
export function createLoading(state: StoreState, { api, runtime }: LoadingSurroundings) {
  let running: Promise<TaskSnapshot> | null = null;

  function start(keepsTasks = false): Promise<TaskSnapshot> {
    running = fetchState(keepsTasks).finally(() => {
      running = null;
    });
    return running;
  }

  async function fetchState(keepsTasks: boolean): Promise<TaskSnapshot> {
    state.publish({ phase: "loading", error: null, mutation: IDLE_MUTATION });
    const { snapshot: before } = state.get();
    const [outcome] = await Promise.allSettled([api.getState().then((answer) => normalizeSnapshot(answer, before))]);

    if (outcome.status === "fulfilled") {
      state.publishSnapshot(outcome.value);
      return outcome.value;
    }
    const error = toTasksApiError(outcome.reason);
    const isOutOfReach = error.status === 0 || error.isDiskRefusal; // which says nothing against the tasks that are here
    if (keepsTasks && isOutOfReach && before.revision !== null) state.publishSnapshot(before, IDLE_MUTATION, error);
    else state.publish({ phase: error.isStorageBlocked ? "blocked" : "error", snapshot: EMPTY_SNAPSHOT, error });
    runtime.handleApiError(error);
    throw error;
  }

  return {
    /** Reads the state unless it is here already; with `force` in any case, save while a change is on its way. */
    async load({ force = false }: { force?: boolean } = {}): Promise<TaskSnapshot> {
      if (running) return running;
      const { phase, snapshot, error, mutation } = state.get();
      const isLoaded = (phase === "ready" || phase === "empty") && error === null;
      if (mutation.pending || (!force && isLoaded)) return snapshot;
      return start(!force);
    },

    /**
     * Reads the state as it is from now on: a load that is on its way already may have begun too early. With `keepsTasks`,
     * those from before stay while the server or its disk can't be reached.
     */
    async reload({ keepsTasks = false } = {}): Promise<TaskSnapshot> {
      await running?.catch(() => {});
      return running ?? start(keepsTasks);
    },
  };
}
