import assert from "node:assert/strict";
import fs from "node:fs";
import path from "node:path";
import { test } from "node:test";
import type { TaskChanged } from "../../../model/tasks/api.ts";
import type { TaskRecord, TaskState } from "../../../model/tasks/state.ts";
import { createTaskAttachmentService } from "../../../src/tasks/attachments.ts";
import { startTaskApi } from "./task-api.ts";

const EARLIER = "2025-03-10T10:00:00.000Z";
const NOW = "2025-03-10T11:00:00.000Z";

/** The task API with a clock that the test sets, and short names for what the tests do. */
async function startAt(context: Parameters<typeof startTaskApi>[0], time: string) {
  const clock = { time };
  const attachmentService = createTaskAttachmentService({
    stat: async () => ({ isFile: () => true, isDirectory: () => false }),
  });
  const api = await startTaskApi(context, { now: () => clock.time, attachmentService });
  const send = async (method: string, url: string, payload?: object) =>
    (await api.change<TaskChanged>(method, url, payload)).task;
  return {
    ...api,
    clock,
    create: (payload: object) => send("POST", "/", { title: "Задача", ...payload }),
    update: ({ id }: TaskRecord, patch: object) => send("PATCH", `/${id}`, patch),
    move: ({ id }: TaskRecord, payload: object) => send("POST", `/${id}/move`, payload),
    trash: ({ id }: TaskRecord) => send("POST", `/${id}/trash`),
    restore: ({ id }: TaskRecord) => send("POST", `/${id}/restore`),
  };
}

test("a new task takes the defaults, and a number is never given twice", async (context) => {
  const { create, trash, change, state } = await startAt(context, NOW);
  const first = await create({ title: "  Задача  " });
  assert.deepEqual(first, {
    id: first.id,
    number: 1,
    title: "Задача",
    description: "",
    statusId: "status_backlog",
    priority: "normal",
    projectIds: [],
    dates: { startDate: null, dueDate: null, releaseDate: null },
    rank: 1000,
    attachments: [],
    previousStatusId: null,
    createdAt: NOW,
    updatedAt: NOW,
    statusChangedAt: NOW,
    completedAt: null,
    trashedAt: null,
  });
  const remove = async (task: TaskRecord) => {
    await trash(task);
    await change("DELETE", `/${task.id}`);
  };
  const second = await create({});
  await remove(await create({}));
  const done = await create({ statusId: "status_done", priority: " high " });
  assert.deepEqual([done.number, done.completedAt, done.priority], [4, NOW, "high"]);
  await remove(second);
  assert.deepEqual(
    (await state()).tasks.map(({ number }) => number),
    [1, 4],
  );
});

test("a move changes the moved task alone, and inside Done not its completion", async (context) => {
  const { create, move, state, clock, dataFolder } = await startAt(context, EARLIER);
  const [first, second, moved] = [
    await create({ statusId: "status_done" }),
    await create({ statusId: "status_done" }),
    await create({ statusId: "status_done" }),
  ];
  const tasksPath = path.join(dataFolder, "tasks.json");
  const stored: TaskState = JSON.parse(fs.readFileSync(tasksPath, "utf8"));
  for (const [index, task] of stored.tasks.entries()) task.rank = index + 1;
  fs.writeFileSync(tasksPath, JSON.stringify(stored));

  clock.time = NOW;
  const placement = { targetStatusId: "status_done", afterTaskId: first.id, beforeTaskId: second.id };
  const { rank, updatedAt, statusChangedAt, completedAt } = await move(moved, placement);
  assert.deepEqual([rank, updatedAt, statusChangedAt, completedAt], [1500, NOW, EARLIER, EARLIER]);
  const { tasks } = await state();
  assert.deepEqual(
    tasks.map((task) => [task.rank, task.updatedAt]),
    [
      [1000, EARLIER],
      [2000, EARLIER],
      [1500, NOW],
    ],
  );
  const reopened = await move(moved, { targetStatusId: "status_to_do" });
  assert.deepEqual([reopened.completedAt, reopened.statusChangedAt, reopened.rank], [null, NOW, 1000]);
});

test("a task returns from Trash to the status it left, or to the default one when that is switched off", async (context) => {
  const { create, trash, restore, change, call } = await startAt(context, NOW);
  const task = await create({ statusId: "status_to_do" });
  const trashed = await trash(task);
  assert.deepEqual(
    [trashed.statusId, trashed.previousStatusId, trashed.trashedAt],
    ["status_trash", "status_to_do", NOW],
  );
  const move = { targetStatusId: "status_to_do", expectedRevision: 3 };
  assert.equal((await call("POST", `/${task.id}/move`, move)).body.error?.code, "TASK_NOT_RESTORABLE_BY_MOVE");

  const restored = await restore(task);
  assert.deepEqual([restored.statusId, restored.previousStatusId, restored.trashedAt], ["status_to_do", null, null]);
  await trash(task);
  await change("PATCH", "/statuses/status_to_do", { enabled: false });
  assert.equal((await restore(task)).statusId, "status_backlog");
});

test("an edit merges dates and replaces attachments, which keep what the request leaves out", async (context) => {
  const { create, update, clock } = await startAt(context, EARLIER);
  const dates = { startDate: "2025-03-01", dueDate: "2025-03-02" };
  const task = await create({
    dates,
    attachments: [
      { type: "local_file", target: "C:\\план.txt" },
      { type: "url", target: "https://example.org" },
    ],
  });
  clock.time = NOW;
  const [file, address] = task.attachments;
  const edited = await update(task, {
    dates: { dueDate: null },
    attachments: [{ id: address?.id, title: "Сайт" }, { id: file?.id }],
  });
  assert.deepEqual(edited.dates, { ...dates, dueDate: null, releaseDate: null });
  assert.equal(edited.updatedAt, NOW);
  assert.deepEqual(edited.attachments, [{ ...address, title: "Сайт" }, file]);
  assert.deepEqual((await update(task, { attachments: [] })).attachments, []);
});

test("a clock that was set back does not make tasks uneditable", async (context) => {
  const { create, update, clock } = await startAt(context, NOW);
  const task = await create({});
  clock.time = EARLIER;
  assert.equal((await update(task, { title: "Новая" })).updatedAt, NOW);
});
