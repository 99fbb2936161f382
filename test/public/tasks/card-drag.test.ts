import assert from "node:assert/strict";
import test from "node:test";
import type { Locator, Page } from "playwright-core";
import type { PublicTaskState } from "../../../model/tasks/api.ts";
import { findCard, findColumn, inStatus, openBoard, scrollDown, titlesIn } from "./board.ts";

/** What the server keeps in a status, in order. */
function titlesOf({ tasks }: PublicTaskState, status: string): string[] {
  const inStatus = tasks.filter(({ statusId }) => statusId === `status_${status}`);
  return inStatus.sort((left, right) => left.rank - right.rank).map(({ title }) => title);
}

/** Presses a card's handle, which is there as soon as the pointer is over the card. */
async function takeHold(page: Page, title: string): Promise<void> {
  await findCard(page, title).hover();
  await findCard(page, title).locator(".tasks-task-drag-handle").hover();
  await page.mouse.down();
}

/** Takes a card to the middle of a place, or a bit above or below. */
async function drag(page: Page, title: string, place: Locator, below = 0): Promise<void> {
  await takeHold(page, title);
  const box = await place.boundingBox();
  assert.ok(box);
  await page.mouse.move(box.x + box.width / 2, box.y + box.height / 2 + below, { steps: 4 });
}

test("a card is dropped where the gap opens, and nowhere else", async (context) => {
  const tasks = [...inStatus("backlog", "А", "Б", "В"), ...inStatus("to_do", "Г", "Д")];
  const { page, readTasks } = await openBoard(context, { tasks });
  const moves: unknown[] = [];
  page.on("request", (request) => request.method() === "POST" && moves.push(request.url()));

  await drag(page, "А", findCard(page, "Д"), -20);
  await page.waitForSelector(".tasks-kanban-column-drop-target .tasks-task-drop-placeholder");
  await page.mouse.up();
  await page.getByText("TASK-1 перемещён в «To do».").waitFor();
  assert.deepEqual(await titlesIn(findColumn(page, "to_do")), ["Г", "А", "Д"]);

  await drag(page, "Б", findCard(page, "В"), 20);
  await page.mouse.up();
  await page.getByText("TASK-2 перемещён в «Backlog».").waitFor();
  const stored = await readTasks();
  assert.deepEqual(
    [titlesOf(stored, "to_do"), titlesOf(stored, "backlog")],
    [
      ["Г", "А", "Д"],
      ["В", "Б"],
    ],
  );

  moves.length = 0;
  await drag(page, "В", findCard(page, "Б"), -20);
  await page.mouse.up();
  await drag(page, "В", page.locator(".tasks-board-header"));
  await page.mouse.up();
  await drag(page, "В", findColumn(page, "to_do"));
  await page.keyboard.press("Escape");
  await page.mouse.up();
  // A handle that is only held: Escape lets go of it, and the board stays.
  await takeHold(page, "В");
  await page.keyboard.press("Escape");
  await page.mouse.up();
  assert.deepEqual([moves, await page.locator(".tasks-task-drop-placeholder, .drag-preview").count()], [[], 0]);
  assert.deepEqual(await titlesIn(findColumn(page, "backlog")), ["В", "Б"]);
});

test("among filtered cards a drop names the one it was made at, and under a sort none", async (context) => {
  const tasks = [
    ...inStatus("backlog", "Письмо 1", "Скрыто", "Письмо 2", "Письмо 3"),
    ...inStatus("to_do", "Письмо 4"),
  ];
  const { page, readTasks } = await openBoard(context, { tasks });
  await page.fill("[data-tasks-query-search]", "ПИСЬМО");
  await findCard(page, "Скрыто").waitFor({ state: "detached" });
  await drag(page, "Письмо 1", findCard(page, "Письмо 2"), -20); // back between the same two
  await page.mouse.up();
  await drag(page, "Письмо 3", findCard(page, "Письмо 2"), -20);
  await page.mouse.up();
  await page.getByText("TASK-4 перемещён").waitFor();
  assert.deepEqual(titlesOf(await readTasks(), "backlog"), ["Письмо 1", "Скрыто", "Письмо 3", "Письмо 2"]);

  await page.evaluate(() => TamselTasks.store.setQueryState({ search: "", sort: "priority" }));
  await drag(page, "Скрыто", findCard(page, "Письмо 1"), -20);
  await page.waitForSelector(".tasks-kanban-column-drop-blocked");
  await page.mouse.up();
  await drag(page, "Скрыто", findCard(page, "Письмо 4"), -20);
  await page.waitForSelector(".tasks-task-drop-placeholder-append");
  await page.mouse.up();
  await page.getByText("TASK-2 перемещён в «To do».").waitFor();
  assert.deepEqual(titlesOf(await readTasks(), "to_do"), ["Письмо 4", "Скрыто"]);
});

test("a column that is scrolled under the dragged card takes it where it is then", async (context) => {
  const titles = Array.from({ length: 30 }, (_, index) => `Задача ${index + 1}`);
  const { page } = await openBoard(context, {
    tasks: [...inStatus("backlog", "Письмо"), ...inStatus("to_do", ...titles)],
  });
  await drag(page, "Письмо", findColumn(page, "to_do"));
  await scrollDown(page, findColumn(page, "to_do"));
  await page.mouse.up();
  await page.getByText("TASK-1 перемещён").waitFor();
  assert.ok((await titlesIn(findColumn(page, "to_do"))).indexOf("Письмо") > 15);
});

test("a change that another tab has overtaken shows what is true now", async (context) => {
  const { page, errors, readTasks, changeElsewhere } = await openBoard(context, {
    tasks: inStatus("backlog", "А", "Б"),
  });
  const [first] = (await readTasks()).tasks;
  await changeElsewhere("PATCH", `/${first?.id}`, { title: "Из другой вкладки" });
  await drag(page, "А", findColumn(page, "to_do"));
  await page.mouse.up();
  await page.getByText("Доска изменилась в другом действии. Загружена свежая версия, повторите команду.").waitFor();
  assert.deepEqual(await titlesIn(findColumn(page, "backlog")), ["Из другой вкладки", "Б"]);
  assert.match(errors.splice(0).join(), /409/);
});

test("a save is shown as such when it takes long, and then nothing else can be begun", async (context) => {
  const { page } = await openBoard(context, { tasks: inStatus("backlog", "А", "Б") });
  let answer = () => {};
  await page.route("**/move", async (route) => {
    await new Promise<void>((resolve) => {
      answer = resolve;
    });
    await route.continue();
  });
  await drag(page, "А", findColumn(page, "to_do"));
  await page.mouse.up();
  assert.deepEqual(await titlesIn(findColumn(page, "to_do")), ["А"], "at once");
  await page.getByText("Сохраняем…").waitFor();
  assert.equal(await page.locator(".tasks-state-badge").textContent(), "Сохранение");
  for (const button of await page.locator(".tasks-kanban-scroll button:visible").all())
    assert.ok(await button.isDisabled());
  await page.locator("[aria-label='Действия TASK-2']").click({ force: true });
  assert.equal(await page.locator(".dialog, .tasks-details-panel").count(), 0);
  const leave = () => window.dispatchEvent(new Event("beforeunload", { cancelable: true }));
  assert.equal(await page.evaluate(leave), false, "the browser asks first");
  answer();
  await page.getByText("Версия 4").waitFor();
  assert.equal(
    await page.locator(".tasks-kanban-card[data-pending=true], .tasks-kanban-scroll button:disabled").count(),
    0,
  );
});
