import assert from "node:assert/strict";
import { test } from "node:test";
import { createRecoveryApi } from "../../../public/recovery/requests.ts";
import { type ClientSurroundings, createClient } from "../../../public/requests.ts";
import { createHealthRequest } from "../../../public/runtime/requests.ts";
import { TasksApiError } from "../../../public/tasks/api-error.ts";
import { createTasksApi, TASK_API } from "../../../public/tasks/requests.ts";
import { createTaskStore, type TaskStoreState } from "../../../public/tasks/store/store.ts";
import type { PageApiError } from "../../../public/ui/api-error.ts";

const reported: unknown[] = [];
const reportRefusal = ({ code }: PageApiError) => void reported.push(code);

function createApi(send: ClientSurroundings["send"] & {}) {
  const client = createClient({ reportRefusal, send });
  return { getHealth: createHealthRequest(client, TASK_API), ...createRecoveryApi(client), ...createTasksApi(client) };
}

/** An API whose server gives one answer and remembers what it was asked. */
function openApi(status: number, body: unknown, contentType = "application/json; charset=utf-8") {
  const requests: { path: string; method: string | undefined; body: unknown }[] = [];
  const send = async (path: string, { method, body: sent }: RequestInit) => {
    requests.push({ path, method, body: typeof sent === "string" ? JSON.parse(sent) : sent });
    const text = typeof body === "string" ? body : JSON.stringify(body);
    return new Response(text, { status, headers: { "Content-Type": contentType } });
  };
  return { api: createApi(send), requests };
}

test("a change carries the revision that it was built on", async () => {
  const { api, requests } = openApi(200, { ok: true, data: null });
  assert.equal(await api.updateTask("a/b c", { title: "T", expectedRevision: 1 } as never, 7), null);
  await api.trashTask("x", 7);
  await api.previewRecovery("snapshot:1");
  assert.deepEqual(requests, [
    { path: "/api/tasks/a%2Fb%20c", method: "PATCH", body: { title: "T", expectedRevision: 7 } },
    { path: "/api/tasks/x/trash", method: "POST", body: { expectedRevision: 7 } },
    { path: "/api/recovery/preview", method: "POST", body: { sourceId: "snapshot:1" } },
  ]);
  for (const revision of [0, -1, 1.5, "3", undefined]) {
    await assert.rejects(api.deleteTask("x", revision as number), {
      code: "TASKS_EXPECTED_REVISION_INVALID",
      status: 0,
    });
  }
  assert.equal(requests.length, 3);
});

test("every failure says what happened, and refusals reach the runtime", async () => {
  const gate = { mode: "recovery", primaryState: "config_invalid", gateVersion: 7, retryable: false };
  const full = { causeCode: "ENOSPC" };
  const attachment = { target: "C:\\Отчёт.docx", causeCode: "EACCES" };
  const cases: [number, unknown, string | undefined, object][] = [
    [200, { ok: true }, undefined, { code: "TASK_API_RESPONSE_INVALID", message: "Task API не вернул поле data." }],
    [200, { revision: 1 }, undefined, { code: "TASK_API_REQUEST_FAILED", message: "Task API вернул HTTP 200." }],
    [500, "<p>Error</p>", "text/html", { code: "TASK_API_RESPONSE_INVALID", status: 500 }],
    [413, "<p>Error</p>", "text/html", { code: "TASK_API_TOO_LARGE", message: /слишком длинный/ }],
    [200, "{", undefined, { message: "Не удалось прочитать ответ Task API." }],
    [500, { error: { code: "TASKS_SNAPSHOT_FAILED", details: full } }, undefined, { message: /не хватило места/ }],
    [500, { error: { code: "EBUSY", message: "EBUSY: locked" } }, undefined, { message: /другая программа/ }],
    [
      422,
      { error: { code: "UNAVAILABLE", message: "Нет доступа", details: attachment } },
      undefined,
      { message: "Нет доступа" },
    ],
    [503, { ok: false, error: { code: "RECOVERY_GATE_BLOCKED", message: "M", ...gate } }, undefined, gate],
    [503, { ok: false, error: { code: "RECOVERY_GATE_BLOCKED", details: gate, gateVersion: "8" } }, undefined, gate],
  ];
  for (const [status, body, contentType, expected] of cases) {
    await assert.rejects(openApi(status, body, contentType).api.getState(), expected);
  }
  assert.deepEqual(reported, [
    "TASK_API_REQUEST_FAILED",
    "TASKS_SNAPSHOT_FAILED",
    "EBUSY",
    "UNAVAILABLE",
    "RECOVERY_GATE_BLOCKED",
    "RECOVERY_GATE_BLOCKED",
  ]);

  const offline = createApi(() => Promise.reject(new TypeError("Failed to fetch")));
  await assert.rejects(offline.getState(), { code: "TASK_API_NETWORK_ERROR", status: 0 });
  await assert.rejects(offline.getHealth(), { code: "HEALTH_API_NETWORK_ERROR" });
});

test("the health answer and the path picker have forms of their own", async () => {
  const health = { mode: "normal", capabilities: {} };
  assert.deepEqual(await openApi(200, health).api.getHealth(), health);
  for (const broken of [
    { mode: "normal", capabilities: null },
    { mode: "other", capabilities: {} },
  ]) {
    await assert.rejects(openApi(200, broken).api.getHealth(), { code: "HEALTH_API_RESPONSE_INVALID" });
  }
  await assert.rejects(openApi(503, {}).api.getHealth(), { code: "TASK_API_REQUEST_FAILED", status: 503 });

  assert.deepEqual(await openApi(200, { status: "ok" }).api.selectLocalPath("file"), { path: "" });
  await assert.rejects(openApi(400, { error: "Нет окна", code: "DIALOG_SELECT_FAILED" }).api.selectLocalPath("file"), {
    code: "DIALOG_SELECT_FAILED",
    message: "Нет окна",
  });
  await assert.rejects(openApi(503, { ok: false, error: { code: "X" } }).api.selectLocalPath("file"), {
    code: "TASK_ATTACHMENT_PICKER_FAILED",
  });
});

const STATUSES = [
  { id: "done", label: "Done", position: 3, terminalType: "done", enabled: true },
  { id: "b", label: "Бета", position: 1, terminalType: null, enabled: true },
  { id: "a", label: "Альфа", position: 1, terminalType: null, enabled: true },
  { id: "off", label: "Off", position: 2, terminalType: null, enabled: false },
  { id: "trash", label: "Trash", position: 4, terminalType: "trash", enabled: true },
];
const task = (id: string, statusId: string) => ({ id, statusId, rank: 1, number: 1 });

/** A store whose server answers with the next of these. */
function openStore(...answers: unknown[]) {
  let requests = 0;
  const api = {
    async getState() {
      requests += 1;
      const answer = answers.length > 1 ? answers.shift() : answers[0];
      if (answer instanceof Error) throw answer;
      return answer as never;
    },
  };
  const runtime = { getState: () => ({}) as never, handleApiError: () => false };
  const store = createTaskStore({ api, capabilities: { allows: () => true }, runtime });
  return { store, requests: () => requests };
}

test("the task state is loaded once and shared", async () => {
  const { store, requests } = openStore(
    { revision: 1, statuses: STATUSES, tasks: [task("t", "trash")] },
    { revision: 2, statuses: STATUSES, tasks: [task("t", "a"), task("u", "done")] },
  );
  const phases: string[] = [];
  const end = store.subscribe(({ phase, summary }: TaskStoreState) => phases.push(`${phase} ${summary.totalCount}`));
  await Promise.all([store.load(), store.load({ force: true })]);
  await store.load();
  assert.equal(requests(), 1);
  assert.equal(store.setSelectedTaskId("t"), true);
  assert.equal(store.setSelectedTaskId("missing"), false);
  await store.load({ force: true });
  assert.equal(store.getState().ui.selectedTaskId, "t");
  end();
  store.hydrateAuthoritative({ revision: 3, statuses: [], tasks: [] });
  assert.deepEqual([store.getState().ui.selectedTaskId, store.getState().phase], [null, "empty"]);
  assert.deepEqual(phases, ["idle 0", "loading 0", "empty 1", "empty 1", "loading 1", "ready 2"]);
});

test("a failed load leaves nothing that could be taken for the tasks", async () => {
  const blocked = new TasksApiError("", { code: "TASKS_STORAGE_BLOCKED" });
  const gate = new TasksApiError("", { code: "RECOVERY_GATE_BLOCKED" });
  const { store } = openStore({ revision: 1, statuses: [], tasks: [] }, blocked, gate, { revision: 0 }, new Error("?"));
  await store.load();
  const outcomes: unknown[] = [];
  for (let attempt = 0; attempt < 4; attempt += 1) {
    await assert.rejects(store.load({ force: true }), TasksApiError);
    const { phase, error, snapshot } = store.getState();
    outcomes.push([phase, error?.code, snapshot.revision]);
  }
  assert.deepEqual(outcomes, [
    ["blocked", "TASKS_STORAGE_BLOCKED", null],
    ["error", "RECOVERY_GATE_BLOCKED", null],
    ["error", "TASK_STATE_INVALID", null],
    ["error", "TASK_API_FAILED", null],
  ]);
});

test("columns and query follow the settings", async () => {
  const columns = (board: object) => {
    const { store } = openStore();
    store.hydrateAuthoritative({ revision: 1, settings: { board }, statuses: STATUSES, tasks: [] });
    return store.getBoardStatuses().map(({ id }) => id);
  };
  assert.deepEqual(columns({}), ["a", "b", "done"]);
  assert.deepEqual(columns({ showDoneColumn: false, trashDisplayMode: "column" }), ["a", "b", "trash"]);

  const { store } = openStore();
  assert.equal(store.setQueryState({ filters: { priorities: ["high"] } }), true);
  assert.equal(
    store.setQueryState((query) => ({ search: `${query.search}x` })),
    true,
  );
  assert.equal(store.setQueryState({ search: "x" }), false);
  const { search, filters } = store.getState().ui.query;
  assert.deepEqual([search, filters.priorities, filters.statusIds], ["x", ["high"], []]);
  assert.equal(store.resetQueryState(), true);
});
