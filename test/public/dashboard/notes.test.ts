import assert from "node:assert/strict";
import test from "node:test";
import type { Page } from "playwright-core";
import { openDashboard } from "./dashboard.ts";

const plain = { bold: false, italic: false, underline: false, size: "normal" };
const paragraph = (...runs: object[]) => ({ type: "paragraph", runs });

const openNote = async (page: Page) => {
  await page.locator(".card-note-button").first().press("Enter");
  await page.locator(".note-editor:focus").waitFor();
};
const press = (page: Page, ...names: string[]) =>
  names.reduce((before, name) => before.then(() => page.getByTitle(name, { exact: true }).click()), Promise.resolve());

test("a note is written, formatted and found again", async (context) => {
  const { page, readConfig } = await openDashboard(context, { workspaces: [{ title: "Работа", blocks: [{}] }] });
  const stored = () => readConfig().workspaces[0]?.blocks[0]?.note?.blocks;
  const save = async () => {
    await page.getByRole("button", { name: "Сохранить заметку" }).click();
    await page.locator(".dialog").waitFor({ state: "detached" });
  };

  await openNote(page);
  await press(page, "Крупный текст");
  await page.keyboard.type("План");
  await page.keyboard.press("Enter");
  await press(page, "Обычный текст");
  await page.keyboard.type("раз");
  await press(page, "Нумерованный список");
  await page.keyboard.press("Enter");
  await page.keyboard.type("два ");
  await press(page, "Жирный");
  await page.keyboard.type("три");
  await save();
  const written = [
    paragraph({ text: "План", ...plain, size: "large" }),
    {
      type: "ordered-list",
      items: [
        [{ text: "раз", ...plain }],
        [
          { text: "два ", ...plain },
          { text: "три", ...plain, bold: true },
        ],
      ],
    },
  ];
  assert.deepEqual(stored(), written);
  const button = page.locator(".card-note-button").first();
  assert.equal(await button.getAttribute("aria-label"), "Открыть заметку карточки");
  assert.ok(await button.evaluate((opener) => opener === document.activeElement));

  // Without a change nothing is sent; a size that was stored can be taken back; an empty note is none.
  await page.route("**/api/config", (route) => route.abort());
  await openNote(page);
  await save();
  await page.unroute("**/api/config");
  await openNote(page);
  await page.keyboard.press("Control+a");
  await press(page, "Обычный текст");
  await save();
  assert.deepEqual(stored(), [paragraph({ text: "План", ...plain }), written[1]]);
  await openNote(page);
  await page.keyboard.press("Control+a");
  await page.keyboard.press("Delete");
  await save();
  assert.equal(stored(), undefined);
});

test("every change of a note can be taken back and repeated", async (context) => {
  // The browser tries to keep the size of removed text by a style: the page's refusal would be reported here.
  const { page } = await openDashboard(context, {}, { bypassCSP: true });
  const read = () => page.evaluate("TamselCardNotes.readCardNote(document.querySelector('.note-editor')).blocks");
  const keys = (...names: string[]) =>
    names.reduce((before, name) => before.then(() => page.keyboard.press(name)), Promise.resolve());
  const line = (text: string, size = "normal") => paragraph({ text, ...plain, size });
  const list = (size: string, ...texts: string[]) => ({
    type: "ordered-list",
    items: texts.map((text) => [{ text, ...plain, size }]),
  });
  const large = { ...plain, size: "large" };
  const boldItalic = { ...large, bold: true, italic: true };
  const steps: [() => Promise<void>, ...object[]][] = [
    [() => page.keyboard.insertText("раздва"), line("раздва")],
    [() => keys("Control+a").then(() => press(page, "Нумерованный список")), list("normal", "раздва")],
    [() => keys("End", "ArrowLeft", "Enter"), list("normal", "раздв", "а")],
    [() => keys("Backspace"), list("normal", "раздв"), line("а")],
    [() => keys("Control+a").then(() => press(page, "Крупный текст")), list("large", "раздв"), line("а", "large")],
    [() => keys("End", "Home", "Backspace"), list("large", "раздва")],
    [() => press(page, "Нумерованный список"), line("раздва", "large")],
    [() => keys("Control+a", "Control+b"), paragraph({ ...large, text: "раздва", bold: true })],
    [() => press(page, "Курсив"), paragraph({ ...boldItalic, text: "раздва" })],
    // The text around a piece, or around what is typed, keeps its format.
    [
      () => keys("End", "Shift+ArrowLeft", "Control+b"),
      paragraph({ ...boldItalic, text: "раздв" }, { ...boldItalic, text: "а", bold: false }),
    ],
    [
      () => keys("Home", "ArrowRight", "Control+i").then(() => page.keyboard.insertText("xy")),
      paragraph(
        { ...boldItalic, text: "р" },
        { ...boldItalic, text: "xy", italic: false },
        { ...boldItalic, text: "аздв" },
        { ...boldItalic, text: "а", bold: false },
      ),
    ],
  ];
  await openNote(page);
  const states = [await read()];
  for (const [change, ...expected] of steps) {
    await change();
    states.push(await read());
    assert.deepEqual(states.at(-1), expected);
  }
  for (const state of states.slice(0, -1).reverse()) {
    await keys("Control+z");
    assert.deepEqual(await read(), state);
  }
  for (const state of states.slice(1)) {
    await keys("Control+y");
    assert.deepEqual(await read(), state);
  }

  // What is typed in place of removed text looks like it.
  await keys("Control+a", "Delete");
  await page.keyboard.insertText("новый");
  assert.deepEqual(await read(), [paragraph({ ...boldItalic, text: "новый" })]);
});

test("text from elsewhere keeps only the formatting that a note knows", async (context) => {
  const { page } = await openDashboard(context);
  const source = await page.context().newPage();
  await source.setContent(`
    <h1 style="font-weight: 400; color: red">Заголовок</h1><ul><li>раз <a href="https://example.ru">два</a></li></ul>
    <ol><li><p><span style="font-weight: 700">три</span></p></li><li><i>&lt;img&gt;</i></li></ol>
    <p><br></p><pre>a  b\nc</pre><img alt="нет">`);
  await source.keyboard.press("Control+a");
  await source.keyboard.press("Control+c");
  await source.close();

  await openNote(page);
  await page.keyboard.press("Control+v");
  const read = () => page.evaluate("TamselCardNotes.readCardNote(document.querySelector('.note-editor')).blocks");
  assert.deepEqual(await read(), [
    paragraph({ text: "Заголовок", ...plain }),
    paragraph({ text: "раз два (https://example.ru/)", ...plain }),
    {
      type: "ordered-list",
      items: [[{ text: "три", ...plain, bold: true }], [{ text: "<img>", ...plain, italic: true }]],
    },
    paragraph({ text: "\n", ...plain }),
    paragraph({ text: "a  b\nc", ...plain }),
  ]);
});

test("a note is refused when a part would be lost, and finds its card wherever that stands by then", async (context) => {
  const blocks = Array.from({ length: 100 }, (_, index) => paragraph({ text: String(index) }));
  const { page, errors, readConfig, saveElsewhere } = await openDashboard(context, {
    workspaces: [{ title: "Работа", blocks: [{ title: "Первая", note: { version: 1, blocks } }, { title: "Вторая" }] }],
  });
  const save = page.getByRole("button", { name: "Сохранить заметку" });
  await openNote(page);
  await page.keyboard.press("Control+End");
  await page.keyboard.press("Enter");
  await page.keyboard.type("x");
  await save.click();
  await page.getByText("В заметке больше 100 абзацев и списков.").waitFor();
  await page.keyboard.press("Backspace");
  await page.keyboard.press("Backspace");
  await page.keyboard.type("!");

  await saveElsewhere(({ workspaces }) => workspaces[0]?.blocks.reverse().at(-1)?.note?.blocks.pop());
  await save.click();
  await page.getByText("Её изменили в другой вкладке.").waitFor();
  await save.click();
  await page.locator(".dialog").waitFor({ state: "detached" });
  const notes = readConfig().workspaces[0]?.blocks.map(({ title, note }) => [title, note?.blocks.at(-1)]);
  assert.deepEqual(notes, [
    ["Карточка 3", undefined],
    ["Вторая", undefined],
    ["Первая", paragraph({ text: "99!", ...plain })],
  ]);
  assert.match(errors.splice(0).join(), /409/);
});
