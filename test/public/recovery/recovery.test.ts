import assert from "node:assert/strict";
import fs from "node:fs";
import path from "node:path";
import test from "node:test";
import type { Page, Response } from "playwright-core";
import { type RunningProgram, startProgram } from "../../src/program.ts";
import { openDashboard } from "../dashboard/dashboard.ts";

const press = (page: Page, name: string | RegExp) => page.getByRole("button", { name }).first().click();

async function openSources(page: Page) {
  await page.click("#restoreBackupHeaderButton");
  await press(page, "Выбрать резервную копию");
}

async function openComparison(page: Page) {
  await press(page, "Выбрать резервную копию");
  await press(page, /^Проверить будущие изменения/);
  await page.getByText("Предварительная проверка действует ещё").waitFor();
}

/** Of the settings alone, which the list does not begin with. */
async function chooseSettingsCopy(page: Page, name: RegExp) {
  for (const [filter, value] of [
    ["Тип", "Старые копии настроек"],
    ["Состояние", "Любое состояние"],
  ] as const) {
    await page.getByRole("combobox", { name: filter }).click();
    await page.getByRole("option", { name: value }).click();
  }
  await press(page, name);
}

/** From the comparison on. */
async function confirmRestore(page: Page) {
  await press(page, "Перейти к подтверждению восстановления");
  await page.getByRole("checkbox", { name: /Я проверил/ }).click();
  await press(page, "Да, начать восстановление");
}

async function renameOnPage(page: Page, title: string, outcome = "Название панели сохранено") {
  await page.click("#editModeToggle");
  await page.click("#appTitleEditButton");
  await page.keyboard.type(title);
  await page.keyboard.press("Enter");
  await page.getByText(outcome).waitFor();
}

/** A dashboard that has been renamed since its first copy was made. */
async function openRenamed(context: test.TestContext) {
  const opened = await openDashboard(context, { appTitle: "Раньше" });
  await renameOnPage(opened.page, "Сейчас");
  return opened;
}

/** Restarts the program on what is left of its folder. */
async function restartOn(context: test.TestContext, page: Page, program: RunningProgram, damage: () => void) {
  await page.goto("about:blank"); // it may still be loading
  await program.stop();
  damage();
  const again = await startProgram({ dataDir: program.dataDir });
  context.after(again.stop);
  await page.goto(again.url);
  return again;
}

test("an earlier copy brings its data back, and the next change builds on them", async (context) => {
  const { page, errors, readConfig } = await openRenamed(context);
  await openSources(page);
  await press(page, /^Проверить будущие изменения/);
  await page.getByRole("heading", { name: "Текущие данные ещё не изменены" }).waitFor();

  // The question is left by Escape, and the center stays on its comparison.
  await press(page, "Перейти к подтверждению восстановления");
  await page.getByRole("alertdialog").waitFor();
  assert.equal(await page.getByRole("button", { name: "Да, начать восстановление" }).isDisabled(), true);
  await page.keyboard.press("Escape");
  await page.getByRole("alertdialog").waitFor({ state: "detached" });
  assert.equal(readConfig().appTitle, "Сейчас");

  await confirmRestore(page);
  await page.getByRole("heading", { name: "Раньше" }).waitFor();
  await renameOnPage(page, "Дальше");
  assert.equal(readConfig().appTitle, "Дальше");

  // The result stands there until it has been read. Where a copy can't be put in place, the data are as before.
  await page.click("#restoreBackupHeaderButton");
  await page.getByRole("heading", { name: "Восстановление завершено и проверено" }).waitFor();
  await press(page, "Остаться в Recovery Center");
  await press(page, "Выбрать резервную копию");
  await press(page, /^Проверить будущие изменения/);
  const error = { code: "RECOVERY_APPLY_FAILED", message: "", details: { commitState: "rolled_back" } };
  await page.route("**/api/recovery/apply", (route) => route.fulfill({ status: 503, json: { ok: false, error } }));
  await confirmRestore(page);
  await page.getByRole("heading", { name: "прежние данные на месте" }).waitFor();
  assert.match(errors.splice(0).join(), /503/);
});

test("damaged settings can be brought back alone, and the tasks stay", async (context) => {
  const { page, program } = await openDashboard(context, { appTitle: "Раньше" });
  const { revision: expectedRevision } = (await (await fetch(`${program.url}/api/tasks/state`)).json()).data;
  await fetch(`${program.url}/api/tasks`, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({ title: "Остаётся", expectedRevision }),
  });
  await renameOnPage(page, "Сейчас");
  const again = await restartOn(context, page, program, () => {
    fs.writeFileSync(path.join(program.dataDir, "config.json"), '{"workspaces": [');
  });
  await press(page, "Выбрать резервную копию");
  await press(page, "Показать все копии"); // the whole copies that the list begins with are older
  await press(page, /Последняя резервная копия настроек/);
  await confirmRestore(page);
  await page.getByRole("heading", { name: "Раньше" }).waitFor();
  const { tasks } = (await (await fetch(`${again.url}/api/tasks/state`)).json()).data;
  assert.equal(tasks[0].title, "Остаётся");
});

test("new damage is told above the result of an earlier restore, and leads to the copies", async (context) => {
  const { page, program } = await openRenamed(context);
  await openSources(page);
  await press(page, /^Проверить будущие изменения/);
  await confirmRestore(page);
  await page.getByRole("heading", { name: "Раньше" }).waitFor();
  fs.writeFileSync(path.join(program.dataDir, "tasks.json"), '{"tasks": [');
  await page.click("#restoreBackupHeaderButton");
  await page.getByRole("heading", { name: "Обнаружено состояние, требующее внимания" }).waitFor();
  assert.deepEqual(await page.locator("#recoveryContent h2").allTextContents(), [
    "Обнаружено состояние, требующее внимания",
    "Восстановление завершено и проверено",
  ]);
  await openComparison(page);
});

test("with a damaged task file there is only the way back, and it leads to the dashboard", async (context) => {
  const { page, program } = await openRenamed(context);
  await restartOn(context, page, program, () => {
    fs.writeFileSync(path.join(program.dataDir, "tasks.json"), '{"tasks": [');
  });
  await page.getByRole("heading", { name: "Не удалось проверить задачи" }).waitFor();
  assert.equal(await page.getByRole("button", { name: "Dashboard недоступен" }).isDisabled(), true);
  await page.keyboard.press("Escape");

  // By keyboard alone: the focus is led from step to step.
  const goOn = async (name: RegExp) => {
    for (let tabs = 0; tabs < 12; tabs += 1) {
      await page.keyboard.press("Tab");
      const focused = await page.evaluate(() => {
        const { activeElement } = document;
        return activeElement?.getAttribute("aria-label") ?? activeElement?.textContent ?? "";
      });
      if (name.test(focused)) return page.keyboard.press("Enter");
    }
    throw new Error(`Tab does not lead to ${name}.`);
  };
  await goOn(/Выбрать резервную копию/);
  await page.locator(":focus", { hasText: "Выберите резервную копию" }).waitFor();
  await goOn(/^Проверить будущие изменения/);
  await page.locator(":focus", { hasText: "Предварительная проверка действует ещё" }).waitFor();
  await goOn(/Перейти к подтверждению/);
  await page.locator(":focus", { hasText: "Вернуться к проверке" }).waitFor();
  await page.keyboard.press("Shift+Tab");
  await page.keyboard.press("Space");
  await page.waitForTimeout(500); // until then no key answers
  await goOn(/Да, начать/);
  await page.getByRole("heading", { name: "Раньше" }).waitFor();
  await page.locator("#restoreBackupHeaderButton:focus").waitFor();
});

test("a task file that is damaged under the running program leads to recovery, which does not play its loss down", async (context) => {
  const { page, errors, program } = await openRenamed(context);
  const file = path.join(program.dataDir, "tasks.json");
  const sound = fs.readFileSync(file);
  fs.writeFileSync(file, '{"tasks": [');
  await press(page, "Открыть Kanban");
  await press(page, "Обновить");
  await press(page, "Открыть Recovery Center");
  await page.getByRole("heading", { name: "Обнаружено состояние, требующее внимания" }).waitFor();

  // Once the file is back a start is enough, and nothing urges its user to go back to an older copy.
  const urged = page.locator("#recoveryContent .button-primary", { hasText: "Выбрать резервную копию" });
  await urged.waitFor();
  fs.writeFileSync(file, sound);
  await page.getByRole("button", { name: "Обновить", exact: true }).last().click();
  await page.getByText("Перезапустите Quillet").waitFor();
  assert.equal(await urged.count(), 0);
  fs.writeFileSync(file, '{"tasks": [');

  await page.clock.install();
  await page.reload();
  const openRecovery = page.getByRole("button", { name: "Открыть Recovery Center" });
  while (!(await openRecovery.isVisible())) await page.clock.runFor(1000); // the start tries again by itself first
  await page.clock.setSystemTime(Date.now()); // a comparison is valid for minutes, which may have gone by like this
  assert.match(errors.splice(0).join(), /50[03]/);
  await openRecovery.click();

  await press(page, "Выбрать резервную копию");
  await press(page, /^Проверить будущие изменения/);
  await page.getByText("удалится: неизвестно сколько").waitFor();
  await press(page, "Выбрать другую копию");
  await press(page, "К состоянию данных");
  await page.getByRole("heading", { name: "Обнаружено состояние, требующее внимания" }).waitFor();

  await press(page, "Выбрать резервную копию");
  await press(page, /^Проверить будущие изменения/);
  await confirmRestore(page);
  await page.getByRole("heading", { name: "Раньше" }).waitFor();
  errors.splice(0);
});

test("a copy of the settings alone asks what becomes of projects that it lacks", async (context) => {
  const blocks = ["Старый", "Новый"].map((title) => ({ title, kind: "project" }));
  const { page, program, readConfig } = await openDashboard(context, { workspaces: [{ title: "Работа", blocks }] });
  const [kept, lost] = readConfig().workspaces[0]?.blocks ?? [];
  const readTasks = async () => (await (await fetch(`${program.url}/api/tasks/state`)).json()).data;
  const { revision: expectedRevision } = await readTasks();
  const body = JSON.stringify({ title: "Задача", projectIds: [lost?.id], expectedRevision });
  const headers = { "Content-Type": "application/json" };
  assert.equal((await fetch(`${program.url}/api/tasks`, { method: "POST", headers, body })).status, 201);
  const copy = { workspaces: [{ title: "Работа", blocks: [kept] }] };
  fs.writeFileSync(path.join(program.dataDir, "config.backup.json"), JSON.stringify(copy));

  await openSources(page);
  // The list narrows with every letter, and the typing goes on.
  await page.getByPlaceholder("Дата или причина создания…").click();
  await page.keyboard.type("последняя резервная", { delay: 5 });
  await chooseSettingsCopy(page, /Последняя резервная копия настроек/);
  const resolve = page.getByRole("button", { name: "Обновить сравнение с выбранными решениями" });
  assert.equal(await resolve.isDisabled(), true);
  await page.getByRole("combobox", { name: "Что сделать со связями: Новый" }).click();
  await page.getByRole("option", { name: "Заменить проектом" }).click();
  assert.equal(await resolve.isDisabled(), true);
  await page.getByRole("combobox", { name: "Новый проект: Новый" }).click();
  await page.getByRole("option", { name: "Старый" }).click();
  await resolve.click();
  await page.getByText("Принято решений по проектам: 1").waitFor();
  await confirmRestore(page);
  await page.getByText("Настройки из старой копии восстановлены").waitFor();
  assert.deepEqual((await readTasks()).tasks[0].projectIds, [kept?.id]);
});

test("data that were changed after the comparison are not replaced", async (context) => {
  const { page, errors, saveElsewhere, readConfig } = await openRenamed(context);
  await openSources(page);
  await press(page, /^Проверить будущие изменения/);
  await press(page, "Перейти к подтверждению восстановления");
  await saveElsewhere((config) => {
    config.appTitle = "Новее";
  });
  await page.getByRole("checkbox", { name: /Я проверил/ }).click();
  await press(page, "Да, начать восстановление");
  await page.getByRole("heading", { name: "Сравнение устарело — восстановление не началось" }).waitFor();
  assert.equal(readConfig().appTitle, "Новее");
  assert.match(errors.splice(0).join(), /409/);

  await press(page, "Подготовить новое сравнение");
  await page.getByText("Предварительная проверка действует ещё").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("heading", { name: "Новее" }).waitFor();
});

test("a restore whose confirmation fails locks nothing, and nothing old is written over it", async (context) => {
  const { page, errors, readConfig } = await openRenamed(context);
  await openSources(page);
  await press(page, /^Проверить будущие изменения/);
  await page.route("**/api/health", (route) => route.abort(), { times: 1 });
  await confirmRestore(page);
  await page.getByRole("heading", { name: "Данные изменены — интерфейс нужно обновить" }).waitFor();
  await page.getByRole("button", { name: "Только проверить актуальное состояние" }).waitFor();
  assert.match(errors.splice(0).join(), /ERR_FAILED/);
  await page.keyboard.press("Escape");
  await page.getByRole("heading", { name: "Раньше" }).waitFor();
  await renameOnPage(page, "Дальше");
  assert.equal(readConfig().appTitle, "Дальше");
});

test("when the answer to a restore is lost, the center stays on its warning and the dashboard follows", async (context) => {
  const { page, errors } = await openRenamed(context);
  await openSources(page);
  await press(page, /^Проверить будущие изменения/);
  await page.route("**/api/recovery/apply", async (route) => {
    await route.fetch();
    await route.abort();
  });
  await confirmRestore(page);
  await page.getByRole("heading", { name: "Актуальное состояние перечитано" }).waitFor();
  assert.match(errors.splice(0).join(), /ERR_FAILED/);
  await press(page, "Перейти к состоянию данных");
  await page.getByRole("heading", { name: "Данные Quillet в порядке" }).waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("heading", { name: "Раньше" }).waitFor();
});

test("a page follows the restore of another one to its end, also over a check that fails", async (context) => {
  const { page, errors, program } = await openDashboard(context);
  const health = await (await fetch(`${program.url}/api/health`)).json();
  const { gateVersion } = health;
  const running = { mode: "recovery", primaryState: "recovery_operation_running", gateVersion: gateVersion + 1 };
  const answers = [{ ...health, ...running, capabilities: { recoveryCenter: true } }, null];
  await page.route("**/api/health", (route) => {
    const answer = answers.length > 0 ? answers.shift() : { ...health, gateVersion: gateVersion + 2 };
    return answer ? route.fulfill({ json: answer }) : route.abort();
  });
  await page.route("**/api/recovery/*", (route) => route.abort()); // what the server says there is another story
  const isLast = (response: Response) => response.url().endsWith("/api/health") && answers.length === 0;
  const lastAnswer = page.waitForResponse(isLast);
  await page.evaluate(() => document.dispatchEvent(new Event("visibilitychange"))); // the user comes back to it
  await lastAnswer; // until then the recovery center stands in place of the dashboard
  await page.locator("#grid .card").first().waitFor();
  assert.match(errors.splice(0).join(), /ERR_FAILED/);
});
