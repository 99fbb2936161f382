import assert from "node:assert/strict";
import test from "node:test";
import type { Page } from "playwright-core";
import { openBoard } from "./board.ts";

const row = (page: Page, title: string) => page.locator(".tasks-widget-task-row", { hasText: title });
const titles = (page: Page) => page.locator(".tasks-widget-task-title").allTextContents();
const tab = (page: Page) => page.locator(".tasks-widget-tab.is-active").innerText();
const focused = (page: Page) =>
  page.evaluate(() => {
    const { ariaLabel, textContent } = document.activeElement as HTMLElement;
    return ariaLabel ?? textContent;
  });
const overdue = (title: string, priority = "normal") => ({ title, priority, dates: { dueDate: "2020-01-01" } });

test("overdue tasks are finished and opened from the dashboard, by keyboard and pointer", async (context) => {
  const others = Array.from({ length: 9 }, (_, index) => overdue(`Остальное ${index}`, "low"));
  const tasks = [overdue("Отчёт", "critical"), overdue("Письмо", "high"), overdue("Смета"), ...others];
  const { page, readTasks, errors } = await openBoard(context, { tasks });
  await page.click("[data-tasks-board-action=back]");
  assert.equal(await tab(page), "Просрочено\n12");

  await row(page, "Отчёт").getByRole("button", { name: "Завершить TASK-1" }).press("Enter");
  await page.getByText("TASK-1 завершён.").waitFor();
  assert.equal(await focused(page), "Просрочено11");
  // Under the pointer stands another task by now.
  await row(page, "Письмо").getByRole("button", { name: "Завершить TASK-2" }).dblclick();
  await page.getByText("TASK-2 завершён.").waitFor();
  assert.equal((await titles(page))[0], "Смета");

  // The tasks may be loaded anew at any moment.
  await page.evaluate(() => {
    void TamselTasks.store.reloadAuthoritative();
    setTimeout(() => document.querySelector<HTMLElement>("[aria-label='Завершить TASK-4']")?.click());
  });
  await page.getByText("TASK-4 завершён.").waitFor();

  await page.route("**/move", async (route) => {
    await page.waitForSelector(".tasks-widget-task-row[aria-disabled=true]"); // nothing else can be begun for so long
    await route.abort();
  });
  await row(page, "Смета").getByRole("button", { name: "Завершить TASK-3" }).press("Enter");
  await page.getByText("Показано то, что сохранено").waitFor();
  assert.equal(await focused(page), "Завершить TASK-3");
  errors.length = 0; // the answer that never came

  const list = page.locator(".tasks-widget-task-list");
  await list.evaluate((element) => element.scrollTo(0, 200));
  await row(page, "Остальное 3").press("Enter");
  await page.waitForSelector(".tasks-details-panel");
  assert.equal(await page.locator("[data-task-details-field=title]").inputValue(), "Остальное 3");
  const { tasks: stored } = await readTasks();
  await page.evaluate((id) => TamselTasks.actions.trashTask(id).then(() => {}), stored[4]?.id ?? "");
  await page.keyboard.press("Escape");
  await page.keyboard.press("Escape");
  await page.waitForFunction(() => document.activeElement?.matches(".tasks-widget-task-row"));
  assert.equal(await focused(page), "Открыть TASK-7: Остальное 3");
  assert.equal(await list.evaluate((element) => element.scrollTop), 200);
  assert.equal((await titles(page)).length, 8, "what changed on the board");

  await page.locator(".tasks-widget-tab.is-active").press("ArrowRight");
  assert.equal(await focused(page), "Сегодня0");
  await page.getByText("На сегодня задач нет").waitFor();
  await page.keyboard.press("Home");
  assert.equal(await list.evaluate((element) => element.scrollTop), 200);

  const readAgain = await page.evaluate(async () => {
    const texts: (string | null)[] = [];
    const content = document.querySelector("[data-tasks-widget] [aria-live]") as Element;
    const observer = new MutationObserver((changes) => texts.push(...changes.map(({ target }) => target.textContent)));
    observer.observe(content, { childList: true, subtree: true });
    await TamselTasks.store.reloadAuthoritative();
    await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
    return texts;
  });
  assert.deepEqual(readAgain, [], "nothing has changed");

  await page.keyboard.press("End");
  for (const width of [1024, 768]) {
    await page.setViewportSize({ width, height: 700 });
    const overflow = await page.locator(".tasks-widget-view").evaluate((view) => view.scrollHeight - view.clientHeight);
    assert.equal(overflow, 0, `the text about a day without tasks stands above the footer: ${width}`);
  }
});

test("the day is that of the user's clock, and the next one comes by itself", async (context) => {
  const dates = { startDate: "2026-03-05", dueDate: "2026-03-06" };
  const { page } = await openBoard(context, { tasks: [{ title: "Сдать", dates }] }, { timezoneId: "Pacific/Auckland" });
  await page.clock.install({ time: new Date("2026-03-05T23:50:00+13:00") });
  await page.reload();
  const attention = page.locator(".tasks-widget-task-attention");
  await page.getByText("Сегодня: 1 · Дата: 05.03.2026").waitFor();
  assert.equal(await attention.textContent(), "●Начало сегодня05.03.2026");
  await page.clock.fastForward("10:01");
  await page.getByText("Сегодня: 1 · Дата: 06.03.2026").waitFor();
  assert.equal(await attention.textContent(), "●Срок сегодня06.03.2026");
  assert.equal(await tab(page), "Сегодня\n1", "what has become overdue doesn't switch the list");
  // Asleep: the clock goes on, but no timer does.
  await page.clock.setSystemTime(new Date("2026-03-07T08:00:00+13:00"));
  await page.clock.runFor(60_000);
  await page.getByText("Дата: 07.03.2026").waitFor();
});
