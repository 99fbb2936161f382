import type { TestContext } from "node:test";
import type { GateCapabilities } from "../../../model/health.ts";
import { createClient } from "../../../public/requests.ts";
import { createTaskCommands } from "../../../public/tasks/actions/commands.ts";
import { createTasksApi } from "../../../public/tasks/requests.ts";
import { createTaskStore, type TaskStoreState } from "../../../public/tasks/store/store.ts";
import { startTaskApi } from "../../src/tasks/task-api.ts";

/** The page's tasks over the real task API. The test decides what becomes of the requests on their way. */
export async function openTasks(context: TestContext) {
  const server = await startTaskApi(context);
  const wire = {
    /** What was sent, such as "PATCH 3": the method and the revision. */
    changes: [] as string[],
    /** The next change is made, but its answer never arrives. */
    losesAnswer: false,
    /** So many of the next requests never reach the server. */
    failures: 0,
    /** What the page hears in place of the answer to the next change, made or not. */
    otherAnswer: null as Response | null,
    /** Runs before each answer reaches the page. */
    beforeAnswer: async (_path: string) => {},
  };
  const send = async (path: string, { method = "GET", body }: RequestInit) => {
    const sent = typeof body === "string" ? JSON.parse(body) : undefined;
    if (method !== "GET") wire.changes.push(`${method} ${sent?.expectedRevision}`);
    const other = method === "GET" ? null : wire.otherAnswer;
    if (other) wire.otherAnswer = null;
    wire.failures -= 1;
    if (wire.failures >= 0) {
      if (other) return other;
      throw new TypeError("Failed to fetch");
    }
    const answer = await server.call(method, path.replace("/api/tasks", "") || "/", sent);
    await wire.beforeAnswer(path);
    if (method !== "GET" && wire.losesAnswer) {
      wire.losesAnswer = false;
      throw new TypeError("Failed to fetch");
    }
    return other ?? Response.json(answer.body, { status: answer.status });
  };

  const notices: string[] = [];
  const closed = new Set<keyof GateCapabilities>();
  const api = createTasksApi(createClient({ reportRefusal: () => {}, send }));
  const store = createTaskStore({
    api,
    capabilities: { allows: (name) => !closed.has(name) },
    runtime: { getState: () => ({ mode: "recovery", primaryState: "damaged" }) as never, handleApiError: () => false },
  });
  const commands = createTaskCommands({ api, store, notify: (message) => void notices.push(message) });
  const states: TaskStoreState[] = [];
  store.subscribe((state) => states.push(state));
  await store.load();
  return { server, wire, closed, store, commands, notices, states };
}
