import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { TaskRecord } from "../../../model/tasks/state.ts";
import type { TaskSnapshot } from "../../../public/tasks/snapshot.ts";
import { cardId } from "../../src/tasks/task-api.ts";
import { openTasks } from "./open-tasks.ts";

const titles = ({ tasks }: TaskSnapshot) => tasks.map(({ title }) => title);

/** With three tasks in the default status. */
async function openWithTasks(context: TestContext) {
  const page = await openTasks(context);
  for (const title of ["А", "Б", "В"]) await page.commands.createTask({ title });
  const snapshot = () => page.store.getState().snapshot;
  const find = (title: string) => snapshot().tasks.find((task) => task.title === title) as TaskRecord;
  return { ...page, snapshot, find, states: page.states.splice(0) && page.states };
}

test("a change is on the screen at once, just as the server then stores it", async (context) => {
  const { commands, find, states } = await openWithTasks(context);
  const [a, b, c] = ["А", "Б", "В"].map((title) => find(title).id) as [string, string, string];
  const steps: [name: string, run: () => Promise<unknown>][] = [
    ["edit", () => commands.updateTask(a, { title: "А", dates: { dueDate: "2025-03-10" }, projectIds: [cardId("a")] })],
    ["clear a date", () => commands.updateTask(a, { dates: { dueDate: null } })],
    ["move to the front", () => commands.moveTask(c, "status_backlog", { beforeTaskId: a })],
    ["move between", () => commands.moveTask(b, "status_backlog", { beforeTaskId: a, afterTaskId: c })],
    ["finish", () => commands.moveTask(b, "status_done")],
    ["reopen", () => commands.moveTask(b, "status_to_do", { beforeTaskId: null })],
    ["trash", () => commands.trashTask(b)],
    ["restore", () => commands.restoreTask(b)],
    ["trash again", () => commands.trashTask(b)],
    ["delete", () => commands.deleteTask(b)],
    ["color", () => commands.updateProjectColor(cardId("a"), "pink")],
    ["settings", () => commands.updateWorkflowSettings({ dateFields: { startDate: { enabled: false } } })],
    ["status", () => commands.updateWorkflowStatus("status_to_do", { color: "pink" })],
    [
      "order",
      () =>
        commands.reorderWorkflowStatuses(
          ["to_do", "backlog", "specification", "in_progress", "ready_to_release", "release"].map(
            (id) => `status_${id}`,
          ),
        ),
    ],
  ];
  for (const [name, run] of steps) {
    states.length = 0;
    await run();
    const [shown, stored] = states;
    assert.deepEqual([shown?.mutation.pending, stored?.mutation.pending, states.length], [true, false, 2], name);
    assert.deepEqual(withoutTimes(shown?.snapshot), withoutTimes(stored?.snapshot), name);
  }

  const kept = find("В");
  await commands.updateTask(a, { title: "Новое" });
  assert.equal(find("В"), kept);
});

test("where there is no room between two tasks, the others are renumbered as the server does it", async (context) => {
  const { commands, snapshot, find, states } = await openWithTasks(context);
  const [a, b, c] = ["А", "Б", "В"].map((title) => find(title).id) as [string, string, string];
  const highestRank = () => Math.max(...snapshot().tasks.map(({ rank }) => rank));
  let renumberings = 0;
  for (let turn = 0; turn < 12; turn += 1) {
    const before = snapshot();
    const highestBefore = highestRank();
    const text = JSON.stringify(before);
    states.length = 0;
    const [moved, next] = turn % 2 ? [b, c] : [c, b];
    await commands.moveTask(moved, "status_backlog", { afterTaskId: a, beforeTaskId: next });
    const [shown, stored] = states.map(({ snapshot }) => snapshot.tasks.map(({ rank }) => rank));
    assert.deepEqual(shown, stored);
    assert.equal(JSON.stringify(before), text, "what is on the screen never changes under it");
    if (highestRank() > highestBefore) renumberings += 1;
  }
  assert.equal(renumberings, 1);
});

test("changes go out one by one, each on the revision that the last one brought", async (context) => {
  const { commands, wire, find } = await openWithTasks(context);
  wire.changes.length = 0;
  const { id } = find("А");
  const failed = commands.updateTask(id, { dates: { dueDate: "12345-01-01" } });
  const saved = [commands.updateTask(id, { title: "1" }), commands.trashTask(id), commands.restoreTask(id)];
  await assert.rejects(failed, { code: "TASK_DATE_INVALID" });
  await Promise.all(saved);
  assert.deepEqual(wire.changes, ["PATCH 4", "PATCH 4", "POST 5", "POST 6"]);
});

test("a change that another tab has overtaken is made again, unless it is about the same thing", async (context) => {
  const { server, commands, wire, notices, store, snapshot, find } = await openWithTasks(context);
  const [a, b, c] = ["А", "Б", "В"].map((title) => find(title).id) as [string, string, string];
  for (const change of [
    () => commands.executeCreateTask({ title: "Г" }),
    () => commands.executeUpdateTask(a, { title: "Моя" }),
    () => commands.executeMove(b, "status_done"),
  ]) {
    await server.change("PATCH", `/${c}`, { title: "Чужая" });
    assert.ok(await change());
  }
  assert.deepEqual(titles(snapshot()), ["Моя", "Б", "Чужая", "Г"]);
  assert.deepEqual(notices.splice(0), ["Task создан.", "TASK-1 сохранён.", "TASK-2 перемещён в «Done»."]);

  await server.change("PATCH", `/${c}`, { title: "Снова чужая" });
  const overtaken = commands.executeUpdateTask(c, { title: "Моя" });
  const next = commands.executeUpdateTask(b, { title: "Следующая" });
  assert.deepEqual([await overtaken, (await next)?.task.number], [null, 2]);
  assert.deepEqual(titles(snapshot()), ["Моя", "Следующая", "Снова чужая", "Г"]);
  await server.change("POST", `/${c}/move`, { targetStatusId: "status_to_do" });
  assert.equal(await commands.executeMove(b, "status_backlog", { beforeTaskId: c }), false);
  const refusal = "Доска изменилась в другом действии. Загружена свежая версия, повторите команду.";
  assert.deepEqual(notices, [refusal, "TASK-2 сохранён.", refusal]);
  assert.equal(store.getState().phase, "ready");

  await server.change("POST", "/", { title: "Ещё чужая" });
  wire.beforeAnswer = async () => {
    wire.failures = 1;
  };
  await commands.executeUpdateTask(a, { title: "Другая" });
  assert.match(notices.at(-1) ?? "", /Свежую версию загрузить не удалось/);
});

test("after a lost answer the page shows what is stored, and no creation happens twice", async (context) => {
  const { commands, wire, notices, store, snapshot, find } = await openWithTasks(context);
  wire.losesAnswer = true;
  const created = await commands.executeCreateTask({ title: " Г " });
  assert.deepEqual([created?.task.title, notices.splice(0)], ["Г", ["Task создан."]]);
  wire.losesAnswer = true;
  await commands.executeUpdateTask(find("А").id, { description: "Текст" });
  assert.deepEqual([find("А").description, store.getState().phase], ["Текст", "ready"]);
  assert.match(notices.splice(0).join(), /Показано то, что сохранено/);

  // The server goes away after it has made the change, and comes back later.
  wire.losesAnswer = true;
  wire.beforeAnswer = async () => {
    wire.failures = Number.POSITIVE_INFINITY;
  };
  assert.equal(await commands.executeMove(find("Б").id, "status_done"), false);
  assert.deepEqual(titles(snapshot()), ["А", "Б", "В", "Г"], "those from before stay");
  assert.match(notices.join(), /^Quillet не отвечает/);
  wire.failures = 0;
  wire.beforeAnswer = async () => {};
  await store.load();
  assert.equal(find("Б").statusId, "status_done");
});

test("what the server says of a change that it has not made is what the user hears", async (context) => {
  const { server, commands, wire, notices, store, snapshot, find } = await openWithTasks(context);
  // The file is damaged, so the tasks can't be loaded anew either.
  wire.otherAnswer = Response.json(
    { ok: false, error: { code: "INVALID_JSON", message: "Файл повреждён." } },
    { status: 500 },
  );
  wire.failures = 2;
  assert.equal(await commands.executeMove(find("А").id, "status_done"), false);
  assert.equal(notices.at(-1), "Файл повреждён.");

  // What is made after a failed creation is no answer to a later one, whoever made it.
  wire.failures = 1;
  assert.equal(await commands.executeCreateTask({ title: "Г" }), null);
  await server.change("POST", "/", { title: "Г" });
  await store.load({ force: true });
  await commands.createTask({ title: "Г" });
  assert.deepEqual(titles(snapshot()), ["А", "Б", "В", "Г", "Г"]);
});

test("a project without tasks leaves the dashboard although the tasks stay as they are", async (context) => {
  const { commands, wire, store, snapshot } = await openWithTasks(context);
  const { revision } = snapshot();
  const operation = { type: "set_card_kind", cardId: cardId("b"), nextKind: "collection" } as const;
  const preview = await commands.previewProjectLifecycle(operation);
  const { config } = await commands.applyProjectLifecycle(preview, { [cardId("b")]: { action: "unlink" } });
  assert.equal(config.workspaces[0]?.blocks[1]?.kind, "collection");
  assert.equal(snapshot().revision, revision);
  assert.equal(store.getProjectMap().has(cardId("b")), false);

  const next = await commands.previewProjectLifecycle({ ...operation, cardId: cardId("a") });
  wire.losesAnswer = true;
  const lost = commands.applyProjectLifecycle(next, { [cardId("a")]: { action: "unlink" } });
  await assert.rejects(lost, { status: 0 });
  assert.deepEqual([snapshot().revision, store.getProjectMap().has(cardId("a"))], [revision, false]);

  await commands.createTask({ title: "Позже" });
  await assert.rejects(commands.applyProjectLifecycle(preview), { code: "TASKS_REVISION_CONFLICT", status: 409 });
});

test("outside normal mode and without tasks nothing is changed", async (context) => {
  const { commands, closed, store, wire, states, find } = await openWithTasks(context);
  const { id } = find("А");
  const waiting = [commands.trashTask(id), commands.trashTask(id)];
  closed.add("normalMutations");
  const refusal = { code: "RECOVERY_GATE_BLOCKED", status: 503, mode: "recovery", primaryState: "damaged" };
  for (const change of [...waiting, commands.trashTask(id)]) await assert.rejects(change, refusal);
  assert.deepEqual(states, []);

  closed.clear();
  wire.failures = 1;
  await assert.rejects(store.load({ force: true }));
  await assert.rejects(commands.trashTask(id), { code: "TASK_MUTATION_NOT_READY" });
});

test("a move that can't be or changes nothing is not sent", async (context) => {
  const { commands, wire, notices, find } = await openWithTasks(context);
  const [a, b, c] = ["А", "Б", "В"].map((title) => find(title).id) as [string, string, string];
  wire.changes.length = 0;
  const cases: [target: string, placement: object, code: string | null][] = [
    ["status_backlog", { beforeTaskId: c, afterTaskId: a }, null],
    ["status_backlog", { afterTaskId: a }, null],
    ["status_backlog", { beforeTaskId: " " }, "TASK_MOVE_ANCHOR_INVALID"],
    ["status_backlog", { beforeTaskId: b }, "TASK_MOVE_ANCHOR_INVALID"],
    ["status_to_do", { afterTaskId: a }, "TASK_MOVE_ANCHOR_INVALID"],
    ["status_backlog", { beforeTaskId: a, afterTaskId: c }, "TASK_MOVE_ANCHORS_CONFLICT"],
    ["status_trash", {}, "TASK_TRASH_ENDPOINT_REQUIRED"],
    ["status_of_nobody", {}, "TASK_MOVE_TARGET_MISSING"],
  ];
  for (const [target, placement, code] of cases) {
    const move = commands.moveTask(b, target, placement);
    if (code) await assert.rejects(move, { code }, JSON.stringify(placement));
    else assert.ok("skipped" in (await move));
  }
  assert.equal(await commands.executeMove(b, "status_backlog", { afterTaskId: a }), true);
  assert.deepEqual([wire.changes, notices], [[], []]);
});

/** What the page can't know before the server says it. */
function withoutTimes(snapshot: TaskSnapshot | undefined) {
  const times = { updatedAt: "", statusChangedAt: "", completedAt: "", trashedAt: "" };
  return { ...snapshot, revision: 0, tasks: snapshot?.tasks.map((task) => ({ ...task, ...times })) };
}
