import assert from "node:assert/strict";
import test from "node:test";
import type { Page, Route } from "playwright-core";
import { findCard, findColumn, inStatus, openBoard, scrollDown, titlesIn, whenSaved } from "./board.ts";

const focused = (page: Page) => page.evaluate(() => document.activeElement?.getAttribute("aria-label"));

test("the keyboard takes a task through its whole life, and goes on where it was", async (context) => {
  const { page, readTasks } = await openBoard(context, { tasks: inStatus("backlog", "А", "Б") });
  const choices = page.locator(".dialog-layer:not(.is-hidden) .tasks-dialog-choice");
  const openMenu = async (key: string) => {
    await whenSaved(page);
    await page.locator(`[aria-label="Действия ${key}"]`).focus();
    await page.keyboard.press("Enter");
  };
  const choose = async (label: string) => {
    await choices.filter({ hasText: label }).focus();
    await page.keyboard.press("Enter");
  };
  /** Where something can be lost, the first keys don't count. */
  const agree = (question: string) =>
    page.locator(".dialog-layer:not(.is-hidden)", { hasText: question }).locator(".tasks-dialog-choice").click();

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
  await agree("в Trash?");
  await page.getByText("TASK-1 перемещён в Trash.").waitFor();
  assert.ok(await findColumn(page, "backlog").evaluate((column) => column === document.activeElement));

  await page.getByText("Trash · 1").dblclick(); // the way back comes into its place
  await page.getByText("Вернётся в «Backlog»").waitFor();
  await openMenu("TASK-1");
  await choose("Восстановить");
  await page.getByText("Корзина пуста").waitFor();
  await page.click("[data-tasks-board-action=show-board]");
  assert.deepEqual(await titlesIn(findColumn(page, "backlog")), ["Б", "А"]);

  await openMenu("TASK-1");
  await choose("В корзину");
  await agree("в Trash?");
  await page.getByText("Trash · 1").click();
  await openMenu("TASK-1");
  await choices.filter({ hasText: "Удалить навсегда" }).focus();
  await page.keyboard.down("Enter");
  for (let held = 0; held < 5; held += 1) await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  await page.getByText("Удалить задачу навсегда?").waitFor();
  assert.equal((await readTasks()).tasks.length, 2, "a held key answers no question");
  await agree("Удалить задачу навсегда?");
  await page.getByText("TASK-1 удалён навсегда.").waitFor();
  assert.equal((await readTasks()).tasks.length, 1);
});

test("whoever gets to the end of a long column finds its cards, by whatever way", async (context) => {
  const titles = Array.from({ length: 30 }, (_, index) => `Задача ${index + 1}`);
  const { page, readTasks } = await openBoard(context, {
    tasks: [...inStatus("to_do", ...titles), ...inStatus("backlog", "Письмо")],
  });
  const last = findCard(page, "Задача 30");
  const reload = async () => {
    await page.reload();
    await page.waitForFunction(() => TamselTasks.store.getState().phase === "ready");
    await page.evaluate(() => void TamselTasks.openBoard());
    await findCard(page, "Задача 1").first().waitFor();
    assert.equal(await last.count(), 0, "nobody sees it yet");
  };

  await findColumn(page, "to_do").hover();
  await scrollDown(page, findColumn(page, "to_do"));
  await last.hover();
  await page.keyboard.press("Escape");
  await page.evaluate(() => void TamselTasks.openBoard());
  await last.hover();

  await reload();
  const { tasks } = await readTasks();
  const taskId = tasks.find(({ title }) => title === "Задача 30")?.id ?? "";
  await page.evaluate((id) => void TamselTasks.openTaskFromDashboard(id), taskId);
  await page.waitForSelector(".tasks-details-panel");
  await page.keyboard.press("Escape");
  await page.waitForFunction(() => document.activeElement?.matches(".tasks-kanban-card"));
  assert.match((await focused(page)) ?? "", /Задача 30/);

  await reload();
  await page.locator("[aria-label='Действия TASK-31']").focus();
  await page.keyboard.press("Enter");
  for (const label of ["Переместить в…", "To do"]) {
    await page.locator(".dialog-layer:not(.is-hidden) .tasks-dialog-choice", { hasText: label }).focus();
    await page.keyboard.press("Enter");
  }
  await page.getByText("TASK-31 перемещён в «To do».").waitFor();
  assert.equal(await focused(page), "Действия TASK-31");
});

test("a column that the keyboard goes back to is shown whole", async (context) => {
  const tasks = [...inStatus("backlog", "Письмо"), ...inStatus("release", "Выпуск")];
  const { page } = await openBoard(context, { tasks }, { viewport: { width: 1024, height: 700 } });
  await findCard(page, "Выпуск").focus();
  for (const name of ["release", "ready_to_release", "in_progress", "to_do", "specification", "backlog"]) {
    const column = findColumn(page, name);
    while ((await column.locator(":focus").count()) === 0) await page.keyboard.press("Shift+Tab");
    const { x = -1 } = (await column.boundingBox()) ?? {};
    assert.ok(x >= 0, name);
  }
});

test("with forced colours the focused card stands out", async (context) => {
  const { page } = await openBoard(
    context,
    { tasks: inStatus("backlog", "Письмо", "Счёт") },
    { forcedColors: "active" },
  );
  await findCard(page, "Счёт").focus();
  const lines = page
    .locator(".tasks-kanban-card")
    .evaluateAll((cards) => cards.map((card) => getComputedStyle(card).outlineWidth));
  assert.deepEqual(await lines, ["1px", "2px"]);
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
  assert.deepEqual(await titlesIn(findColumn(page, "backlog")), ["Счёт", "Учёт"]);
  assert.ok(await page.getByLabel("Critical").evaluate((box) => box === document.activeElement));

  await page.keyboard.press("Escape");
  assert.equal(await page.locator("[data-tasks-filter-panel]").isVisible(), false);
  assert.equal(await page.evaluate(() => document.activeElement?.textContent), "Фильтры · 2");
  await page.getByText("Сбросить").click();
  await page.locator("[data-tasks-query-sort]").first().focus();
  for (const key of ["Enter", "ArrowDown", "Enter"]) await page.keyboard.press(key);
  await page.getByText("4 задачи · временная сортировка").waitFor();
  assert.deepEqual(await titlesIn(findColumn(page, "backlog")), ["Счёт", "Отчёт", "Новый отчёт", "Учёт"]);
  await page.getByText("Новый отчёт").click();
  await page.waitForSelector(".tasks-details-panel");
  await page.keyboard.press("Escape");
  await page.waitForSelector(".tasks-details-panel", { state: "detached" });
  assert.ok(await page.locator("#tasksScreen").isVisible(), "one Escape closes one thing");
  await page.keyboard.press("Escape");
  assert.ok(await page.locator("#dashboardScreen").isVisible());
});

test("tasks turn from today to overdue at midnight, wherever the user lives", async (context) => {
  // 23:50 in Vladivostok, while the day has barely begun in Greenwich.
  const evening = new Date("2026-03-10T13:50:00Z");
  const tasks = ["2026-03-10", "2026-03-11"].map((dueDate) => ({ title: dueDate, dates: { dueDate } }));
  const { page } = await openBoard(context, { tasks }, { timezoneId: "Asia/Vladivostok" });
  await page.clock.install({ time: evening });
  await page.evaluate(() => window.dispatchEvent(new Event("focus")));
  const badges = () => page.locator(".tasks-attention-badge").allTextContents();
  assert.deepEqual(await badges(), ["●Срок сегодня"]);
  await page.clock.fastForward("10:01");
  assert.deepEqual(await badges(), ["!Срок просрочен", "●Срок сегодня"]);
});

test("a board that can't be loaded says why, and comes back as it was left", async (context) => {
  const { page, errors } = await openBoard(context, { tasks: inStatus("backlog", "А", "Б") });
  await page.evaluate(() => TamselTasks.store.setQueryState({ search: "б" }));
  await page.route("**/api/tasks/state", (route) => route.abort());
  await page.getByRole("button", { name: "Обновить" }).click();
  await page.getByText("Quillet не отвечает.").waitFor();
  assert.equal(await page.locator(".tasks-state-badge").textContent(), "Ошибка подключения");
  await page.unroute("**/api/tasks/state");
  await page.getByText("Повторить загрузку").press("Enter");
  await findCard(page, "Б").waitFor();
  assert.deepEqual(await titlesIn(findColumn(page, "backlog")), ["Б"]);
  assert.equal(await page.evaluate(() => document.activeElement?.textContent), "Обновить", "the keyboard goes on");

  const error = { code: "TASKS_STORAGE_BLOCKED", message: "Закрыто" };
  await page.route("**/api/tasks/*/trash", (route) => route.fulfill({ status: 503, json: { ok: false, error } }));
  await page.evaluate(async () => {
    const [task] = TamselTasks.store.getState().snapshot.tasks;
    await TamselTasks.actions.trashTask(task?.id ?? "").catch(() => {});
  });
  assert.equal(await page.locator(".tasks-state-badge").textContent(), "Хранилище заблокировано");
  errors.length = 0;
});

test("when the server closes its gate for a moment, the board comes back with what was typed, without its questions", async (context) => {
  const { page, errors } = await openBoard(context, { tasks: inStatus("backlog", "А") });
  const closeGate = async () => {
    const error = { code: "RECOVERY_GATE_BLOCKED", message: "Закрыто", mode: "recovery" };
    const refuse = (route: Route) => route.fulfill({ status: 503, json: { ok: false, error } });
    await page.route("**/api/tasks/state", refuse, { times: 1 });
    await page.evaluate(() => TamselTasks.store.load({ force: true }).catch(() => {}));
    await page.waitForSelector("#tasksScreen:not([hidden])");
    await page.evaluate(() => TamselTasks.store.load({ force: true }).then(() => {}));
    errors.length = 0;
  };
  await page.click("[aria-label='Действия TASK-1']");
  await closeGate();
  assert.equal(await page.locator(".dialog-layer:not(.is-hidden)").count(), 0);

  await findCard(page, "А").click();
  await page.keyboard.press("End");
  await page.keyboard.type("бв");
  await closeGate();
  assert.equal(await page.locator("[data-task-details-field=title]").inputValue(), "Абв");
  await page.waitForFunction(() => document.activeElement?.closest(".tasks-details-panel"));
});
