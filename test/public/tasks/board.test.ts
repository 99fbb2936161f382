import assert from "node:assert/strict";
import test from "node:test";
import type { Locator, Page } from "playwright-core";
import type { PublicTaskState } from "../../../model/tasks/api.ts";
import { openBoard } from "./board.ts";

const column = (page: Page, name: string) => page.locator(`.tasks-kanban-column[data-status-id=status_${name}]`);
const card = (page: Page, title: string) => page.locator(".tasks-kanban-card", { hasText: title });
const titlesIn = (place: Locator) => place.locator(".tasks-kanban-card-title").allTextContents();
const focused = (page: Page) => page.evaluate(() => document.activeElement?.getAttribute("aria-label"));

/** What the server keeps in a status, in order. */
function titlesOf({ tasks }: PublicTaskState, status: string): string[] {
  const inStatus = tasks.filter(({ statusId }) => statusId === `status_${status}`);
  return inStatus.sort((left, right) => left.rank - right.rank).map(({ title }) => title);
}

/** Presses a card's handle and takes it to the middle of a place, or a bit above or below. */
async function drag(page: Page, title: string, place: Locator, below = 0): Promise<void> {
  await card(page, title).hover();
  await card(page, title).locator(".tasks-task-drag-handle").hover();
  await page.mouse.down();
  const box = await place.boundingBox();
  assert.ok(box);
  await page.mouse.move(box.x + box.width / 2, box.y + box.height / 2 + below, { steps: 4 });
}

const inStatus = (status: string, ...titles: string[]) =>
  titles.map((title) => ({ title, statusId: `status_${status}` }));

test("a card is dropped where the gap opens, and nowhere else", async (context) => {
  const tasks = [...inStatus("backlog", "А", "Б", "В"), ...inStatus("to_do", "Г", "Д")];
  const { page, readTasks } = await openBoard(context, { tasks });
  const moves: unknown[] = [];
  page.on("request", (request) => request.method() === "POST" && moves.push(request.url()));

  await drag(page, "А", card(page, "Д"), -20);
  await page.waitForSelector(".tasks-kanban-column-drop-target .tasks-task-drop-placeholder");
  await page.mouse.up();
  await page.getByText("TASK-1 перемещён в «To do».").waitFor();
  assert.deepEqual(await titlesIn(column(page, "to_do")), ["Г", "А", "Д"]);

  await drag(page, "Б", card(page, "В"), 20);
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
  await drag(page, "В", card(page, "Б"), -20);
  await page.mouse.up();
  await drag(page, "В", page.locator(".tasks-board-header"));
  await page.mouse.up();
  await drag(page, "В", column(page, "done"));
  await page.keyboard.press("Escape");
  await page.mouse.up();
  assert.deepEqual([moves, await page.locator(".tasks-task-drop-placeholder, .drag-preview").count()], [[], 0]);
  assert.deepEqual(await titlesIn(column(page, "backlog")), ["В", "Б"]);
});

test("among filtered cards a drop names the one it was made at, and under a sort none", async (context) => {
  const tasks = [
    ...inStatus("backlog", "Письмо 1", "Скрыто", "Письмо 2", "Письмо 3"),
    ...inStatus("to_do", "Письмо 4"),
  ];
  const { page, readTasks } = await openBoard(context, { tasks });
  await page.fill("[data-tasks-query-search]", "ПИСЬМО");
  await card(page, "Скрыто").waitFor({ state: "detached" });
  await drag(page, "Письмо 3", card(page, "Письмо 2"), -20);
  await page.mouse.up();
  await page.getByText("TASK-4 перемещён").waitFor();
  assert.deepEqual(titlesOf(await readTasks(), "backlog"), ["Письмо 1", "Скрыто", "Письмо 3", "Письмо 2"]);

  await page.evaluate(() => TamselTasks.store.setQueryState({ search: "", sort: "priority" }));
  await drag(page, "Скрыто", card(page, "Письмо 1"), -20);
  await page.waitForSelector(".tasks-kanban-column-drop-blocked");
  await page.mouse.up();
  await drag(page, "Скрыто", card(page, "Письмо 4"), -20);
  await page.waitForSelector(".tasks-task-drop-placeholder-append");
  await page.mouse.up();
  await page.getByText("TASK-2 перемещён в «To do».").waitFor();
  assert.deepEqual(titlesOf(await readTasks(), "to_do"), ["Письмо 4", "Скрыто"]);
});

test("the keyboard takes a task through its whole life, and goes on where it was", async (context) => {
  const { page, readTasks } = await openBoard(context, { tasks: inStatus("backlog", "А", "Б") });
  const choices = page.locator(".dialog-layer:not(.is-hidden) .tasks-dialog-choice");
  const openMenu = async (key: string) => {
    await page.locator(`[aria-label="Действия ${key}"]`).focus();
    await page.keyboard.press("Enter");
  };
  const choose = async (label: string) => {
    await choices.filter({ hasText: label }).focus();
    await page.keyboard.press("Enter");
  };

  await openMenu("TASK-1");
  await choose("Переместить в…");
  await choose("To do");
  await page.getByText("TASK-1 перемещён в «To do».").waitFor();
  assert.equal(await focused(page), "Действия TASK-1");

  await openMenu("TASK-1");
  await choose("Завершить");
  await page.getByText("TASK-1 завершён.").waitFor();
  await openMenu("TASK-1");
  await choices.first().waitFor();
  assert.deepEqual(await choices.locator(".tasks-dialog-choice-label").allTextContents(), ["Вернуть в работу…"]);
  await choose("Вернуть в работу…");
  await choose("Backlog");
  await page.getByText("TASK-1 перемещён в «Backlog».").waitFor();

  await openMenu("TASK-1");
  await choose("В корзину");
  await choose("В корзину");
  await page.getByText("TASK-1 перемещён в Trash.").waitFor();
  assert.equal(await focused(page), "Действия TASK-2", "the card that stood beside it");

  await page.getByText("Trash · 1").click();
  await page.getByText("Вернётся в «Backlog»").waitFor();
  await openMenu("TASK-1");
  await choose("Восстановить");
  await page.getByText("Корзина пуста").waitFor();
  await page.click("[data-tasks-board-action=show-board]");
  assert.deepEqual(await titlesIn(column(page, "backlog")), ["Б", "А"]);

  await openMenu("TASK-1");
  await choose("В корзину");
  await choose("В корзину");
  await page.getByText("Trash · 1").click();
  await openMenu("TASK-1");
  await choices.filter({ hasText: "Удалить навсегда" }).focus();
  await page.keyboard.down("Enter");
  for (let held = 0; held < 5; held += 1) await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  assert.equal((await readTasks()).tasks.length, 2, "a held key answers no question");
  await choose("Удалить навсегда");
  await page.getByText("TASK-1 удалён навсегда.").waitFor();
  assert.equal((await readTasks()).tasks.length, 1);
});

test("the board is searched, filtered and sorted without losing what is typed or where one is", async (context) => {
  const tasks = [
    { title: "Счёт", priority: "critical", dates: { dueDate: "2020-01-01" } },
    { title: "Отчёт" },
    { title: "Учёт", priority: "low" },
  ];
  const { page, changeElsewhere } = await openBoard(context, { tasks });
  const search = page.locator("[data-tasks-query-search]");
  await search.focus();
  await page.keyboard.type("чёт");
  await changeElsewhere("POST", "", { title: "Новый отчёт" });
  await page.evaluate(() => TamselTasks.store.load({ force: true }).then(() => {}));
  assert.equal(await search.inputValue(), "чёт");
  await page.getByText("4 из 4 · ручной порядок").waitFor();
  await search.press("Home");
  await page.keyboard.type("т");
  await page.getByText("2 из 4").waitFor();
  assert.deepEqual(await page.evaluate(() => (document.activeElement as HTMLInputElement).selectionStart), 1);

  await page.getByText("Сбросить").click();
  assert.equal(await search.inputValue(), "");
  await page.click("[data-tasks-query-quick=overdue]");
  await page.getByText("1 из 4").waitFor();
  await page.getByText("Фильтры · 1").click();
  await page.getByRole("checkbox", { name: "Просрочено" }).uncheck();
  await page.getByLabel("Low").check();
  await page.getByLabel("Critical").check();
  await page.getByText("Фильтры · 2").waitFor();
  assert.equal(await page.locator("[data-tasks-query-quick=critical]").getAttribute("aria-pressed"), "true");
  assert.deepEqual(await titlesIn(column(page, "backlog")), ["Счёт", "Учёт"]);
  assert.ok(await page.getByLabel("Critical").evaluate((box) => box === document.activeElement));

  await page.keyboard.press("Escape");
  assert.equal(await page.locator("[data-tasks-filter-panel]").isVisible(), false);
  await page.getByText("Сбросить").click();
  await page.locator("[data-tasks-query-sort]").first().focus();
  for (const key of ["Enter", "ArrowDown", "Enter"]) await page.keyboard.press(key);
  await page.getByText("4 задачи · временная сортировка").waitFor();
  assert.deepEqual(await titlesIn(column(page, "backlog")), ["Счёт", "Отчёт", "Новый отчёт", "Учёт"]);
  await page.getByText("Новый отчёт").click();
  await page.waitForSelector(".tasks-details-panel");
  await page.keyboard.press("Escape");
  await page.waitForSelector(".tasks-details-panel", { state: "detached" });
  assert.ok(await page.locator("#tasksScreen").isVisible(), "one Escape closes one thing");
  await page.keyboard.press("Escape");
  assert.ok(await page.locator("#dashboardScreen").isVisible());
});

test("a change that another tab has overtaken shows what is true now", async (context) => {
  const { page, errors, readTasks, changeElsewhere } = await openBoard(context, {
    tasks: inStatus("backlog", "А", "Б"),
  });
  const [first] = (await readTasks()).tasks;
  await changeElsewhere("PATCH", `/${first?.id}`, { title: "Из другой вкладки" });
  await drag(page, "А", column(page, "to_do"));
  await page.mouse.up();
  await page.getByText("Доска изменилась в другом действии. Загружена свежая версия, повторите команду.").waitFor();
  assert.deepEqual(await titlesIn(column(page, "backlog")), ["Из другой вкладки", "Б"]);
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
  await drag(page, "А", column(page, "to_do"));
  await page.mouse.up();
  assert.deepEqual(await titlesIn(column(page, "to_do")), ["А"], "at once");
  await page.getByText("Сохраняем…").waitFor();
  assert.equal(await page.locator(".tasks-state-badge").textContent(), "Сохранение");
  for (const button of await page.locator(".tasks-kanban-scroll button:visible").all())
    assert.ok(await button.isDisabled());
  await page.locator("[aria-label='Действия TASK-2']").click({ force: true });
  assert.equal(await page.locator(".dialog, .tasks-details-panel").count(), 0);
  answer();
  await page.getByText("Версия 4").waitFor();
  assert.equal(
    await page.locator(".tasks-kanban-card[data-pending=true], .tasks-kanban-scroll button:disabled").count(),
    0,
  );
});

test("tasks turn from today to overdue at midnight, wherever the user lives", async (context) => {
  // 23:59 in Vladivostok, while the day has barely begun in Greenwich.
  const evening = new Date("2026-03-10T13:59:00Z");
  const tasks = ["2026-03-10", "2026-03-11"].map((dueDate) => ({ title: dueDate, dates: { dueDate } }));
  const { page } = await openBoard(context, { tasks }, { timezoneId: "Asia/Vladivostok" });
  await page.clock.install({ time: evening });
  await page.evaluate(() => window.dispatchEvent(new Event("focus")));
  const badges = () => page.locator(".tasks-attention-badge").allTextContents();
  assert.deepEqual(await badges(), ["●Срок сегодня"]);
  await page.clock.runFor(61_000);
  assert.deepEqual(await badges(), ["!Срок просрочен", "●Срок сегодня"]);
});

test("a board that can't be loaded says why, and comes back as it was left", async (context) => {
  const { page, errors } = await openBoard(context, { tasks: inStatus("backlog", "А", "Б") });
  await page.evaluate(() => TamselTasks.store.setQueryState({ search: "б" }));
  await page.route("**/api/tasks/state", (route) => route.abort());
  await page.getByRole("button", { name: "Обновить" }).click();
  await page.getByText("Не удалось подключиться к локальному Task API.").waitFor();
  assert.equal(await page.locator(".tasks-state-badge").textContent(), "Ошибка подключения");
  await page.unroute("**/api/tasks/state");
  await page.getByText("Повторить загрузку").click();
  await card(page, "Б").waitFor();
  assert.deepEqual(await titlesIn(column(page, "backlog")), ["Б"]);
  errors.length = 0;
});
