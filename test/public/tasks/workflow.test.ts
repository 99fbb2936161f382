import assert from "node:assert/strict";
import test, { type TestContext } from "node:test";
import type { Page } from "playwright-core";
import type { StatusRecord } from "../../../model/tasks/state.ts";
import { openBoard, whenSaved } from "./board.ts";

const row = (page: Page, label: string) => page.locator(`.status-row:has(h4[title="${label}"])`);
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const labels = (page: Page) => page.locator(".status-row .row-title").allTextContents();
const focused = (page: Page) =>
  page.evaluate(() => {
    const { textContent, dataset } = document.activeElement as HTMLElement;
    return [textContent, dataset.statusId];
  });

async function choose(page: Page, name: string, option: string): Promise<void> {
  await page.getByRole("combobox", { name }).click();
  await page.getByRole("option", { name: option, exact: true }).click();
}

async function openWorkflow(context: TestContext, stored: Parameters<typeof openBoard>[1] = {}) {
  const board = await openBoard(context, stored);
  const createStatus = async (label: string, color = "pink", position?: number) =>
    (await board.changeElsewhere<{ status: StatusRecord }>("POST", "/statuses", { label, color, position })).status.id;
  const open = async () => {
    await board.page.evaluate(() => TamselTasks.store.load({ force: true }).then(() => {}));
    await board.page.click("[data-tasks-board-action=show-workflow]");
  };
  return { ...board, createStatus, open };
}

test("statuses are made, renamed, recoloured and put in order", async (context) => {
  const { page, errors, readTasks, createStatus, changeElsewhere, open } = await openWorkflow(context);
  const ownId = await createStatus("Своё", "#123456");
  await open();
  await page.getByPlaceholder("Новый пользовательский статус").fill("  Ждём ответа ");
  await page.keyboard.press("Enter");
  await page.getByText("Статус «Ждём ответа» создан.").waitFor();
  assert.equal(await page.getByPlaceholder("Новый пользовательский статус").inputValue(), "");

  // What is typed stays while another tab changes the workflow, and only that.
  const name = page.getByRole("textbox", { name: "Название статуса Своё" });
  await name.fill("Моё");
  await changeElsewhere("PATCH", `/statuses/${ownId}`, { label: "Чужое" });
  await changeElsewhere("PATCH", "/settings", { defaultPriority: "high" });
  await row(page, "Своё").getByRole("button", { name: "Сохранить" }).click();
  await page.getByText("Доска изменилась в другом действии.").waitFor();
  await row(page, "Чужое").getByRole("button", { name: "Сохранить" }).click();
  await page.getByText("Статус «Чужое» сохранён.").waitFor();
  const saved = (await readTasks()).statuses.find(({ id }) => id === ownId);
  assert.deepEqual([saved?.label, saved?.color], ["Моё", "#123456"]);
  assert.equal(await page.getByRole("combobox", { name: "Приоритет по умолчанию" }).innerText(), "High\n⌄");

  const up = row(page, "Ждём ответа").getByRole("button", { name: "Переместить статус выше" });
  await up.dblclick();
  await whenSaved(page);
  const order = ["Ready to release", "Ждём ответа", "Release", "Моё", "Done", "Trash"];
  assert.deepEqual((await labels(page)).slice(4), order);
  await row(page, "Specification").getByRole("button", { name: "Переместить статус выше" }).press("Enter");
  await page.waitForFunction(() => document.activeElement?.ariaLabel === "Переместить статус ниже");
  assert.equal((await readTasks()).statuses[0]?.label, "Specification");
  errors.length = 0; // the refused change
});

test("what is typed and chosen waits while the board is looked at, unless it is gone", async (context) => {
  const { page, createStatus, changeElsewhere, open } = await openWorkflow(context);
  const goneId = await createStatus("Уйдёт");
  await open();
  const newName = page.getByPlaceholder("Новый пользовательский статус");
  const long = "Ждём ответа ".repeat(8);
  await newName.fill(long);
  await page.keyboard.press("Enter");
  await page.getByText("Название статуса не должно быть длиннее 80 символов.").waitFor();
  await choose(page, "Приоритет по умолчанию", "High");
  await choose(page, "Статус по умолчанию", "Уйдёт");
  await page.click("[data-workflow-action=back-to-board]");
  await changeElsewhere("DELETE", `/statuses/${goneId}`);
  await open();
  const shown = ["Статус по умолчанию", "Приоритет по умолчанию"].map((name) => page.getByRole("combobox", { name }));
  assert.deepEqual(await Promise.all(shown.map((choice) => choice.innerText())), ["Backlog\n⌄", "High\n⌄"]);
  assert.equal(await newName.inputValue(), long);
});

test("a status gives its tasks and roles away before it goes", async (context) => {
  const { page, readTasks, createStatus, changeElsewhere, open } = await openWorkflow(context);
  const waitingId = await createStatus("Ждём", "pink", 450);
  await changeElsewhere("PATCH", "/settings", {
    defaultStatusId: waitingId,
    dateFields: { dueDate: { milestoneStatusId: waitingId } },
  });
  await changeElsewhere("POST", "", { title: "Письмо" });
  await open();
  await row(page, "Ждём").getByRole("button", { name: "Удалить" }).press("Enter");
  assert.deepEqual(await focused(page), ["Backlog⌄", undefined]);
  await button(page, "Отмена").press("Enter");
  await page.waitForFunction(() => document.activeElement?.textContent === "Отключить");

  await row(page, "Ждём").getByRole("button", { name: "Удалить" }).press("Enter");
  await choose(page, "Куда перенести 1 задачу", "To do");
  await button(page, "Удалить статус").press("Enter");
  await page.getByText("Будет перенесено задач: 1").waitFor();
  await page.locator(".dialog").getByRole("button", { name: "Удалить" }).click();
  await page.getByText("Custom status удалён.").waitFor();
  await page.waitForFunction(() => document.activeElement?.textContent === "Отключить");
  const { tasks, settings, statuses } = await readTasks();
  assert.equal(statuses.length, 8);
  assert.equal(tasks[0]?.statusId, "status_to_do");
  assert.equal(settings.defaultStatusId, "status_backlog");
  assert.equal(settings.dateFields.dueDate.milestoneStatusId, "status_ready_to_release");

  await row(page, "Specification").getByRole("button", { name: "Отключить" }).click();
  await button(page, "Отключить статус").click();
  await page.getByText("Задач для миграции нет").waitFor();
  await page.locator(".dialog").getByRole("button", { name: "Отключить" }).click();
  await page.getByText("Статус отключён.").waitFor();
  await row(page, "Specification").getByRole("button", { name: "Включить" }).click();
  await page.getByText("Статус включён.").waitFor();
});

test("defaults and dates are set, and the standard workflow comes back", async (context) => {
  const { page, errors, readTasks, createStatus, open } = await openWorkflow(context);
  const ownId = await createStatus("Своё");
  await open();
  await choose(page, "Статус по умолчанию", "Своё");
  await button(page, "Сохранить статус по умолчанию").click();
  await page.getByText("Статус по умолчанию сохранён.").waitFor();
  await page.getByRole("checkbox", { name: "Выпуск: дата" }).uncheck();
  await choose(page, "Начало: контрольный статус", "Своё");
  await button(page, "Сохранить настройки планирования").click();
  await page.getByText("Milestone workflow должен идти Start → Due → Release.").waitFor();
  assert.equal(await page.getByRole("combobox", { name: "Начало: контрольный статус" }).innerText(), "Своё\n⌄");
  await choose(page, "Начало: контрольный статус", "To do");
  await button(page, "Сохранить настройки планирования").click();
  await page.getByText("Настройки планирования сохранены.").waitFor();
  const { settings } = await readTasks();
  assert.equal(settings.defaultStatusId, ownId);
  assert.deepEqual(settings.dateFields.startDate, { enabled: true, milestoneStatusId: "status_to_do" });
  assert.equal(settings.dateFields.releaseDate.enabled, false);

  await button(page, "Восстановить стандартный workflow").click();
  await page.locator(".dialog").getByRole("button", { name: "Восстановить workflow" }).click();
  await page.getByText("Стандартный workflow восстановлен.").waitFor();
  assert.equal((await readTasks()).settings.defaultStatusId, "status_backlog");
  await page.keyboard.press("Escape");
  await page.waitForFunction(() => document.activeElement?.matches("[data-tasks-board-action=show-workflow]"));
  errors.length = 0; // the refused order
});
