import assert from "node:assert/strict";
import test from "node:test";
import type { Page } from "playwright-core";
import { normalizeCardNote } from "../../../model/card-note.ts";
import type { DashboardConfig } from "../../../model/dashboard.ts";
import type { TaskScreens } from "../../../public/dashboard/neighbours.ts";
import type { RecoveryApi } from "../../../public/recovery/requests.ts";
import type { Runtime } from "../../../public/runtime/runtime.ts";
import type { TaskCommands } from "../../../public/tasks/actions/commands.ts";
import { holdRequest } from "../browser.ts";
import { openDashboard, whenSettled } from "./dashboard.ts";

declare const TamselTasks: TaskScreens & { api: RecoveryApi; actions: TaskCommands };
declare const TamselRuntime: Runtime;

const lookAgain = (page: Page) => page.evaluate(() => document.dispatchEvent(new Event("visibilitychange")));
const shownRevision = () => TamselTasks.store.getState().snapshot.revision;

test("a tab that is looked at again shows what another one changed, and keeps what is being typed", async (context) => {
  const { page, program, readConfig, saveElsewhere } = await openDashboard(context, {
    appTitle: "Старая",
    workspaces: [{ title: "Работа" }],
  });
  await page.click("#editModeToggle");
  await page.click("#appTitleEditButton");
  await page.keyboard.type("Моя");
  await saveElsewhere((config) => {
    config.appTitle = "Чужая";
    config.workspaces[0]?.blocks.reverse();
  });
  await lookAgain(page);
  await page.locator(".project-card").first().getByText("Карточка 3").waitFor();
  await page.keyboard.type(" панель");
  await page.keyboard.press("Enter");
  await page.getByText("В другом окне это теперь «Чужая»").waitFor();
  await page.keyboard.press("Enter");
  await page.getByText("Название панели сохранено").waitFor();
  await page.locator(".notification").waitFor({ state: "detached" });
  assert.equal(readConfig().appTitle, "Моя панель");

  const expectedRevision = await page.evaluate(shownRevision);
  const headers = { "Content-Type": "application/json" };
  const body = JSON.stringify({ title: "Задача", expectedRevision });
  const { status } = await fetch(`${program.url}/api/tasks`, { method: "POST", headers, body });
  assert.equal(status, 201);
  await page.evaluate(() => window.dispatchEvent(new Event("focus"))); // between windows that both stay visible
  await page.waitForFunction((before) => TamselTasks.store.getState().snapshot.revision !== before, expectedRevision);

  // The press that leads back to a window reaches its button too, which knows the news already.
  const returnByPress = async (name: string, change: (config: DashboardConfig) => void) => {
    await saveElsewhere(change);
    await page.getByRole("button", { name }).first().hover();
    await page.mouse.down();
    const loading = page.waitForResponse("**/api/config");
    await lookAgain(page);
    await (await loading).finished();
    await page.evaluate(async () => (await fetch("/api/config")).json()); // by now the page has read its own answer
    await page.mouse.up();
  };
  await returnByPress("заметку карточки", (config) => {
    const note = normalizeCardNote({ blocks: [{ type: "paragraph", runs: [{ text: "Записано рядом" }] }] });
    for (const card of config.workspaces[0]?.blocks ?? []) card.note = note;
  });
  await page.getByRole("dialog").getByText("Записано рядом").waitFor();
  await page.getByRole("button", { name: "Отмена" }).click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await returnByPress("Редактировать текущий workspace", (config) => {
    for (const workspace of config.workspaces) workspace.title = "Дела";
  });
  assert.equal(await page.getByPlaceholder("Название workspace").inputValue(), "Дела");
  await returnByPress("Изменить название карточки", (config) => config.workspaces[0]?.blocks.reverse());
  await page.getByPlaceholder("Название карточки").waitFor();

  // What a dialog has kept from the screen follows when that is closed.
  await page.keyboard.press("Escape");
  await page
    .getByRole("button", { name: /заметку карточки/ })
    .first()
    .click();
  await page.getByRole("dialog").waitFor();
  await saveElsewhere((config) => {
    config.appTitle = "Панель соседа";
  });
  await lookAgain(page);
  await page.keyboard.press("Escape");
  await page.getByRole("heading", { name: "Панель соседа" }).waitFor();
  await page.getByRole("button", { name: "Изменить название карточки" }).first().click();

  // A title that was only opened replaces nothing.
  await saveElsewhere((config) => {
    for (const card of config.workspaces[0]?.blocks ?? []) card.title = "Чужая карточка";
  });
  await lookAgain(page);
  await page.getByRole("article", { name: "Чужая карточка" }).first().waitFor();
  await page.keyboard.press("Enter");
  await page.getByText("Название карточки сохранено").waitFor();
  assert.equal(readConfig().workspaces[0]?.blocks[0]?.title, "Чужая карточка");
});

test("of two windows side by side each shows what the other saves, without being looked at", async (context) => {
  const { page, program } = await openDashboard(context);
  const other = await page.context().newPage();
  await other.goto(program.url);
  await other.click("#editModeToggle");
  await other.click("#appTitleEditButton");
  await other.keyboard.type("Рядом");
  await other.keyboard.press("Enter");
  await page.getByRole("heading", { name: "Рядом" }).waitFor();
  await page.evaluate(() => TamselTasks.actions.createTask({ title: "Задача" }).then(() => {}));
  await other.getByText("Задач всего: 1").waitFor();
});

test("a restore is on the screen at once, also one that another tab has made", async (context) => {
  const { page, readConfig, saveElsewhere } = await openDashboard(context, { appTitle: "Раньше" });
  const title = page.locator("#appTitle");
  /** Brings the first state back, as the recovery center does; only the tab that asked for it hears of it. */
  const restore = (isHere: boolean) =>
    page.evaluate(async (isHere) => {
      const { sources } = await TamselTasks.api.getRecoveryCatalog();
      const sourceId = sources.findLast(({ id }) => id.startsWith("snapshot:"))?.id ?? "";
      const { previewToken } = await TamselTasks.api.previewRecovery(sourceId);
      const result = await TamselTasks.api.applyRecovery(sourceId, String(previewToken));
      if (isHere) await TamselRuntime.handleRecoveryApplyResult(result);
    }, isHere);

  for (const isHere of [false, true]) {
    await saveElsewhere((config) => {
      config.appTitle = "Сейчас";
    });
    await lookAgain(page);
    await title.getByText("Сейчас").waitFor();
    const revision = await page.evaluate(shownRevision);
    await restore(isHere);
    if (!isHere) await lookAgain(page);
    await title.getByText("Раньше").waitFor();
    await page.waitForFunction((before) => TamselTasks.store.getState().snapshot.revision !== before, revision);
  }

  // What follows builds on the restored document.
  await page.click("#editModeToggle");
  await page.click("#appTitleEditButton");
  await page.keyboard.type("Дальше");
  await page.keyboard.press("Enter");
  await page.getByText("Название панели сохранено").waitFor();
  assert.equal(readConfig().appTitle, "Дальше");
});

test("whoever works on the board stays there when the server was started anew", async (context) => {
  const { page } = await openDashboard(context);
  await page.getByRole("button", { name: "Открыть Kanban" }).click();
  await page.route("**/api/health", async (route) => {
    const response = await route.fetch();
    await route.fulfill({ response, json: { ...(await response.json()), startedAt: "2030-01-01T00:00:00.000Z" } });
  });
  await lookAgain(page);
  await page.waitForFunction(() => TamselRuntime.getState().health?.startedAt.startsWith("2030"));
  await page.waitForFunction(() => TamselRuntime.getState().phase === "ready");
  assert.ok(await page.isVisible("#tasksScreen"));
});

test("a change that could not be saved outlasts a restart of the server", async (context) => {
  const { page, errors, readConfig } = await openDashboard(context, { appTitle: "Раньше" });
  await page.route("**/api/config", (route) => (route.request().method() === "PUT" ? route.abort() : route.continue()));
  await page.click("#editModeToggle");
  await page.click("#appTitleEditButton");
  await page.keyboard.type("Сейчас");
  await page.keyboard.press("Enter");
  await page.getByText("Ошибка сохранения").waitFor();
  const title = page.getByRole("heading", { name: "Сейчас" });
  for (const startedAt of ["2030-01-01T00:00:00.000Z", "2031-01-01T00:00:00.000Z"]) {
    await page.route("**/api/health", async (route) => {
      const response = await route.fetch();
      await route.fulfill({ response, json: { ...(await response.json()), startedAt } });
    });
    await page.evaluate(() => TamselRuntime.refreshHealth());
    await title.waitFor();
    await page.unroute("**/api/config");
  }
  assert.equal(readConfig().appTitle, "Сейчас");
  assert.match(errors.splice(0).join(), /ERR_FAILED/);
});

test("a change that could not be saved gets another try when the window is looked at again", async (context) => {
  const { page, errors, readConfig } = await openDashboard(context, { appTitle: "Раньше" });
  await page.route("**/api/config", (route) => route.abort());
  await page.click("#editModeToggle");
  await page.click("#appTitleEditButton");
  await page.keyboard.press("Enter");
  await whenSettled(page); // nothing has been typed, so nothing is left to be saved
  await page.click("#appTitleEditButton");
  await page.keyboard.type("Сейчас");
  await page.keyboard.press("Enter");
  await page.getByText("Ошибка сохранения").waitFor();
  await page.unroute("**/api/config");
  await lookAgain(page);
  await page.getByText("Изменения сохранены").waitFor();
  assert.equal(readConfig().appTitle, "Сейчас");
  assert.match(errors.splice(0).join(), /ERR_FAILED/);
});

test("a name is saved beside what another tab has changed meanwhile", async (context) => {
  const config = { workspaces: [{ title: "Работа" }] };
  const { page, errors, readConfig, saveElsewhere } = await openDashboard(context, config);
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  await page.click("#editModeToggle");
  const fields = [
    { open: "Изменить название карточки", placeholder: "Название карточки" },
    { open: "Изменить название панели", placeholder: "Название панели" },
    { open: "Редактировать текущий workspace", placeholder: "Название workspace" },
    { open: "Добавить workspace", placeholder: "Название workspace" },
  ];
  for (const [index, { open, placeholder }] of fields.entries()) {
    await button(open).first().click();
    await page.getByPlaceholder(placeholder).fill(`Моё ${index}`);
    await saveElsewhere((config) => {
      config.taskTracker.title = `Чужое ${index}`;
    });
    await page.keyboard.press("Enter");
    await page.getByPlaceholder(placeholder).waitFor({ state: "detached" });
    await whenSettled(page);
  }
  await page.getByText("Workspace создан").waitFor();
  assert.match(errors.splice(0).join(), /^(Failed to load resource[^,]* 409[^,]*,?){4}$/);
  const { appTitle, workspaces, taskTracker } = readConfig();
  assert.deepEqual(
    [workspaces[0]?.blocks[0]?.title, appTitle, ...workspaces.map(({ title }) => title), taskTracker.title],
    ["Моё 0", "Моё 1", "Моё 2", "Моё 3", "Чужое 3"],
  );
});

test("a name that is stored already is not asked for again, though its answer was lost and another tab has saved since", async (context) => {
  const config = { appTitle: "Раньше", workspaces: [{ title: "Работа" }, { title: "Дом" }] };
  const { page, errors, saveElsewhere } = await openDashboard(context, config);
  await page.route("**/api/config", async (route) => {
    await route.fetch();
    await route.abort();
  });
  await page.click("#editModeToggle");
  await page.click("#appTitleEditButton");
  await page.keyboard.type("Сейчас");
  await page.keyboard.press("Enter");
  await page.getByText("Ошибка сохранения").waitFor();
  await page.unroute("**/api/config");
  await saveElsewhere((config) => {
    config.taskTracker.title = "Чужое";
  });
  await page.getByRole("button", { name: "Открыть workspace: Дом" }).click();
  await page.getByText("Workspace: Дом").waitFor();
  await page.getByRole("heading", { name: "Сейчас" }).waitFor();
  assert.equal(await page.locator(".inline-block-input, .notification").count(), 0);
  assert.match(errors.splice(0).join(), /ERR_FAILED/);
});

test("a workspace that another tab restores while its deletion is being confirmed stays", async (context) => {
  const config = { workspaces: [{ title: "Работа" }, { title: "Дача", archived: true }] };
  const { page, readConfig, saveElsewhere } = await openDashboard(context, config);
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  await page.click("#editModeToggle");
  const finishLoading = await holdRequest(page, "**/api/config");
  await page.click("#refreshFaviconsButton");
  await button("Удалить workspace навсегда").click();
  await saveElsewhere(({ workspaces }) => {
    for (const workspace of workspaces) workspace.archived = false;
  });
  await finishLoading();
  await page.locator("[data-workspace-id]").nth(1).waitFor();
  await button("Удалить навсегда").click();
  await page.getByText("Workspace восстановлен в другом окне").waitFor();
  assert.equal(readConfig().workspaces.length, 2);
});
