import assert from "node:assert/strict";
import test from "node:test";
import type { Page } from "playwright-core";
import type { Tours } from "../../../public/onboarding/tours.ts";
import { startProgram } from "../../src/program.ts";
import { openDashboard } from "../dashboard/dashboard.ts";
import { openBoard } from "../tasks/board.ts";

declare const TamselOnboarding: Tours;

/** Somebody who has seen no tour yet. */
const NEW_USER = { storageState: undefined };

const step = (page: Page, title: string) => page.locator(".onboarding-card").getByRole("heading", { name: title });
const readFocus = (page: Page) =>
  page.evaluate(() => document.activeElement?.id || document.activeElement?.textContent);

/** Gives a tour that is due the time to start. */
async function expectNoTour(page: Page): Promise<void> {
  for (let frame = 0; frame < 5; frame += 1) await page.evaluate(() => new Promise(requestAnimationFrame));
  assert.equal(await page.locator(".onboarding-layer").count(), 0);
}

/** Goes through a tour by keyboard, and gives its titles. */
async function walk(page: Page): Promise<string[]> {
  const titles: string[] = [];
  const title = page.locator(".onboarding-title");
  while ((await title.count()) > 0) {
    titles.push(await title.innerText());
    await page.locator(".onboarding-button-primary:focus").press("Enter");
  }
  return titles;
}

test("a new user is shown the dashboard once, also when the program starts on another port", async (context) => {
  const { page } = await openDashboard(context, {}, NEW_USER);
  await step(page, "Рабочий экран").waitFor();
  // Nothing under the tour can be used meanwhile.
  await page.locator(".onboarding-button-primary:focus").waitFor();
  await page.keyboard.press("Tab");
  await page.keyboard.press("Tab");
  assert.equal(await readFocus(page), "Далее", "Tab goes round in the card, past the disabled button");
  const titles = await walk(page);
  assert.deepEqual([titles.length, titles.at(-1)], [8, "Подсказки экрана"]);

  const other = await startProgram();
  context.after(other.stop);
  await page.goto(other.url);
  await page.waitForSelector("#grid .card");
  await expectNoTour(page);
  await page.click("#onboardingReplayButton");
  await step(page, "Рабочий экран").waitFor();
  await page.keyboard.press("Escape");
  await expectNoTour(page);
  assert.equal(await readFocus(page), "onboardingReplayButton");
});

test("Escape asks before it skips a tour; the AI bridge it closes, and its tour is still due", async (context) => {
  const { page } = await openDashboard(context, {}, NEW_USER);
  await step(page, "Рабочий экран").waitFor();
  const question = page.getByRole("alertdialog", { name: "Пропустить обучение для этого экрана?" });
  await page.keyboard.press("Escape");
  await question.getByRole("button", { name: "Продолжить" }).click();
  await question.waitFor({ state: "detached" });
  await step(page, "Рабочий экран").waitFor();
  await page.keyboard.press("Escape");
  await question.getByRole("button", { name: "Пропустить" }).click();
  await page.locator(".onboarding-layer").waitFor({ state: "detached" });

  await page.click("#aiBridgeLauncher");
  await step(page, "Запрос и импорт в одном месте").waitFor();
  await page.keyboard.press("Escape");
  await page.locator("#dashboardScreen").waitFor();
  await page.waitForFunction(() => document.activeElement?.id === "aiBridgeLauncher");
  assert.equal(await question.count(), 0);
  await page.click("#aiBridgeLauncher");
  await step(page, "Запрос и импорт в одном месте").waitFor();
});

test("a tour that is due leaves whoever writes in peace, and comes when the screen is announced again", async (context) => {
  const { page } = await openDashboard(context);
  const announce = () => page.evaluate(() => TamselOnboarding.notifyScreenReady("dashboard"));
  await page.evaluate(() => TamselOnboarding.reset("dashboard"));
  await page.click("#editModeToggle");
  await page.click("#appTitleEditButton");
  await announce();
  await expectNoTour(page);
  await page.keyboard.press("Escape");
  await announce();
  await step(page, "Рабочий экран").waitFor();
});

test("a step follows its element through a redraw, and the tour goes on when it is gone", async (context) => {
  const tasks = [{ title: "Первая" }, { title: "Вторая" }];
  const { page } = await openBoard(context, { tasks });
  await page.getByRole("button", { name: "Запустить подсказки Kanban" }).click();
  while ((await step(page, "Карточка Task").count()) === 0) {
    await page.locator(".onboarding-button-primary:focus").press("Enter");
  }
  const moveToTrash = (title: string) =>
    page.evaluate(async (title) => {
      const task = TamselTasks.store.getState().snapshot.tasks.find((known) => known.title === title);
      await TamselTasks.actions.trashTask(task?.id ?? "");
    }, title);
  await moveToTrash("Первая");
  // The frame now stands around the other card.
  await page.waitForFunction(() => {
    const [card, frame] = [".tasks-kanban-card", ".onboarding-spotlight"].map((selector) =>
      document.querySelector(selector)?.getBoundingClientRect(),
    );
    return card && frame && Math.abs(card.top - frame.top - 8) < 1 && Math.abs(card.height + 16 - frame.height) < 1;
  });
  await moveToTrash("Вторая");
  await step(page, "Настройки Workflow").waitFor();
});

test("each view on the way to a request has its own steps", async (context) => {
  const { page } = await openDashboard(context);
  await page.click("#aiBridgeLauncher");
  await page.getByRole("button", { name: "Начать с карточек и ссылок" }).click();
  const help = page.getByRole("button", { name: "Повторно запустить подсказки текущего экрана AI Bridge" });
  await help.click();
  const choice = await walk(page);
  await page.getByRole("button", { name: "Продолжить к настройкам" }).click();
  await page.getByLabel("Что нужно подготовить?").waitFor();
  await help.click();
  const settings = await walk(page);
  assert.deepEqual(choice.slice(2), [
    "Выберите полезные данные",
    "Дополнительные сведения необязательны",
    "Перейдите к настройкам запроса",
  ]);
  assert.deepEqual(settings.slice(2), ["Опишите желаемый результат", "Подготовьте готовый запрос"]);
});
