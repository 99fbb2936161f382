import assert from "node:assert/strict";
import test from "node:test";
import type { Route } from "playwright-core";
import type { TaskScreens } from "../../../public/dashboard/neighbours.ts";
import { holdRequest } from "../browser.ts";
import { openDashboard } from "./dashboard.ts";

declare const TamselTasks: TaskScreens;

const project = (status: string) => ({ kind: "project", projectMeta: { status, colour: "x" } });

const links = Array.from({ length: 30 }, () => ({ label: "План", type: "folder", value: "C:\\План" }));

test("a card's title, icon and project status are edited in place", async (context) => {
  const { page, errors, readConfig } = await openDashboard(context, {
    workspaces: [{ title: "Работа", blocks: [{ title: "Сайт", ...project("idea"), links }, {}, {}] }],
  });
  const card = page.locator(".project-card").first();
  const button = (name: string) => card.getByRole("button", { name, exact: true });
  const focused = () => page.evaluate(() => document.activeElement?.getAttribute("aria-label"));
  const stored = () => readConfig().workspaces[0]?.blocks[0];
  await card.getByText("Идея").waitFor();
  await page.click("#editModeToggle");
  const lastLink = await card.locator(".link-item").last().elementHandle();
  await lastLink?.scrollIntoViewIfNeeded();

  await button("Изменить название карточки").press("Enter");
  await page.keyboard.type("Новый сайт");
  const heading = card.getByRole("heading", { name: "Новый сайт" });
  const saveWhenShown = async (route: Route) => {
    await heading.waitFor();
    await route.continue();
  };
  await page.route("**/api/config", saveWhenShown, { times: 1 });
  await page.keyboard.press("Enter");
  await heading.waitFor();
  assert.equal(await focused(), "Изменить название карточки");
  await button("Изменить название карточки").press("Enter");
  await page.keyboard.type("Сайт студии");
  await page.keyboard.press("Tab");
  await card.getByRole("heading", { name: "Сайт студии" }).waitFor();
  assert.equal(await focused(), "Добавить заметку карточки");

  // The press that ends the editing does its own work too, though the card is drawn anew.
  await button("Изменить название карточки").click();
  await page.keyboard.type(" ");
  await button("Выбрать иконку карточки").click({ delay: 300 });
  await page.getByText("Название карточки сохранено").waitFor();
  await page.getByPlaceholder("Свой эмодзи").press("Escape");
  assert.equal(await focused(), "Выбрать иконку карточки");
  await button("Выбрать иконку карточки").click();
  await page.keyboard.type("🦔");
  await page.keyboard.press("Enter");
  await page.getByText("Иконка карточки сохранена").waitFor();
  assert.deepEqual([stored()?.title, stored()?.icon], ["Карточка 1", "🦔"]);
  await page.waitForFunction(() => TamselTasks.store.getState().snapshot.projects[0]?.icon === "🦔");

  const picker = card.locator("summary");
  await picker.press("Enter");
  await card.getByRole("option", { name: "Пауза" }).waitFor();
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  await page.getByText("Статус проекта: Активный", { exact: true }).waitFor();
  assert.equal(await focused(), "Статус проекта: Активный. Основная работа по проекту идёт сейчас.");
  assert.deepEqual(stored()?.projectMeta, { status: "active", colour: "x" });

  await page.route("**/api/config", (route) => route.abort());
  await picker.click();
  await card.getByRole("option", { name: "Пауза" }).click();
  await page.getByText("Ошибка сохранения").waitFor();
  assert.equal(await picker.innerText(), "Активный\n⌄");
  assert.equal(await card.getAttribute("data-project-status"), "active");
  // A new title stays, and so does the word that it is not saved.
  await page.clock.install();
  await button("Изменить название карточки").click();
  await page.keyboard.type("Не сохранено");
  await page.keyboard.press("Enter");
  await heading.waitFor({ state: "detached" });
  await page.clock.runFor(10_000);
  await page.click("#themeLightButton");
  await page.clock.runFor(10_000);
  assert.equal(await page.locator(".status").innerText(), "Ошибка сохранения");
  // What is loaded next doesn't take its place: it is saved before.
  await page.unroute("**/api/config");
  await page.click("#refreshFaviconsButton");
  await page.getByText("Конфиг и задачи обновлены").waitFor();
  assert.equal(stored()?.title, "Не сохранено");
  assert.match(errors.splice(0).join(), /ERR_FAILED/);
  // What didn't change was left alone all the while.
  assert.ok(await lastLink?.evaluate((row) => row.parentElement && row.parentElement.scrollTop > 0));
});

test("what is typed while a card becomes a project is kept, and saved after it", async (context) => {
  const { page, readConfig } = await openDashboard(context, { workspaces: [{ title: "Работа" }] });
  const card = (index: number) => page.locator(".project-card").nth(index);
  await page.click("#editModeToggle");
  const letGo = await holdRequest(page, "**/project-lifecycle/apply");
  await card(0).getByRole("switch").click();
  await card(1).getByRole("button", { name: "Добавить первую ссылку" }).click();
  await page.keyboard.type("example.ru");
  await page.click("#appTitleEditButton");
  await page.keyboard.type("Дела");
  await page.keyboard.press("Enter");
  await letGo();
  await page.getByText("Проектный режим включён").waitFor();
  await page.getByText("Название панели сохранено").waitFor();
  await card(1).getByLabel("Адрес сайта").press("Enter");
  await page.getByText("Ссылка добавлена").waitFor();
  const { appTitle, workspaces } = readConfig();
  const [first, second] = workspaces[0]?.blocks ?? [];
  assert.deepEqual([appTitle, first?.kind, second?.links[0]?.value], ["Дела", "project", "https://example.ru/"]);
});

test("on a small laptop the first and the last status of a project can be reached", async (context) => {
  const workspaces = [
    { title: "Работа", blocks: [project("idea")] },
    { title: "Старое", archived: true },
  ];
  const { page } = await openDashboard(context, { workspaces }, { viewport: { width: 911, height: 463 } });
  await page.click("#editModeToggle");
  for (const status of ["Завершён", "Активный"]) {
    await page.locator(".project-status-picker summary").click();
    await page.getByRole("option", { name: status }).click();
    await page.getByText(`Статус проекта: ${status}`, { exact: true }).waitFor();
  }
});

test("the whole dashboard is in view, and so is the way to add a link to a long list", async (context) => {
  const links = Array.from({ length: 30 }, (_, index) => ({ label: `${index}`, type: "command", value: "a" }));
  const { page } = await openDashboard(context, { workspaces: [{ title: "Работа", blocks: [{ links }, { links }] }] });
  const measure = () =>
    page.locator("#grid .card").evaluateAll((cards) => cards.map((card) => card.getBoundingClientRect().bottom));
  assert.ok(Math.max(...(await measure())) < 900);

  await page.click("#editModeToggle");
  const add = page.getByRole("button", { name: "Добавить ссылку" }).first();
  const isInSight = await add.evaluate((button) => {
    const { left, top } = button.getBoundingClientRect();
    return button.contains(document.elementFromPoint(left + 9, top + 9));
  });
  assert.ok(isInSight);
  await add.click();
  const [card, widget] = await measure();
  assert.equal(card, widget, "the form leaves no hole beside it");
});
