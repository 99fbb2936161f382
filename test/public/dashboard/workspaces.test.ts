import assert from "node:assert/strict";
import test from "node:test";
import { holdRequest } from "../browser.ts";
import { openDashboard } from "./dashboard.ts";

const links = (count: number) => Array.from({ length: count }, () => ({ label: "a", type: "command", value: "a" }));

test("while nothing can be saved, workspaces can be looked at, and forms stay with what is typed", async (context) => {
  const workspaces = [{ title: "Работа" }, { title: "Дом" }];
  const { page, errors, readConfig } = await openDashboard(context, { workspaces });
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const title = page.getByPlaceholder("Название workspace");
  await page.route("**/api/config", (route) => route.abort());
  await button("Открыть workspace: Дом").click();
  await page.getByText("Ошибка сохранения").waitFor();
  assert.equal(await button("Открыть workspace: Дом").getAttribute("aria-pressed"), "true");

  await page.click("#editModeToggle");
  await button("Добавить первую ссылку").first().click();
  await page.keyboard.type("example.ru");
  await button("Убрать workspace в архив").click();
  await button("Убрать").click();
  await page.getByRole("alert").waitFor();
  assert.equal(await page.locator(".link-form-value input").inputValue(), "example.ru");
  await button("Закрыть уведомление").click();

  await button("Добавить workspace").click();
  await title.fill("Дача");
  await button("Создать workspace").click();
  await page.getByRole("alert").waitFor();
  assert.equal(await title.inputValue(), "Дача");
  await page.unroute("**/api/config");
  const finishSave = await holdRequest(page, "**/api/config");
  await button("Создать workspace").dblclick();
  await button("Открыть workspace: Работа").click(); // whoever doesn't wait for the new one is not led back to it
  await finishSave();
  await page.getByText("Workspace: Работа").waitFor();
  assert.equal(await button("Открыть workspace: Работа").getAttribute("aria-pressed"), "true");
  const names = () => readConfig().workspaces.map((workspace) => workspace.title);
  assert.deepEqual(names(), ["Работа", "Дом", "Дача"]);
  assert.match(errors.splice(0).join(), /ERR_FAILED/);
});

test("workspaces are made, renamed, switched, archived, restored and deleted", async (context) => {
  const { page, readConfig } = await openDashboard(context, {
    workspaces: [
      {
        title: "Работа",
        icon: "💻",
        blocks: [{ title: "Отчёты", links: links(1) }, {}, { title: "x", links: links(3) }],
      },
      { title: "Дом", icon: "🏠", blocks: [{ title: "Квартира" }] },
    ],
  });
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const title = page.getByPlaceholder("Название workspace");
  const names = () => page.locator("[data-workspace-id]").allTextContents();
  const focused = () => page.evaluate(() => document.activeElement?.getAttribute("aria-label"));

  await button("Открыть workspace: Дом").press("Enter");
  await page.getByRole("heading", { name: "Квартира" }).waitFor();
  assert.equal(await focused(), "Открыть workspace: Дом");

  // A new one: Escape closes the icons first, a taken name gets a number.
  await page.click("#editModeToggle");
  await button("Добавить workspace").click();
  await button("Выбрать иконку нового workspace").click();
  await title.press("Escape");
  await button("Выбрать иконку нового workspace").click();
  await page.keyboard.press("Escape");
  await button("Выбрать иконку нового workspace").click();
  await button("Выбрать иконку 🎮").click();
  await page.keyboard.type("дом");
  await page.keyboard.down("Enter");
  await page.getByText("Workspace создан: дом 1").waitFor();
  for (let repeat = 0; repeat < 3; repeat += 1) await page.keyboard.down("Enter"); // still held: nothing new begins
  await page.keyboard.up("Enter");
  assert.equal(await focused(), "Добавить workspace");
  assert.equal(await page.locator(".card-title").first().innerText(), "Карточка 1");

  await button("Редактировать текущий workspace").click();
  await button("Выбрать иконку workspace").click();
  await page.getByPlaceholder("Свой эмодзи").fill(" ");
  await button("Выбрать свою иконку").click();
  await title.fill("Вечер");
  await button("Сохранить workspace").press("Enter");
  await page.getByText("Workspace обновлён: Вечер").waitFor();
  assert.equal(await focused(), "Редактировать текущий workspace");
  assert.deepEqual(await names(), ["💻Работа", "🏠Дом", "🌙Вечер"]);

  // Its own name is no other's.
  await button("Редактировать текущий workspace").click();
  await title.press("Enter");
  await page.getByPlaceholder("Название workspace").waitFor({ state: "detached" });
  assert.deepEqual((await names()).at(-1), "🌙Вечер");

  // What is only typed is not saved.
  await button("Редактировать текущий workspace").click();
  await title.fill("Утро");
  await title.press("Escape");
  assert.deepEqual((await names()).at(-1), "🌙Вечер");

  await button("Открыть workspace: Работа").click();
  await button("Убрать workspace в архив").click();
  await button("Убрать").click();
  await page.getByText("3 карточки · 4 ссылки").waitFor();
  assert.deepEqual(await names(), ["🏠Дом", "🌙Вечер"]);
  const finishSave = await holdRequest(page, "**/api/config");
  await button("Восстановить workspace").click();
  await page.getByRole("heading", { name: "Отчёты" }).waitFor(); // at once, for whoever goes on there
  await finishSave();
  await page.getByText("Workspace восстановлен: Работа").waitFor();
  assert.equal(await focused(), "Открыть workspace: Работа");

  await button("Убрать workspace в архив").click();
  await button("Убрать").click();
  assert.equal(await focused(), "Убрать workspace в архив");
  await button("Удалить workspace навсегда").click();
  await button("Удалить навсегда").click();
  await page.getByText("Workspace удалён: Работа").waitFor();
  assert.equal(await focused(), "Открыть workspace: Дом");
  assert.deepEqual(
    readConfig().workspaces.map(({ title, icon }) => `${icon} ${title}`),
    ["🏠 Дом", "🌙 Вечер"],
  );
});

test("the longest names don't widen the page, and are told in full by their tooltips", async (context) => {
  const title = "Название, которому не хватает места ".repeat(9);
  const blocks = [{ title, links: [{ label: title, type: "file", value: title }] }];
  const { page } = await openDashboard(
    context,
    { appTitle: title, workspaces: [{ title, blocks }, { title, archived: true }, { title: "Дом" }] },
    { viewport: { width: 1024, height: 700 } },
  );
  // The page keeps a place for its scroll bar free, which the width of the window includes.
  const freeWidth = () =>
    page.evaluate(() => document.documentElement.offsetWidth - document.documentElement.scrollWidth);
  await page.getByRole("button", { name: "Открыть workspace: Дом" }).click();
  await page.getByRole("button", { name: "Открыть workspace: Название" }).click();
  await page.getByText("Workspace: Название").waitFor();
  assert.equal(await freeWidth(), 0);
  await page.click("#editModeToggle");
  assert.equal(await freeWidth(), 0);

  const names = page.locator("#appTitle, .workspace-button-title, .archive-row-title, .card-title, .link-button-text");
  const untold = await names.evaluateAll((all) =>
    all
      .filter((name) => name.scrollWidth > name.clientWidth)
      .filter((name) => !name.closest<HTMLElement>("[title]")?.title.includes(name.textContent.trim()))
      .map((name) => name.className),
  );
  assert.deepEqual(untold, []);
});
