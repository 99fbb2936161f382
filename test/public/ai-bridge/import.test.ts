import assert from "node:assert/strict";
import test, { type TestContext } from "node:test";
import type { Route } from "playwright-core";
import type { PublicTaskState } from "../../../model/tasks/api.ts";
import { openDashboard, whenSettled } from "../dashboard/dashboard.ts";

const MARKUP = "<img src=x onerror=alert(1)> Смета";
const APPLY = "**/import/apply";

const run = { text: "Пароль от архива у Ани", bold: false, italic: false, underline: false, size: "normal" };
const note = { version: 1, blocks: [{ type: "paragraph", runs: [run] }] };
const links = [{ label: "Чертежи", type: "folder", value: "D:\\Чертежи" }];
const siteLinks = [{ label: "Справка", type: "url", value: "https://help.example.com/" }];
const blocks = [{ title: "Справка", note, links }, { title: "Сайт", kind: "project", links: siteLinks }, {}];
const CONFIG = { workspaces: [{ id: "studio", title: "Студия", blocks }] };

const answerTasks = (...titles: string[]) =>
  JSON.stringify({
    schema: "tamsel.tasks.import",
    version: 1,
    tasks: titles.map((title, index) => ({
      clientKey: `T${index}`,
      title,
      description: "",
      statusRef: "status_to_do",
      priority: "high",
      projectRefs: [],
      dates: { startDate: null, dueDate: null, releaseDate: null },
      urlAttachments: [],
    })),
  });

const answerCards = (...titles: string[]) =>
  JSON.stringify({
    schema: "tamsel.cards.import",
    version: 1,
    cards: titles.map((title, index) => ({
      clientKey: `C${index}`,
      intendedOperation: "propose_new_card",
      referenceCardRef: null,
      cardType: "collection",
      title,
      icon: "🔗",
      project: null,
      links: [{ clientKey: "L", title: "Справка", linkType: "url", url: "https://help.example.com/" }],
    })),
  });

/** Opens the step that takes an assistant's answer. */
async function openImport(context: TestContext, domain: "tasks" | "cards") {
  const opened = await openDashboard(context, CONFIG);
  const { page, program } = opened;
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const openStep = async () => {
    await page.click("#aiBridgeLauncher");
    await page.click(`[data-ai-bridge-domain-import="${domain}"]`);
  };
  await openStep();
  /** Waits for the panel that says how things stand. */
  const hear = (title: string) => page.locator(".ai-operation-state").getByText(title, { exact: true }).waitFor();
  return {
    ...opened,
    openStep,
    button,
    hear,
    answer: page.getByLabel("Ответ нейросети", { exact: true }),
    async addTask(task: object): Promise<void> {
      const headers = { "Content-Type": "application/json" };
      const body = JSON.stringify({ ...task, expectedRevision: 1 });
      assert.equal((await fetch(`${program.url}/api/tasks`, { method: "POST", headers, body })).status, 201);
    },
    /** Lets the one proposed card replace the first card there is. */
    async place() {
      await page.getByRole("combobox", { name: "Рабочее пространство" }).click();
      await page.getByRole("option", { name: "Студия" }).click();
      await button("Проверить изменения ещё раз").click();
      await page.getByText("Заметка этой карточки будет удалена.").waitFor();
      await page.getByText("Будут удалены: «Чертежи».").waitFor();
      await page.getByLabel("Подтверждаю замену содержимого").check();
      await button("Проверить изменения ещё раз").click();
      await hear("Ответ проверен");
    },
    async readTitles(): Promise<string[]> {
      const response = await fetch(`${program.url}/api/tasks/state`);
      const { data } = (await response.json()) as { data: PublicTaskState };
      return data.tasks.map(({ title }) => title);
    },
  };
}

test("tasks go from an answer to the board, without those that were left out", async (context) => {
  const { page, answer, button, hear, readTitles } = await openImport(context, "tasks");
  await answer.fill(answerTasks(MARKUP, "Лишняя", "Звонок"));
  await button("Проверить ответ").click();
  await hear("Ответ проверен");
  assert.deepEqual(await page.locator(".item .pick-meta").allTextContents(), Array(3).fill("To do · High"));
  await page.getByLabel("Я просмотрел список").check();
  await page.getByLabel("Выбрать задачу 2").click();
  await hear("Результат нужно обновить");
  assert.ok(await button("Импортировать задачи").isDisabled());

  const checked = page.waitForRequest("**/tasks/import/preview");
  await button("Проверить ответ ещё раз").click();
  assert.deepEqual((await checked).postDataJSON().taskDecisions, [
    { sourceIndex: 1, selected: false, exactDuplicateAcknowledged: false },
  ]);
  await hear("Ответ проверен");
  await page.getByLabel("Я просмотрел список").check();
  await button("Импортировать задачи").click();
  await page.getByText("Quillet создал задачи TASK-1, TASK-2.").waitFor();
  assert.deepEqual(await readTitles(), [MARKUP, "Звонок"]);

  await page.reload();
  await page.waitForSelector("#grid .card");
  await page.evaluate(() => TamselTasks.openBoard());
  await page.locator(".tasks-kanban-card").getByText(MARKUP).waitFor();
});

test("all tasks are replaced only after the whole phrase", async (context) => {
  const { page, answer, button, hear, addTask, readTitles } = await openImport(context, "tasks");
  await addTask({ title: "Старая" });
  await answer.fill(answerTasks("Новая", "Старая"));
  await button("Проверить ответ").click();
  // Left out because it is there already. It would be gone if that went on.
  await page.getByLabel("Выбрать задачу 2").uncheck();
  await page.getByLabel("Заменить все задачи").check();
  await button("Проверить ответ ещё раз").click();
  await hear("Ответ проверен — есть предупреждения");
  await page.getByText("оставьте выбранным всё, что вам ещё нужно").waitFor();
  await page.getByLabel("Я просмотрел список").check();
  await page.getByLabel("Я понимаю").check();
  const phrase = page.getByLabel("Введите фразу подтверждения");
  await phrase.fill("заменить все задачи");
  assert.ok(await button("Заменить задачи").isDisabled());
  await phrase.fill("ЗАМЕНИТЬ ВСЕ ЗАДАЧИ");
  await phrase.press("Tab");
  await page.keyboard.press("Enter");
  await hear("Задачи импортированы");
  assert.deepEqual(await readTitles(), ["Новая", "Старая"]);
});

test("an import whose reply was lost is not offered again, and a new check finds what it has stored", async (context) => {
  const { page, errors, answer, button, hear, openStep } = await openImport(context, "tasks");
  const text = answerTasks("Звонок");
  await answer.fill(text);
  await button("Проверить ответ").click();
  await page.getByLabel("Я просмотрел список").check();
  await page.route(APPLY, async (route) => {
    await route.fetch();
    await route.abort();
  });
  await button("Импортировать задачи").click();
  await hear("Нужно проверить состояние Quillet");
  assert.equal(errors.splice(0).length, 1, "the lost reply");
  assert.equal(await page.evaluate(() => TamselTasks.store.getState().snapshot.tasks.length), 1);
  assert.ok(!(await button("Импортировать задачи").isVisible()));

  await page.keyboard.press("Escape");
  await openStep();
  await button("Начать новую проверку").click();
  assert.equal(await answer.inputValue(), text);
  await button("Проверить ответ").click();
  await page.getByText("Точное совпадение · Задача 1").waitFor();
  await page.getByText("Снимите выбор с точных дубликатов или подтвердите их").waitFor();
  assert.equal(await button("Импортировать задачи").count(), 0);
});

test("a card takes its place, also when the dashboard can't be loaded at once", async (context) => {
  const { page, errors, answer, button, hear, place, readConfig } = await openImport(context, "cards");
  // From before a restart of the server, which no longer knows it.
  await page.evaluate(() => {
    const stored = { token: "x".repeat(43), expiresAt: new Date(Date.now() + 3_600_000).toISOString() };
    sessionStorage.setItem("tamselQuillet.aiBridge.cardsPromptContext.v1", JSON.stringify(stored));
  });
  await answer.fill(answerCards(MARKUP));
  await button("Проверить ответ").click();
  await hear("Сначала подготовьте запрос ещё раз");
  assert.equal(errors.splice(0).length, 1, "the refused context");
  // New cards need no request.
  await button("Проверить ответ").click();
  await hear("Нужно выбрать места для карточек");

  await place();
  await page.getByLabel("Я просмотрел карточки").check();
  assert.ok(await button("Импортировать карточки").isDisabled());
  await page.getByLabel("Я понимаю").check();

  const failOnce = (route: Route) => route.abort();
  await page.route("**/api/config", failOnce, { times: 1 });
  await button("Импортировать карточки").click();
  await hear("Импорт завершён, но экран не обновился");
  assert.equal(errors.splice(0).length, 1, "the failed reload");
  await page.keyboard.press("Escape");
  const card = page.locator("#grid .card").first();
  await card.getByText(MARKUP).waitFor();

  // What is saved next builds on the imported card.
  await page.click("#editModeToggle");
  await page.click("#appTitleEditButton");
  await page.keyboard.type("Дальше");
  await page.keyboard.press("Enter");
  await page.getByText("Название панели сохранено").waitFor();
  assert.equal(readConfig().workspaces[0]?.blocks[0]?.title, MARKUP);
  await page.reload();
  await card.getByText(MARKUP).waitFor();
});

test("cards can be imported while the dashboard can't be saved, and nothing of it is lost", async (context) => {
  const { page, errors, answer, button, hear, openStep, place, readConfig } = await openImport(context, "cards");
  await page.route("**/api/config", (route) => (route.request().method() === "PUT" ? route.abort() : route.continue()));
  await page.keyboard.press("Escape");
  await page.click("#editModeToggle");
  await page.click("#appTitleEditButton");
  await page.keyboard.type("Ещё не сохранено");
  await page.keyboard.press("Enter");
  await page.getByText("Ошибка сохранения").waitFor();
  await openStep();
  await answer.fill(answerCards("Новая"));
  await button("Проверить ответ").click();
  await place();
  await page.getByLabel("Я просмотрел карточки").check();
  await page.getByLabel("Я понимаю").check();
  await button("Импортировать карточки").click();
  await hear("Карточки и ссылки импортированы");

  await page.unroute("**/api/config");
  await page.keyboard.press("Escape");
  await page.getByRole("heading", { name: "Ещё не сохранено" }).waitFor();
  await page.evaluate(() => window.dispatchEvent(new Event("focus")));
  await whenSettled(page);
  const { appTitle, workspaces } = readConfig();
  assert.deepEqual([appTitle, workspaces[0]?.blocks[0]?.title], ["Ещё не сохранено", "Новая"]);
  assert.match(errors.splice(0).join(), /^(Failed to load resource[^,]*ERR_FAILED[^,]*,?)+$/);
});

test("what a link has lost and what becomes of tasks is said before anybody agrees to it", async (context) => {
  const { page, answer, button, addTask, readConfig } = await openImport(context, "cards");
  await addTask({ title: "Смета", projectIds: [readConfig().workspaces[0]?.blocks[1]?.id] });
  const proposed = JSON.parse(answerCards("Курсы"));
  Object.assign(proposed.cards[0], { cardType: "project", project: { status: "idea" } });
  const [link] = proposed.cards[0].links;
  proposed.cards[0].links = [
    { ...link, url: `${link.url}watch?v=7` },
    ...["L2", "L3"].map((clientKey) => ({ ...link, clientKey })),
  ];
  await answer.fill(JSON.stringify(proposed));
  await button("Проверить ответ").click();
  await page.getByText("отброшено ?v=7").waitFor();
  await page.getByRole("combobox", { name: "Рабочее пространство" }).click();
  await page.getByRole("option", { name: "Студия" }).click();
  await page.getByRole("combobox", { name: "Место на главном экране" }).click();
  await page.getByRole("option", { name: "Место 2" }).click();
  await page.getByLabel("3. Справка").check();
  await button("Проверить изменения ещё раз").click();
  await page.getByText("Задачи проекта «Сайт» перейдут к «Курсы»: 1.").waitFor();
  await page.getByText("Изменения ссылок: +2, −0, сохранено 1.").waitFor();
});

test("an edited answer has to be checked itself before anything of it is imported", async (context) => {
  const { page, answer, button, hear, place } = await openImport(context, "cards");
  await answer.fill(answerCards("Старая"));
  await button("Проверить ответ").click();
  await hear("Нужно выбрать места для карточек");
  await place();
  await page.getByLabel("Я просмотрел карточки").check();
  await page.getByLabel("Я понимаю").check();
  assert.ok(await button("Импортировать карточки").isEnabled());

  await answer.fill(answerCards("Новая"));
  assert.ok(await button("Импортировать карточки").isDisabled());
  assert.equal(await button("Проверить изменения ещё раз").count(), 0);
  await button("Проверить ответ ещё раз").click();
  await page.locator(".placement").getByText("Новая", { exact: true }).waitFor();

  // A file in another encoding than UTF-8: it would come as text without its letters.
  const chooseFile = (buffer: Buffer) =>
    page.setInputFiles("input[type=file]", { name: "answer.json", mimeType: "application/json", buffer });
  await chooseFile(Buffer.from([0x22, 0xcd, 0xee, 0x22]));
  await hear("Ответ не удалось проверить");
  assert.equal(await answer.inputValue(), answerCards("Новая"));
  await button("Очистить поле").click();
  await chooseFile(Buffer.from([0x22, 0xcd, 0xee, 0x22]));
  await hear("Ответ не удалось проверить");
  await chooseFile(Buffer.from(answerCards("Знак \uFFFD")));
  await page.locator(".ai-operation-state").waitFor({ state: "detached" });
  assert.equal(await answer.inputValue(), answerCards("Знак \uFFFD"));
});

test("what is wrong with an answer is said in view, also while it is mended", async (context) => {
  const { page, errors, answer, button } = await openImport(context, "tasks");
  await answer.fill(`${answerTasks("Звонок")} Готово!`);
  await button("Проверить ответ").click();
  const reason = page.locator(".section-text").getByText("После JSON обнаружены дополнительные данные.");
  await reason.waitFor();
  assert.equal(errors.splice(0).length, 1, "the refusal");
  await answer.press("End");
  await page.keyboard.press("Backspace");
  assert.ok(await reason.isVisible(), "it is being mended");

  await answer.fill(answerTasks("Звонок").replace("status_to_do", "status_none"));
  await button("Проверить ответ").click();
  const fault = page.getByText("Status ID не существует в актуальном workflow.");
  await fault.waitFor();
  await answer.press("Backspace");
  assert.ok(await fault.isVisible(), "so is a task");
});

test("the rest of an answer is offered next; what was agreed to counts only for the dashboard as it was", async (context) => {
  const { page, errors, answer, button, hear, saveElsewhere } = await openImport(context, "cards");
  const checkAgain = button("Проверить изменения ещё раз");
  const placeFirst = async () => {
    const row = page.locator(".placement").first();
    await row.getByRole("combobox", { name: "Рабочее пространство" }).click();
    await page.getByRole("option", { name: "Студия" }).click();
    await checkAgain.click();
    await page.getByText("Будут удалены: «Чертежи».").waitFor();
    await page.getByLabel("Подтверждаю замену содержимого").first().check();
  };
  await answer.fill(answerCards("Первая", "Вторая"));
  await button("Проверить ответ").click();
  await placeFirst();
  await saveElsewhere(({ workspaces: [studio] }) => Object.assign(studio?.blocks[0] ?? {}, { title: "Важное" }));
  await checkAgain.click();
  await hear("Результат нужно обновить");
  assert.equal(errors.splice(0).length, 1, "the outdated preview");
  await button("Проверить ответ ещё раз").click();
  await hear("Нужно выбрать места для карточек");
  assert.ok(!(await page.getByLabel("Подтверждаю замену содержимого").first().isChecked()));

  await placeFirst();
  await checkAgain.click();
  await hear("Ответ проверен — есть предупреждения");
  await page.getByLabel("Я просмотрел карточки").check();
  await page.getByLabel("Я понимаю").check();
  await button("Импортировать карточки").click();
  await button("Импортировать остальные карточки: 1").click();
  await hear("Нужно выбрать места для карточек");
  assert.deepEqual(await page.locator(".placement .row-title").allTextContents(), ["Вторая"]);
});

test("after a result has expired or was forgotten the answer is checked again, without what was left out", async (context) => {
  const { page, errors, answer, button, hear, readTitles } = await openImport(context, "tasks");
  const text = answerTasks("Звонок", "Лишняя", "Отчёт");
  const applyInVain = async (error: object) => {
    await page.getByLabel("Я просмотрел список").check();
    await page.route(APPLY, (route) => route.fulfill({ status: 409, json: { ok: false, error } }), { times: 1 });
    await button("Импортировать задачи").click();
  };
  await answer.fill(text);
  await button("Проверить ответ").click();
  await page.getByLabel("Выбрать задачу 2").uncheck();
  await button("Проверить ответ ещё раз").click();
  await hear("Ответ проверен");
  await applyInVain({ code: "AI_TASK_IMPORT_PREVIEW_TOKEN_NOT_FOUND", category: "internal", uiState: "error" });
  await hear("Результат нужно обновить");
  await button("Проверить ответ ещё раз").click();
  await hear("Ответ проверен");
  await applyInVain({ code: "AI_TASK_IMPORT_PREVIEW_TOKEN_EXPIRED", category: "preview", uiState: "expired" });
  await hear("Результат проверки больше не актуален");
  assert.equal(errors.splice(0).length, 2, "the refusals");
  await button("Начать новую проверку").click();
  assert.equal(await answer.inputValue(), text);
  await page.keyboard.press("Enter"); // the focus stands on the way on
  await hear("Ответ проверен");
  await page.getByLabel("Я просмотрел список").check();
  await button("Импортировать задачи").click();
  await hear("Задачи импортированы");
  assert.deepEqual(await readTitles(), ["Звонок", "Отчёт"]);
});
