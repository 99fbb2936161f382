import assert from "node:assert/strict";
import test from "node:test";
import { holdRequest } from "../browser.ts";
import { openDashboard } from "./dashboard.ts";

const links = [
  { label: "Первая", type: "command", value: "a" },
  { label: "Вторая", type: "command", value: "b" },
];
const workspaces = [{ title: "Работа", blocks: [{ title: "Сайт", links }, { title: "Счета" }] }, { title: "Дом" }];

test("a half-filled form follows its card and its link through everything but the user's own end of it", async (context) => {
  const { page, readConfig, saveElsewhere } = await openDashboard(context, { workspaces });
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const row = page.getByRole("group", { name: "Первая" });
  const form = row.locator(".link-form-panel");
  const typed = form.getByLabel("Название", { exact: true });
  await page.click("#editModeToggle");
  await row.getByRole("button", { name: "Изменить ссылку" }).click();
  await page.keyboard.type("Главная");

  const events = {
    "a form that was closed during its save has stood here before": async () => {
      const finishSave = await holdRequest(page, "**/api/config");
      await typed.fill("Первая");
      await typed.press("Enter");
      await typed.press("Escape");
      await row.getByRole("button", { name: "Изменить ссылку" }).click();
      await page.keyboard.type("Главная");
      await finishSave();
      await page.getByText("Ссылка сохранена").waitFor();
    },
    "its link moves": () => row.getByRole("button", { name: "Перетащить ссылку" }).press("ArrowDown"),
    "another card moves": async () => {
      const card = page.getByRole("article", { name: "Счета" });
      await card.getByRole("button", { name: "Перетащить карточку" }).press("ArrowLeft");
      await page.getByText("Карточка перемещена").waitFor();
    },
    "its link moves to another card in another window, while the user types": async () => {
      await typed.fill("Гла");
      await saveElsewhere(({ workspaces: [workspace] }) => {
        const [bills, site] = workspace?.blocks ?? [];
        bills?.links.push(...(site?.links.splice(1) ?? []));
      });
      await page.evaluate(() => document.dispatchEvent(new Event("visibilitychange")));
      await page.getByRole("article", { name: "Счета" }).locator(".link-form-panel").waitFor();
      await page.keyboard.type("вная");
    },
    "another title is edited": async () => {
      await page.click("#appTitleEditButton");
      await page.keyboard.type("Панель");
      await page.keyboard.press("Enter");
    },
    "another workspace is shown, and both are given names": async () => {
      const name = page.getByPlaceholder("Название workspace");
      for (const title of ["Работа", "Дом"]) {
        await button(`Открыть workspace: ${title}`).click();
        await button("Редактировать текущий workspace").click();
        await name.fill(`${title}!`);
      }
      assert.equal(await form.count(), 0);
      await button("Открыть workspace: Работа").click();
      assert.equal(await name.inputValue(), "Работа!");
      await name.press("Escape");
      await button("Открыть workspace: Дом").click();
      assert.equal(await name.inputValue(), "Дом!");
      await name.press("Escape");
      await button("Открыть workspace: Работа").click();
    },
    "everything is loaded anew": async () => {
      await page.click("#refreshFaviconsButton");
      await page.getByText("Конфиг и задачи обновлены").waitFor();
    },
    "edit mode is not left after all": async () => {
      await button("Открыть workspace: Дом").click();
      await page.click("#editModeToggle");
      await button("Продолжить правку").click();
    },
  };
  for (const [name, happen] of Object.entries(events)) {
    await happen();
    assert.equal(await typed.inputValue(), "Главная", name);
  }
  await typed.press("Enter");
  await page.getByText("Ссылка сохранена").waitFor();
  const { blocks } = readConfig().workspaces[0] ?? {};
  assert.deepEqual(
    blocks?.map(({ title, links }) => [title, ...links.map(({ label }) => label)]),
    [["Счета", "Главная"], ["Сайт", "Вторая"], ["Карточка 3"]],
  );
});

test("leaving edit mode without saving takes back what is typed and what could not be saved, and nothing else", async (context) => {
  const { page, errors, readConfig } = await openDashboard(context, { appTitle: "Панель", workspaces });
  const rename = async (name: string) => {
    await page.click("#appTitleEditButton");
    await page.keyboard.type(name);
    await page.keyboard.press("Enter");
  };
  await page.click("#editModeToggle");
  await rename("Сохранено");
  await page.getByText("Название панели сохранено").waitFor();
  const fullDisk = { error: "ENOSPC: no space left on device, write", code: "ENOSPC" };
  await page.route("**/api/config", (route) => route.fulfill({ status: 500, json: fullDisk }));
  await rename("Не сохранено");
  await page.getByText("Не сохранено: на диске не хватило места").waitFor();
  await page.unroute("**/api/config");
  await page.getByRole("button", { name: "Добавить ссылку" }).click();
  await page.keyboard.type("example.ru");
  await page.click("#editModeCancel");
  await page.getByRole("button", { name: "Выйти без сохранения", exact: true }).click();
  await page.getByText("Незавершённые изменения отменены").waitFor();
  await page.click("#editModeToggle");
  assert.equal(await page.locator(".link-form-panel, .notification").count(), 0);
  assert.equal(await page.innerText("#appTitle"), "Сохранено");
  assert.equal(readConfig().appTitle, "Сохранено");

  // Nobody types on in a mode that ends with a late answer.
  const finishSave = await holdRequest(page, "**/api/config");
  await rename("Ещё в пути");
  await page.click("#editModeCancel");
  await page.getByRole("button", { name: "Выйти без сохранения", exact: true }).click();
  await page.locator("body:not(.edit-mode)").waitFor();
  await finishSave();
  assert.match(errors.splice(0).join(), /status of 500/);
});
