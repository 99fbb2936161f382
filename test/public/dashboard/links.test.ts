import assert from "node:assert/strict";
import test from "node:test";
import type { Route } from "playwright-core";
import type { Runtime } from "../../../public/runtime/runtime.ts";
import { openDashboard } from "./dashboard.ts";

declare const TamselRuntime: Runtime;

test("links are added, changed and deleted by keyboard", async (context) => {
  const small = { viewport: { width: 1024, height: 700 }, reducedMotion: "reduce" } as const;
  const links = Array.from({ length: 8 }, (_, index) => ({ label: `Папка ${index}`, type: "folder", value: "C:\\" }));
  const config = { workspaces: [{ title: "Работа", blocks: [{}, { links }] }] };
  const { page, readConfig } = await openDashboard(context, config, small);
  const card = page.locator(".project-card").first();
  const stored = () => readConfig().workspaces[0]?.blocks[0]?.links;
  const focused = () => page.evaluate(() => document.activeElement?.getAttribute("aria-label"));
  await page.click("#editModeToggle");

  await card.getByRole("button", { name: "Добавить первую ссылку" }).press("Enter");
  await page.locator(".link-form-value input:focus").waitFor();
  await page.keyboard.type("Мой сайт https://my-site.ru"); // to Chromium a site of that whole name
  await page.keyboard.press("Enter");
  await card.getByText("Укажи корректный адрес сайта.").waitFor();
  await page.keyboard.press("Control+a");
  await page.keyboard.type("www.my-site.ru");
  await page.keyboard.press("Enter");
  await page.getByText("Ссылка добавлена").waitFor();
  assert.deepEqual(stored(), [{ label: "My Site (my-site.ru)", type: "url", value: "https://www.my-site.ru/" }]);
  assert.equal(await focused(), "Добавить ссылку");

  // A folder picked in the system's own window, and a label of one's own that no proposal replaces.
  await page.route("**/api/dialog/select", (route) => route.fulfill({ json: { path: "C:\\Work\\new_site" } }));
  await page.keyboard.press("Enter");
  await page.locator(".link-form-value input:focus").waitFor();
  await page.keyboard.press("Shift+Tab");
  await page.keyboard.press("ArrowRight");
  await card.getByRole("button", { name: "Выбрать папку" }).press("Enter");
  await card.locator(".link-form-preview", { hasText: "New Site" }).waitFor();
  await card.getByLabel("Название", { exact: true }).fill("Сайт");
  await card.getByLabel("Путь к папке", { exact: true }).fill("D:\\Сайт");

  // Another card's change draws this one anew; the form stays as it is.
  await page.click("#displayModeLarge");
  assert.equal(await card.locator(".link-form-preview").innerText(), "📁\nСайт\nD:\\Сайт");
  await card.getByRole("button", { name: "Добавить", exact: true }).click();
  await card.locator(".link-button", { hasText: "D:\\Сайт" }).waitFor();

  const row = card.locator(".link-item").first();
  await row.getByRole("button", { name: "Изменить ссылку" }).press("Enter");
  await row.getByLabel("Название", { exact: true }).and(page.locator(":focus")).waitFor();
  await page.waitForFunction(() => {
    const saveButton = document.querySelector(".link-form-panel [type=submit]");
    return saveButton && saveButton.getBoundingClientRect().bottom < window.innerHeight;
  });
  await page.keyboard.type("Главная");
  await page.keyboard.press("Enter");
  await page.getByText("Ссылка сохранена").waitFor();
  assert.equal(await focused(), "Изменить ссылку");

  await row.getByRole("button", { name: "Удалить ссылку" }).press("Enter");
  await page.keyboard.press("Enter"); // "Отмена" has the focus
  await page.keyboard.press("Enter");
  await row.getByRole("button", { name: "Точно удалить" }).press("Enter");
  await page.getByText("Ссылка удалена").waitFor();
  assert.deepEqual(stored(), [{ label: "Сайт", type: "folder", value: "D:\\Сайт" }]);
  await row.getByRole("button", { name: "Удалить ссылку" }).press("Enter");
  await row.getByRole("button", { name: "Точно удалить" }).press("Enter");
  await card.getByRole("button", { name: "Добавить первую ссылку" }).and(page.locator(":focus")).waitFor();

  // The form is higher than the list, which has scrolled for it.
  const other = page.getByRole("group", { name: "Папка 1" });
  await other.getByRole("button", { name: "Изменить ссылку" }).press("Enter");
  await other.getByLabel("Название", { exact: true }).press("Escape");
  await page.waitForFunction(() => {
    const button = document.activeElement;
    const { x = 0, y = 0 } = button?.getBoundingClientRect() ?? {};
    return button?.ariaLabel === "Изменить ссылку" && button.contains(document.elementFromPoint(x + 9, y + 9));
  });
});

test("a link that could not be saved stays in its form, also when another tab has saved meanwhile", async (context) => {
  const links = [
    { label: "Первая", type: "command", value: "a" },
    { label: "Вторая", type: "command", value: "b" },
  ];
  const { page, errors, readConfig, saveElsewhere } = await openDashboard(context, {
    workspaces: [{ title: "Работа", blocks: [{ links }] }],
  });
  const card = page.locator(".project-card").first();
  const labels = () => readConfig().workspaces[0]?.blocks[0]?.links.map(({ label }) => label);
  await page.click("#editModeToggle");

  await card.getByRole("button", { name: "Добавить ссылку" }).click();
  await card.getByRole("radio", { name: "Приложение" }).click();
  await card.locator(".link-form-value input").fill("notepad");
  await page.route("**/api/config", (route) => route.abort());
  await card.getByRole("button", { name: "Добавить", exact: true }).click();
  await card.getByText("Quillet не отвечает.").waitFor();
  await page.unroute("**/api/config");
  await saveElsewhere((config) => {
    config.appTitle = "Другая";
  });
  await page.keyboard.press("Enter");
  await page.getByText("Ссылка добавлена").waitFor();
  assert.deepEqual(labels(), ["Первая", "Вторая", "Notepad"]);

  // The edited link is gone: another one now stands in its place, which must not be overwritten.
  await card.getByRole("button", { name: "Изменить ссылку" }).first().click();
  await card.getByLabel("Название", { exact: true }).fill("Правка");
  await saveElsewhere((config) => config.workspaces[0]?.blocks[0]?.links.shift());
  await page.keyboard.press("Enter");
  await page.getByRole("status").getByText("a · Правка").waitFor();
  assert.deepEqual(await card.locator(".link-button-text").allInnerTexts(), ["Вторая", "Notepad"]);
  assert.deepEqual(labels(), ["Вторая", "Notepad"]);

  // The recovery gate was closed for a moment.
  const refusal = { ok: false, error: { code: "RECOVERY_GATE_BLOCKED" } };
  await page.route("**/api/config", (route) => route.fulfill({ status: 503, json: refusal }), { times: 1 });
  await card.getByRole("button", { name: "Добавить ссылку" }).click();
  await card.getByRole("radio", { name: "Приложение" }).click();
  await card.locator(".link-form-value input").fill("calc");
  await page.keyboard.press("Enter");
  await page.getByText("Режим восстановления: изменение отменено").waitFor();
  await page.waitForFunction(() => {
    const { phase, capabilities } = TamselRuntime.getState();
    return phase === "ready" && capabilities.normalMutations;
  });
  await card.locator(".link-form-value input").press("Enter");
  await page.getByText("Ссылка добавлена").waitFor();
  assert.deepEqual(labels(), ["Вторая", "Notepad", "Calc"]);
  assert.match(errors.splice(0).join("\n"), /ERR_FAILED.*409/s);
});

test("a link that was stored without a word, and is sent again from its form, is there once and nobody else's", async (context) => {
  const { page, errors, readConfig } = await openDashboard(context, { workspaces: [{ title: "Работа" }] });
  const card = page.locator(".project-card").first();
  await page.click("#editModeToggle");
  await card.getByRole("button", { name: "Добавить первую ссылку" }).click();
  const saveWithoutAnswer = async () => {
    await page.route("**/api/config", async (route) => {
      if (route.request().method() === "PUT") await route.fetch();
      await route.abort();
    });
    await page.keyboard.press("Enter");
    await card.getByText("Quillet не отвечает.").waitFor();
    await page.unroute("**/api/config");
    await page.click("#refreshFaviconsButton");
    await page.getByText("Всё обновлено").waitFor();
  };
  await page.keyboard.type("example.ru");
  await saveWithoutAnswer();
  await card.getByText("1 ссылка").waitFor();
  await card.getByLabel("Название", { exact: true }).fill("Пример");
  await page.keyboard.press("Enter");
  await page.getByText("Ссылка добавлена").waitFor();

  await card.getByRole("button", { name: "Изменить ссылку" }).click();
  await page.keyboard.type("Образец");
  await saveWithoutAnswer();
  await card.getByLabel("Название", { exact: true }).press("Enter");
  await page.getByText("Ссылка сохранена").waitFor();
  const links = readConfig().workspaces[0]?.blocks[0]?.links;
  assert.deepEqual(links, [{ label: "Образец", type: "url", value: "https://example.ru/" }]);
  assert.match(errors.splice(0).join(), /ERR_FAILED/);
});

test("links open, each in its own way", async (context) => {
  const links = [
    { label: "Сайт", type: "url", value: "localhost/api/health" },
    { label: "Скрипт", type: "url", value: "javascript:document.title='x'" },
    { label: "Папка", type: "folder", value: "C:\\none" },
    { label: "Файл", type: "file", value: "C:\\none.txt" },
  ];
  const { page, errors } = await openDashboard(context, { workspaces: [{ title: "Работа", blocks: [{ links }] }] });
  const link = (name: string) => page.locator(".link-button", { hasText: name });
  await page.context().route("https://localhost/**", (route) => route.fulfill({ body: "ok" }));

  const [opened] = await Promise.all([page.context().waitForEvent("page"), link("Сайт").dblclick()]);
  await opened.waitForURL("https://localhost/api/health");
  assert.equal(await opened.evaluate(() => window.opener), null);
  await opened.close();

  await link("Скрипт").click();
  await page.getByText("Этот адрес нельзя открыть").waitFor();
  assert.equal(page.context().pages().length, 1);

  // One that takes its time holds up no other.
  let answer = () => {};
  await page.route("**/api/open", async (route) => {
    if (route.request().postDataJSON().type === "file") return route.fulfill({ json: { status: "ok" } });
    await new Promise<void>((resolve) => {
      answer = resolve;
    });
    return route.fulfill({ status: 400, json: { error: "Не удалось открыть ссылку" } });
  });
  await link("Папка").press("Enter");
  await page.locator(".link-button-opening[aria-busy=true]", { hasText: "Папка" }).waitFor();
  await link("Файл").click();
  await page.getByText("Открыто: Файл").waitFor();
  answer();
  await page.getByText("Не удалось открыть: Папка").waitFor();
  assert.ok(await link("Папка").isEnabled());
  assert.match(errors.splice(0).join("\n"), /400/);
});

test("a path that is picked after its form was saved is not lost without a word", async (context) => {
  const links = [{ label: "Отчёты", type: "folder", value: "C:\\Старые" }];
  const { page } = await openDashboard(context, { workspaces: [{ title: "Работа", blocks: [{ links }] }] });
  const picking = new Promise<Route>((resolve) => page.route("**/api/dialog/select", resolve));
  await page.click("#editModeToggle");
  await page.getByRole("button", { name: "Изменить ссылку" }).click();
  await page.getByRole("button", { name: "Выбрать другой путь" }).click();
  const picked = await picking;
  await page.getByLabel("Название", { exact: true }).press("Enter");
  await page.getByText("Ссылка сохранена").waitFor();
  await picked.fulfill({ json: { path: "C:\\Новые" } });
  await page.locator(".notification", { hasText: "C:\\Новые" }).waitFor();
});
