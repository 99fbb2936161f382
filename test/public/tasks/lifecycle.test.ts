import assert from "node:assert/strict";
import test from "node:test";
import type { Page } from "playwright-core";
import { openBoard } from "./board.ts";

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const decision = (page: Page, title: string) => page.locator(".tasks-lifecycle-project", { hasText: title });
const focused = (page: Page) => page.evaluate(() => (document.activeElement as HTMLElement).textContent ?? "");

async function editDashboard(page: Page): Promise<void> {
  await page.click("[data-tasks-board-action=back]");
  await page.click("#editModeToggle");
}

test("a card becomes a project and back, and its tasks go where the user decides", async (context) => {
  const blocks = [{ title: "Сайт" }, { title: "Каталог", kind: "project" }];
  const board = await openBoard(context, { config: { workspaces: [{ title: "Работа", blocks }] } });
  const { page, readConfig, readTasks, changeElsewhere } = board;
  await editDashboard(page);
  const toggle = page.getByRole("switch").first();
  await toggle.press("Enter");
  await page.getByText("Карточка отмечена как проект").waitFor();
  assert.ok(await toggle.evaluate((element) => element === document.activeElement));

  const ids = new Map((await readTasks()).projects.map(({ id, title }) => [title, id]));
  const [site, catalog] = [ids.get("Сайт"), ids.get("Каталог")];
  for (let number = 1; number <= 6; number += 1) {
    await changeElsewhere("POST", "", {
      title: `Задача ${number}`,
      projectIds: number === 1 ? [site, catalog] : [site],
    });
  }
  await toggle.press("Enter");
  await page.getByText("6 задач", { exact: true }).waitFor();
  await page.waitForFunction(() => document.activeElement?.textContent === "Отмена");
  assert.deepEqual(await page.locator(".tasks-lifecycle-links li").allTextContents(), [
    "#1 · Задача 1",
    "#2 · Задача 2",
    "#3 · Задача 3",
    "#4 · Задача 4",
    "И ещё 2",
  ]);
  await page.keyboard.press("Escape");
  await page.waitForSelector(".dialog", { state: "detached" });
  assert.equal(await toggle.getAttribute("aria-checked"), "true");

  await toggle.press("Enter");
  await page.getByRole("radio", { name: "Заменить другим проектом" }).check();
  assert.match(await focused(page), /Выберите проект/);
  await button(page, "Отключить проект").click();
  await page.getByText("Выберите проект для замены «Сайт».").waitFor();
  await page.keyboard.press("Enter");
  await page.getByRole("option", { name: "Каталог" }).click();
  assert.equal(await page.locator(".form-error").innerText(), "");
  await button(page, "Отключить проект").click();
  await page.getByText("Проектный режим отключён").waitFor();
  assert.ok(await toggle.evaluate((element) => element === document.activeElement));
  assert.equal(readConfig().workspaces[0]?.blocks[0]?.kind, "collection");
  for (const { projectIds } of (await readTasks()).tasks) assert.deepEqual(projectIds, [catalog]);
});

test("a decision stands while another window changes tasks, unless it is about others by then", async (context) => {
  const blocks = [
    { title: "Сайт", kind: "project" },
    { title: "Блог", kind: "project" },
  ];
  const board = await openBoard(context, { config: { workspaces: [{ title: "Работа", blocks }] } });
  const { page, errors, readTasks, changeElsewhere } = board;
  const projectIds = (await readTasks()).projects.map(({ id }) => id);
  const { task } = await changeElsewhere("POST", "", { title: "Статья", projectIds });
  await editDashboard(page);
  const switchOff = async (at: number) => {
    await page.getByRole("switch").nth(at).press("Enter");
    await page.getByRole("radio", { name: "Убрать проект из задач" }).check();
  };

  await switchOff(0);
  await changeElsewhere("POST", `/${task.id}/move`, { targetStatusId: "status_to_do" });
  await button(page, "Отключить проект").click();
  await page.getByText("Проектный режим отключён").waitFor();
  await page.waitForSelector(".dialog", { state: "detached" }); // it fades out

  await switchOff(1);
  await changeElsewhere("POST", "", { title: "Обложка", projectIds: projectIds.slice(1) });
  await button(page, "Отключить проект").click();
  await page.getByText("решите ещё раз").waitFor();
  await page.getByText("Связано задач: 2").waitFor();
  await page.waitForFunction(() => document.querySelectorAll(".dialog").length === 1); // the earlier one fades out
  await page.getByRole("radio", { name: "Убрать проект из задач" }).check();
  await button(page, "Отключить проект").click();
  await page.waitForSelector(".dialog", { state: "detached" });
  await page.waitForFunction(() => TamselTasks.store.getState().snapshot.projects.length === 0);
  assert.deepEqual(
    (await readTasks()).tasks.map((task) => task.projectIds),
    [[], []],
  );
  errors.length = 0; // the two refusals, of which the user knows nothing
});

test("archived workspaces with projects are deleted, whether or not that changes a task", async (context) => {
  const archive = (title: string, projects: string[]) => ({
    title,
    archived: true,
    blocks: projects.map((name) => ({ title: name, kind: "project" })),
  });
  const workspaces = [{ title: "Работа" }, archive("Пустое", ["Без задач"]), archive("Старое", ["Блог", "Курс"])];
  const { page, readConfig, readTasks, changeElsewhere } = await openBoard(context, { config: { workspaces } });
  const remove = (title: string) =>
    page.getByRole("group", { name: title }).getByRole("button", { name: "Удалить workspace навсегда" }).click();
  await editDashboard(page);
  await button(page, "Убрать workspace в архив").click();
  await page.getByText("Нельзя убрать последний workspace").waitFor();

  const { revision, projects } = await readTasks();
  await remove("Пустое");
  await page.getByText("Связанных задач нет").waitFor();
  await page.getByRole("radio", { name: "Убрать проект из задач" }).check();
  await button(page, "Удалить навсегда").click();
  await page.getByText("Workspace удалён: Пустое").waitFor();
  assert.equal((await readTasks()).revision, revision, "the tasks had nothing to change");

  const projectIds = projects.slice(1).map(({ id }) => id);
  await changeElsewhere("POST", "", { title: "Статья", projectIds });
  await remove("Старое");
  await decision(page, "Курс").getByRole("radio", { name: "Убрать проект из задач" }).check();
  await button(page, "Удалить навсегда").click();
  await page.getByText("Workspace удалён: Старое").waitFor();
  assert.equal(readConfig().workspaces.length, 1);
  const after = await readTasks();
  assert.deepEqual(after.tasks[0]?.projectIds, projectIds.slice(0, 1));
  assert.deepEqual(
    after.projects.map(({ title, detached }) => [title, detached]),
    [["Блог", true]],
  );
  assert.deepEqual(await page.evaluate(() => TamselTasks.store.getState().snapshot.projects), after.projects);
});
