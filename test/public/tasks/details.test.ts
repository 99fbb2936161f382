import assert from "node:assert/strict";
import test from "node:test";
import type { Page, Route } from "playwright-core";
import { openBoard } from "./board.ts";

const field = (page: Page, name: string) => page.locator(`[data-task-details-field=${name}]`).first();
const act = (page: Page, action: string) => page.click(`[data-task-details-action=${action}]`);
const openTask = (page: Page, title: string) => page.locator(".tasks-kanban-card", { hasText: title }).click();
const focused = (page: Page) =>
  page.evaluate(() => {
    const { taskDetailsField, taskId } = (document.activeElement as HTMLElement).dataset;
    return taskDetailsField ?? taskId;
  });
const reload = (page: Page) => page.evaluate(() => TamselTasks.store.load({ force: true }).then(() => {}));

test("a task is read, edited and saved by keyboard, and only what changed is sent", async (context) => {
  const { page, readTasks } = await openBoard(context, { tasks: [{ title: "Отчёт", description: "Черновик" }] });
  const sent: unknown[] = [];
  page.on("request", (request) => request.method() === "PATCH" && sent.push(request.postDataJSON()));
  const card = page.locator(".tasks-kanban-card");
  await card.focus();
  await page.keyboard.press("Enter");
  assert.equal(await focused(page), "title");
  assert.equal(await page.locator("[data-task-details-action=save]").isDisabled(), true);

  await page.keyboard.press("Tab");
  await page.keyboard.press("End");
  await page.keyboard.type(" готов");
  await field(page, "priority").focus();
  for (const key of ["Enter", "End", "Enter"]) await page.keyboard.press(key);
  await page.getByText("TASK-1: приоритет изменён на Critical.").waitFor();
  assert.equal(await focused(page), "priority", "the user goes on where they were");
  assert.equal(await field(page, "description").inputValue(), "Черновик готов");

  await page.locator("[data-task-details-action=save]").focus();
  await page.keyboard.press("Enter");
  await page.waitForSelector(".tasks-details-panel", { state: "detached" });
  await page.waitForFunction(() => document.activeElement?.matches(".tasks-kanban-card"));
  assert.deepEqual(sent, [
    { priority: "critical", expectedRevision: 2 },
    { description: "Черновик готов", expectedRevision: 3 },
  ]);
  const [task] = (await readTasks()).tasks;
  assert.deepEqual([task?.description, task?.priority], ["Черновик готов", "critical"]);

  await page.keyboard.press("Enter");
  await page.waitForSelector(".tasks-details-panel");
  await page.keyboard.press("Escape");
  await page.waitForSelector(".tasks-details-panel", { state: "detached" });
  assert.ok(await page.locator("#tasksScreen").isVisible(), "one Escape closes the panel alone");
});

test("a new task is written where it was begun, and goes on as a saved one", async (context) => {
  const { page, readTasks } = await openBoard(context);
  await page.click("[data-tasks-board-action=create-in-status][data-status-id=status_to_do]");
  await act(page, "create-open");
  await page.getByText("Введите название Task.").waitFor();
  await page.keyboard.type("Позвонить");
  await field(page, "startDate").fill("2026-12-12");
  await field(page, "releaseDate").fill("2026-12-10");
  await act(page, "create-open");
  await page.getByText("Дата начала не может быть позже даты выпуска.").waitFor();
  await field(page, "startDate").fill("2026-12-10");
  await act(page, "create-open");
  await page.getByText("Task Details").waitFor();
  const [task] = (await readTasks()).tasks;
  assert.deepEqual([task?.title, task?.statusId, task?.dates.startDate], ["Позвонить", "status_to_do", "2026-12-10"]);

  await page.getByRole("combobox", { name: "Статус" }).click();
  await page.getByRole("option", { name: "Done" }).click();
  await act(page, "move");
  await page.getByText("TASK-1 перемещён в «Done».").waitFor();
  assert.equal((await readTasks()).tasks[0]?.statusId, "status_done");

  await page.keyboard.press("Escape");
  await page.evaluate(() => TamselTasks.store.setQueryState({ search: "позвонить" }));
  await page.click("[data-tasks-board-action=create-task]");
  await page.keyboard.type("Написать");
  await act(page, "create");
  await page.getByText("На доске новый task скрывают поиск или фильтры.").waitFor();
});

test("a task can be edited while another is being saved: only sending waits", async (context) => {
  const { page, readTasks } = await openBoard(context, { tasks: [{ title: "Первый" }, { title: "Второй" }] });
  let finish = () => {};
  await page.route("**/move", async (route) => {
    await new Promise<void>((resolve) => {
      finish = resolve;
    });
    await route.continue();
  });
  const sent = page.waitForRequest("**/move");
  await page.evaluate(() => {
    const { tasks } = TamselTasks.store.getState().snapshot;
    void TamselTasks.actions.executeMove(tasks[0]?.id ?? "", "status_done");
  });
  await sent;
  await page.locator(".tasks-kanban-card", { hasText: "Второй" }).focus();
  for (let held = 0; held < 3; held += 1) await page.keyboard.down("Space"); // the first opens, the others are its echo
  await page.keyboard.up("Space");
  await page.keyboard.type(" сразу");
  assert.equal(await field(page, "title").inputValue(), "Второй сразу");
  await act(page, "save");
  finish();
  await page.waitForSelector(".tasks-details-panel", { state: "detached" });
  const stored = (await readTasks()).tasks.map(({ title, statusId }) => [title, statusId]);
  assert.deepEqual(stored, [
    ["Первый", "status_done"],
    ["Второй сразу", "status_backlog"],
  ]);
});

test("a text that another window has saved is seen before it is replaced", async (context) => {
  const { page, readTasks, changeElsewhere, errors } = await openBoard(context, { tasks: [{ title: "Отчёт" }] });
  const id = (await readTasks()).tasks[0]?.id;
  await openTask(page, "Отчёт");
  await field(page, "description").fill("Моё");
  await changeElsewhere("PATCH", `/${id}`, { description: "Их", title: "Отчёт за май" });
  await reload(page);
  assert.equal(await field(page, "title").inputValue(), "Отчёт за май");
  await page.getByText("Описание: в другом окне сохранили «Их».").waitFor();
  await act(page, "save");
  await page.getByText("Ещё раз «Сохранить» заменит это.").waitFor();
  assert.equal((await readTasks()).tasks[0]?.description, "Их");

  // Where the refusal itself has shown it, the next save counts.
  await changeElsewhere("PATCH", `/${id}`, { description: "Снова их" });
  await act(page, "save");
  await page.getByText("в другом окне сохранили «Снова их».").waitFor();
  await act(page, "save");
  await page.waitForSelector(".tasks-details-panel", { state: "detached" });
  assert.deepEqual([(await readTasks()).tasks[0]?.description, errors.length], ["Моё", 1]);
  errors.length = 0; // the refused change
});

test("an attachment can be renamed after another window has changed its task", async (context) => {
  const attachments = [{ type: "url", title: "ТЗ", target: "https://example.com/" }];
  const { page, readTasks, changeElsewhere } = await openBoard(context, { tasks: [{ title: "Отчёт", attachments }] });
  await openTask(page, "Отчёт");
  await changeElsewhere("PATCH", `/${(await readTasks()).tasks[0]?.id}`, { priority: "high" });
  await reload(page);
  await field(page, "attachmentTitle").fill("Новое ТЗ");
  await act(page, "save");
  await page.waitForSelector(".tasks-details-panel", { state: "detached" });
  assert.equal((await readTasks()).tasks[0]?.attachments[0]?.title, "Новое ТЗ");
});

test("a status chosen beside other changes is saved with them", async (context) => {
  const { page, readTasks, changeElsewhere, errors } = await openBoard(context, { tasks: [{ title: "Отчёт" }] });
  const chooseStatus = async (name: string) => {
    await page.getByRole("combobox", { name: "Статус" }).click();
    await page.getByRole("option", { name }).click();
  };
  await openTask(page, "Отчёт");
  await chooseStatus("Specification");
  await changeElsewhere("PATCH", "/statuses/status_specification", { enabled: false });
  await reload(page);
  await page.getByText("Выбранный статус больше недоступен.").waitFor();
  await chooseStatus("Done");
  assert.equal(await page.locator("[data-task-details-action=save]").isDisabled(), true);
  await field(page, "title").fill("Отчёт готов");
  await page.route("**/move", (route) => route.abort(), { times: 1 });
  await act(page, "save");
  await page.getByText("Изменения сохранены, но в «Done» task не перемещён.").waitFor();
  await act(page, "move");
  await page.getByText("TASK-1 перемещён в «Done».").waitFor();
  assert.equal(await page.getByText("task не перемещён").count(), 0);
  const [task] = (await readTasks()).tasks;
  assert.deepEqual([task?.title, task?.statusId], ["Отчёт готов", "status_done"]);
  errors.length = 0; // the move that was cut off
});

test("what is typed survives other tabs, a failed load and the end of its task", async (context) => {
  const attachments = ["a", "b"].map((name) => ({ type: "url", title: name, target: `https://example.com/${name}` }));
  const board = await openBoard(context, { tasks: [{ title: "Отчёт", description: "Старое", attachments }] });
  const { page, readTasks, changeElsewhere, errors } = board;
  const [task] = (await readTasks()).tasks;
  await openTask(page, "Отчёт");
  await field(page, "title").fill("Мой отчёт");
  await page.getByRole("button", { name: "Удалить вложение 1" }).dblclick(); // which takes one away, not two
  const [first, second] = task?.attachments ?? [];
  const theirs = [first, second, { type: "url", target: "https://example.com/c" }];
  const entries = theirs.map((entry) => ({ ...entry, createdAt: undefined }));
  await changeElsewhere("PATCH", `/${task?.id}`, { description: "Новое", attachments: entries });

  await act(page, "save");
  await page.getByText("Доска изменилась в другом действии.").waitFor();
  assert.deepEqual(
    [await field(page, "title").inputValue(), await field(page, "description").inputValue()],
    ["Мой отчёт", "Новое"],
  );
  await act(page, "save");
  await page.waitForSelector(".tasks-details-panel", { state: "detached" });
  const [merged] = (await readTasks()).tasks;
  assert.deepEqual(
    [merged?.title, merged?.description, merged?.attachments.map(({ target }) => target.at(-1))],
    ["Мой отчёт", "Новое", ["b", "c"]],
  );

  await openTask(page, "Мой отчёт");
  await field(page, "description").fill("Ещё не сохранено");
  await page.route("**/api/tasks/state", (route) => route.abort());
  await reload(page).catch(() => {});
  await page.getByText("Задачи сейчас не загружены.").waitFor();
  await page.unroute("**/api/tasks/state");
  await act(page, "save");
  await page.waitForSelector(".tasks-details-panel", { state: "detached" });
  assert.equal((await readTasks()).tasks[0]?.description, "Ещё не сохранено");

  // A save whose answer is lost, and the tasks with it, has arrived all the same.
  await openTask(page, "Мой отчёт");
  await field(page, "description").fill("Сохранено");
  const loseAnswer = async (route: Route) => {
    await route.fetch();
    await route.abort();
  };
  await page.route(`**/${task?.id}`, loseAnswer, { times: 1 });
  await page.route("**/api/tasks/state", (route) => route.abort(), { times: 1 });
  await act(page, "save");
  await page.getByText("Quillet не отвечает.").waitFor();
  await act(page, "save");
  await page.waitForSelector(".tasks-details-panel", { state: "detached" });

  await openTask(page, "Мой отчёт");
  await field(page, "title").fill("Жаль потерять");
  await changeElsewhere("POST", `/${task?.id}/trash`);
  await changeElsewhere("DELETE", `/${task?.id}`);
  await reload(page);
  await page.getByText("Task больше не существует. Введённое осталось здесь").waitFor();
  await act(page, "create");
  await page.getByText("Task создан.").waitFor();
  assert.deepEqual(
    (await readTasks()).tasks.map(({ title, description }) => [title, description]),
    [["Жаль потерять", "Сохранено"]],
  );
  errors.length = 0; // the refused changes and the load that never arrived
});

test("nothing is given up or refused unseen", async (context) => {
  const dates = { startDate: "2026-03-01", releaseDate: "2026-03-05" };
  const { page, readTasks, changeElsewhere, errors } = await openBoard(context, {
    tasks: [{ title: "Выпуск", statusId: "status_done", dates }],
    settings: { dateFields: { releaseDate: { enabled: false } } },
  });
  await openTask(page, "Выпуск");
  await changeElsewhere("PATCH", "/settings", { board: { showDoneColumn: false } });
  await reload(page);
  assert.equal(
    await page.locator(".tasks-details-panel .tasks-dropdown-value").first().innerText(),
    "Done",
    "its column is hidden",
  );

  assert.equal(await field(page, "releaseDate").count(), 0);
  await field(page, "startDate").fill("2026-03-08");
  await act(page, "save");
  await field(page, "releaseDate").fill("2026-03-09"); // a switched-off date that is in the way can be mended

  await field(page, "dueDate").focus();
  await page.keyboard.type("0308");
  await act(page, "save");
  const problem = page.getByText("Due Date: Такой даты нет, или она неполная.");
  const words = await problem.evaluateHandle(({ firstChild }) => firstChild);
  await page.keyboard.press("ArrowLeft");
  assert.ok(await words.evaluate((text) => text?.isConnected), "no key has it read out anew");
  await field(page, "dueDate").fill("");

  const pasted = "Отчёт ".repeat(40);
  await field(page, "title").fill("");
  await page.keyboard.insertText(pasted);
  await act(page, "save");
  await page.getByText("Название Task не должно быть длиннее 200 символов.").waitFor();
  assert.equal(await field(page, "title").inputValue(), pasted);
  assert.equal(await field(page, "title").evaluate(({ scrollLeft }) => scrollLeft), 0, "it can be read from its start");
  await field(page, "title").fill("Выпуск");

  const path = "C:\\Отчёты\\ТЗ.docx";
  await page.route("**/api/dialog/select", (route) => route.fulfill({ json: { status: "ok", path } }));
  await act(page, "attachment-add-file");
  await act(page, "save");
  await page.getByText("Вложение «ТЗ.docx»: Указанный файл не найден.").waitFor();
  assert.equal(await focused(page), "attachmentTarget");
  await act(page, "attachment-remove");

  const long = "Ы".repeat(60_000);
  await field(page, "description").fill(long);
  await act(page, "save");
  await page.getByText("Текст слишком длинный").waitFor();
  assert.equal((await field(page, "description").inputValue()).length, long.length);

  await field(page, "description").focus();
  await page.keyboard.press("Escape");
  await page.getByText("Закрыть без сохранения?").waitFor();
  await page.keyboard.press("Escape");
  await page.waitForSelector(".dialog", { state: "detached" });
  assert.equal(await focused(page), "description");
  await field(page, "description").fill("Коротко");
  await act(page, "save");
  await page.waitForSelector(".tasks-details-panel", { state: "detached" });
  assert.deepEqual((await readTasks()).tasks[0]?.dates, {
    startDate: "2026-03-08",
    dueDate: null,
    releaseDate: "2026-03-09",
  });
  errors.length = 0; // the refusal of the long text
});
