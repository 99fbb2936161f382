import assert from "node:assert/strict";
import test, { type TestContext } from "node:test";
import type { Page } from "playwright-core";
import { holdRequest } from "../browser.ts";
import { openBoard } from "../tasks/board.ts";

const MARKUP = "<img src=x onerror=alert(1)> Смета";
const GOAL = "Подготовить запуск формы заявки";

const config = {
  workspaces: [
    {
      id: "studio",
      title: "Студия",
      icon: "🌙",
      blocks: [
        { title: "Сайт", kind: "project", links: [{ label: MARKUP, type: "url", value: "https://example.com/form" }] },
        {},
        {},
      ],
    },
  ],
};

/** Opens the AI bridge from the dashboard of a program with two tasks. */
async function openBridge(context: TestContext) {
  const opened = await openBoard(context, { config, tasks: [{ title: MARKUP }, { title: "Макет" }] });
  const { page } = opened;
  // All tests share the browser's clipboard: this page gets one of its own.
  await page.evaluate(() => {
    const copied: string[] = [];
    const clipboard = { writeText: async (text: string) => copied.push(text), readText: async () => copied.at(-1) };
    Object.defineProperty(navigator, "clipboard", { value: clipboard });
  });
  await page.keyboard.press("Escape");
  await page.click("#aiBridgeLauncher");
  return opened;
}

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const readClipboard = (page: Page) => page.evaluate(() => navigator.clipboard.readText());

test("by keyboard one gets from a goal to a copied request for tasks, and back", async (context) => {
  const { page } = await openBridge(context);
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await button(page, "Начать с задач").press("Enter");
  const task = page.getByRole("checkbox", { name: MARKUP });
  await task.press("Space");
  await button(page, "Продолжить к настройкам").press("Enter");
  const goal = page.getByLabel("Что нужно сделать?");
  await goal.waitFor();
  await page.keyboard.type(GOAL);
  await button(page, "Подготовить запрос").press("Enter");
  await page.getByRole("heading", { name: "Запрос готов" }).waitFor();
  await press("Enter");
  await page.getByText("Запрос скопирован.").waitFor();
  const copied = await readClipboard(page);
  for (const part of [GOAL, MARKUP]) assert.ok(copied.includes(part), part);
  assert.equal(await page.locator("#aiBridgeScreen img").count(), 0);

  await press("Escape");
  await page.waitForFunction(() => document.activeElement?.id === "aiBridgeLauncher");
  await press("Enter");
  await button(page, "Начать с задач").click();
  assert.ok(await task.isChecked());
  await button(page, "Продолжить к настройкам").click();
  await page.waitForFunction(
    (text) => document.activeElement instanceof HTMLTextAreaElement && document.activeElement.value === text,
    GOAL,
  );
});

test("a request counts only for the settings that it was made with", async (context) => {
  const { page } = await openBridge(context);
  await button(page, "Начать с задач").click();
  await button(page, "Продолжить к настройкам").click();
  const goal = page.getByLabel("Что нужно сделать?");
  await goal.fill(GOAL);

  const letGo = await holdRequest(page, "**/api/ai-bridge/tasks/prompt");
  await button(page, "Подготовить запрос").click();
  await page.getByText("Готовим запрос для задач").waitFor();
  await goal.press("End");
  await page.keyboard.type(" и письма");
  await page.getByText("Готовим запрос для задач").waitFor({ state: "detached" });
  await letGo();
  await button(page, "Подготовить запрос").click();
  const copy = button(page, "Скопировать запрос");
  await copy.click();
  assert.ok((await readClipboard(page)).includes(`${GOAL} и письма`));

  // Whoever has typed a number presses the button at once, and finds it where it was.
  await page.getByLabel("Сколько задач подготовить").fill("5");
  await button(page, "Подготовить заново").click();
  await copy.click();
  assert.ok((await readClipboard(page)).includes('"maxTasks": 5'));

  await goal.press("Home");
  await page.keyboard.type("Ещё");
  assert.deepEqual([await copy.isDisabled(), await goal.inputValue()], [true, `Ещё${GOAL} и письма`]);
  await page.getByText("Подготовьте новый запрос перед копированием.").waitFor();
});

test("data that change meanwhile cost neither the choice nor the goal", async (context) => {
  const { page, errors, changeElsewhere } = await openBridge(context);
  await button(page, "Начать с задач").click();
  await page.getByRole("checkbox", { name: "Макет" }).check();
  await button(page, "Продолжить к настройкам").click();
  await page.getByLabel("Что нужно сделать?").fill(GOAL);
  await changeElsewhere("POST", "", { title: "Новая" });
  await button(page, "Подготовить запрос").click();
  await page.getByText("Нажмите выше «Изменить данные»").waitFor();
  await button(page, "Изменить данные").click();
  await page.getByRole("checkbox", { name: "Новая" }).waitFor();
  assert.ok(await page.getByRole("checkbox", { name: "Макет" }).isChecked());
  await button(page, "Продолжить к настройкам").click();
  assert.equal(await page.getByLabel("Что нужно сделать?").inputValue(), GOAL);
  await button(page, "Подготовить запрос").click();
  await button(page, "Скопировать запрос").waitFor();
  assert.equal(errors.splice(0).length, 1, "the refusal");

  await page.keyboard.press("Escape");
  await changeElsewhere("POST", "", { title: "Новейшая" });
  await page.click("#aiBridgeLauncher");
  await button(page, "Начать с задач").click();
  await page.getByRole("checkbox", { name: "Новейшая" }).waitFor();
  assert.ok(await page.getByRole("checkbox", { name: "Макет" }).isChecked());
});

test("a setting that can't be right is told by the server, and a text that is too long before", async (context) => {
  const { page, errors } = await openBridge(context);
  await button(page, "Начать с карточек и ссылок").click();
  await button(page, "Продолжить к настройкам").click();
  const goal = page.getByLabel("Что нужно подготовить?");
  const links = page.getByLabel("Сколько ссылок добавлять в карточку");
  await goal.fill(GOAL);
  await page.getByLabel("Сколько карточек подготовить").fill("20");
  assert.equal(await links.inputValue(), "15", "as many as fit");
  const more = page.getByText("Дополнительные настройки");
  await more.click();
  await links.fill("20");
  await more.click();
  await button(page, "Подготовить запрос").click();
  await page.getByText("settings.maxLinksPerCard превышает безопасный лимит.").first().waitFor();
  assert.equal(errors.splice(0).length, 1, "the refusal");

  await links.and(page.locator(":focus")).waitFor(); // it was folded away
  await page.getByText("подходит не больше 15").waitFor();
  await links.fill("15");
  await goal.fill(GOAL.repeat(70));
  await button(page, "Подготовить запрос").click();
  await goal.and(page.locator(":focus")).waitFor();
  assert.equal(await goal.inputValue(), GOAL.repeat(70), "nothing is cut");
  await goal.fill(GOAL);
  await button(page, "Подготовить запрос").click();
  await button(page, "Скопировать запрос").waitFor();
});

test("a request for cards remembers what it spoke of, until the user begins anew", async (context) => {
  const { page } = await openBridge(context);
  const readHandle = () =>
    page.evaluate(() => JSON.parse(sessionStorage.getItem("tamselQuillet.aiBridge.cardsPromptContext.v1") ?? "null"));
  await button(page, "Начать с карточек и ссылок").click();
  for (const [group, item] of [
    ["Карточки", "Сайт"],
    ["Существующие ссылки", MARKUP],
  ] as const) {
    await page.locator("summary", { hasText: group }).click();
    await page.getByRole("checkbox", { name: item }).check();
  }
  await button(page, "Продолжить к настройкам").click();
  await page.getByLabel("Что нужно подготовить?").fill(GOAL);
  await button(page, "Подготовить запрос").click();
  await button(page, "Скопировать запрос").click();
  const copied = await readClipboard(page);
  for (const part of [GOAL, MARKUP, "https://example.com/form", '"maxLinksPerCard": 21'])
    assert.ok(copied.includes(part), part);
  const { token, expiresAt } = await readHandle();
  assert.ok(token.length >= 40 && Date.parse(expiresAt) > Date.now());

  await button(page, "Сбросить настройки").click();
  assert.deepEqual([await readHandle(), await page.getByLabel("Что нужно подготовить?").inputValue()], [null, ""]);
});
