import assert from "node:assert/strict";
import test from "node:test";
import type { Page } from "playwright-core";
import { getCardNoteText } from "../../../model/card-note.ts";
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

test("whatever is written, pasted or moved stays in its line", async (context) => {
  const { page } = await openDashboard(context);
  const editor = page.locator(".note-editor");
  const keys = (...names: string[]) =>
    names.reduce((before, name) => before.then(() => page.keyboard.press(name)), Promise.resolve());
  const write = async (...lines: string[]) => {
    for (const [index, line] of lines.entries()) {
      if (index > 0) await keys("Enter");
      await page.keyboard.insertText(line);
    }
  };
  const list = () => press(page, "Нумерованный список");
  const select = (line: string) => editor.getByText(line, { exact: true }).click({ clickCount: 3 });
  const dragTo = (from: string, to: string) =>
    editor
      .getByText(from, { exact: true })
      .dragTo(editor.getByText(to, { exact: true }), { sourcePosition: { x: 9, y: 9 }, steps: 20 });
  const paste = (html: string, text = "") =>
    editor.evaluate(
      (target, [markup = "", plain = ""]) => {
        const clipboardData = new DataTransfer();
        clipboardData.setData("text/html", markup);
        clipboardData.setData("text/plain", plain);
        target.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
      },
      [html, text],
    );
  const pressRussianB = () =>
    editor.evaluate((target) => {
      const key = { key: "и", code: "KeyB", keyCode: 66, ctrlKey: true, bubbles: true, cancelable: true };
      target.dispatchEvent(new KeyboardEvent("keydown", key));
    });

  const cases: [what: string, acts: (() => Promise<unknown>)[], ...expected: string[]][] = [
    ["a line below a list", [list, () => write("хлеб", "чай", "", "Итого")], "1. хлеб", "1. чай", "Итого"],
    [
      "a list of lines that line breaks keep apart",
      [() => paste("План<br>хлеб<br>чай<br>Итого"), () => keys("ArrowUp", "Shift+ArrowUp"), list],
      "План",
      "1. хлеб",
      "1. чай",
      "Итого",
    ],
    ["the same of a whole line", [() => paste("хлеб<br>чай"), () => select("хлебчай"), list], "1. хлеб", "1. чай"],
    [
      "a list after everything was removed",
      [() => write("раз", "два"), () => keys("Control+a", "Delete"), () => write("хлеб", "чай"), list],
      "хлеб",
      "1. чай",
    ],
    ["text over several lines", [() => write("раз", "два"), () => keys("Control+a"), () => write("три")], "три"],
    ["bold by a Russian key", [() => write("раз"), () => keys("Control+a"), pressRussianB], "<раз>"],
    [
      "a format that waits below a line break",
      [() => write("раз"), () => press(page, "Жирный"), () => keys("Shift+Enter"), () => write("два")],
      "раз<↵два>",
    ],
    [
      "other text below a line break",
      [() => write("раз"), () => keys("Shift+Enter"), () => write("я"), () => keys("Shift+Home"), () => write("ты")],
      "раз↵ты",
    ],
    [
      "a line that is cut out and put below another",
      [() => write("раз", "два", "три"), () => select("раз"), () => keys("Control+x", "ArrowDown", "End", "Control+v")],
      "два",
      "три",
      "раз",
    ],
    [
      "text behind a whole line",
      [() => write("раз", "два", "три"), () => select("два"), () => keys("End"), () => write("!")],
      "раз",
      "два!",
      "три",
    ],
    ["an empty last item", [list, () => write("хлеб", ""), () => keys("Delete")], "1. хлеб", "1. "],
    ["an empty line above a list", [() => write("", "хлеб"), list, () => keys("Control+Home", "Delete")], "1. хлеб"],
    [
      "a line that is dragged, and taken back",
      [
        () => write("раз", "два", "три"),
        () => select("три"),
        () => dragTo("три", "раз"),
        () => keys("Control+z", "Control+y"),
      ],
      "раз",
      "три",
      "два",
    ],
    [
      "a single blank",
      [() => write("я и ты"), () => keys("Home", "ArrowRight", "Shift+ArrowRight", "Control+c", "End", "Control+v")],
      "я и ты ",
    ],
    ["a blank of another page", [() => write("раз"), () => paste("<span> </span>", " ")], "раз "],
    [
      "a table",
      [() => paste("<table><tr><td><p>Иван</p></td>\n<td></td><td>500</td></tr><tr><td>Пётр<td>7<td></table>")],
      "Иван | | 500",
      "Пётр | 7 |",
    ],
    [
      "a table of one column",
      [() => paste("<table><tr><td><p>Пн</p></td></tr><tr><td><p>Вт</p></td></tr></table>")],
      "Пн",
      "Вт",
    ],
    ["a page whose tags stand apart", [() => paste("<h2> раз</h2>\n<ul>\n <li>\n  два\n </li>\n</ul>")], "раз", "два"],
    [
      "a list in a numbered one",
      [() => paste("<ol><li><p>Пн</p><ul><li>бег</li><li>сон</li></ul></li><li>Вт</li></ol>")],
      "1. Пн↵бег↵сон",
      "1. Вт",
    ],
    [
      "empty lines",
      [
        () =>
          paste(
            "<div>раз</div><div><br></div><p>два</p><br><p>три</p><div>пять</div><br><div>шесть</div><div><b><br></b></div>семь",
          ),
      ],
      "раз",
      "",
      "два",
      "",
      "три",
      "пять",
      "",
      "шесть",
      "",
      "семь",
    ],
    [
      "links",
      [
        () =>
          paste(
            '<a href="https://a.ru/b">сюда</a>, <a href="https://a.ru/">a.ru</a> <a href="tel:+79">+7 (9)</a> <a href="mailto:i@a.ru">Я</a>',
          ),
      ],
      "сюда (https://a.ru/b), a.ru +7 (9) Я (i@a.ru)",
    ],
    ["emoji that are pictures", [() => paste('ура <img alt="❤️"><img alt="фото 1">')], "ура ❤️"],
    ["styles without an end", [() => paste(`раз${"<style".repeat(170_000)}`)], "раз"],
    ["thousands of lines", [() => paste("", "раз\n".repeat(3000)), () => keys("Control+a"), () => write("два")], "два"],
  ];
  for (const [what, acts, ...expected] of cases) {
    await openNote(page);
    for (const act of acts) await act();
    assert.deepEqual(await editor.evaluate(readLines), expected, what);
    await page.getByRole("button", { name: "Отмена" }).click();
    await page.locator(".dialog").waitFor({ state: "detached" });
  }
});

/** The lines of an editor: formatted text stands in brackets, and before an item its number. */
function readLines(editor: Element): string[] {
  return [...editor.querySelectorAll("p")].map((line) => {
    const copy = line.cloneNode(true) as Element;
    for (const filler of copy.querySelectorAll(".ProseMirror-trailingBreak")) filler.remove();
    for (const lineBreak of copy.querySelectorAll("br")) lineBreak.replaceWith("↵");
    for (const marked of copy.querySelectorAll("strong")) marked.replaceWith("<", ...marked.childNodes, ">");
    return `${line.closest("li") ? "1. " : ""}${copy.textContent}`;
  });
}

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

test("a pasted text of hundreds of lines is kept line by line, however it is formatted", async (context) => {
  const { page, readConfig } = await openDashboard(context);
  const lines = Array.from({ length: 600 }, (_, index) => (index % 50 === 25 ? "" : `${index} строка`));
  await openNote(page);
  await page.locator(".note-editor").evaluate((editor, lines) => {
    const clipboardData = new DataTransfer();
    const write = (line: string) => `<p>${line.replace(/^\d+/, "<b>$&</b>") || "<br>"}</p>`;
    clipboardData.setData("text/html", lines.map(write).join(""));
    editor.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  }, lines);
  const readText = () => getCardNoteText(readConfig().workspaces[0]?.blocks[0]?.note).split("\n");
  for (const ending of ["", " и ещё"]) {
    await page.keyboard.type(ending);
    await page.getByRole("button", { name: "Сохранить заметку" }).click();
    await page.locator(".dialog").waitFor({ state: "detached" });
    assert.deepEqual(readText(), lines.with(-1, `599 строка${ending}`));
    await openNote(page);
    await page.keyboard.press("Control+End");
  }
});

test("a note is refused when a part would be lost, and finds its card wherever that stands by then", async (context) => {
  const items = Array.from({ length: 100 }, (_, index) => [{ text: String(index), ...plain }]);
  const blocks = [paragraph({ text: "План", ...plain }), { type: "ordered-list", items }];
  const { page, errors, readConfig, saveElsewhere } = await openDashboard(context, {
    workspaces: [{ title: "Работа", blocks: [{ title: "Первая", note: { version: 1, blocks } }, { title: "Вторая" }] }],
  });
  const save = page.getByRole("button", { name: "Сохранить заметку" });
  await openNote(page);
  await page.keyboard.press("Control+End");
  await page.keyboard.press("Enter");
  await page.keyboard.type("x");
  await save.click();
  await page.getByText("В списке больше 100 пунктов.").waitFor();
  for (let i = 0; i < 3; i++) await page.keyboard.press("Backspace");
  await page.keyboard.type("!");

  // What another window has saved is shown before it is replaced.
  await saveElsewhere(({ workspaces }) => workspaces[0]?.blocks.reverse().at(-1)?.note?.blocks.splice(1));
  await save.click();
  const question = page.getByRole("alertdialog", { name: "Заметку изменили в другом окне" });
  await question.getByText("План", { exact: true }).waitFor();
  await question.getByRole("button", { name: "Заменить моим текстом" }).click();
  await page.locator(".dialog").first().waitFor({ state: "detached" });
  const notes = readConfig().workspaces[0]?.blocks.map(({ title, note }) => [title, note?.blocks.at(-1)]);
  assert.deepEqual(notes, [
    ["Карточка 3", undefined],
    ["Вторая", undefined],
    ["Первая", { type: "ordered-list", items: [...items.slice(0, -1), [{ text: "99!", ...plain }]] }],
  ]);
  assert.match(errors.splice(0).join(), /409/);
});

test("a changed note is given up on purpose only", async (context) => {
  const { page, errors, readConfig } = await openDashboard(context);
  const dialog = page.locator(".dialog-note-editor");
  const question = page.getByRole("alertdialog", { name: "Закрыть без сохранения?" });
  await openNote(page);
  await page.keyboard.insertText("важно");

  let fail = () => {};
  const failure = new Promise<void>((resolve) => {
    fail = resolve;
  });
  await page.route("**/api/config", (route) => failure.then(() => route.abort()), { times: 1 });
  await page.getByRole("button", { name: "Сохранить заметку" }).click();
  await page.keyboard.press("Escape");
  fail();
  await page.getByText("Quillet не отвечает.").waitFor();
  await page.locator(".note-editor:focus").getByText("важно").waitFor();
  assert.equal(await question.count(), 0);
  assert.match(errors.splice(0).join(), /ERR_FAILED/);

  const cancel = dialog.getByRole("button", { name: "Отмена" });
  for (const act of [
    () => page.keyboard.press("Escape"),
    () => page.mouse.click(5, 5),
    () => dialog.getByRole("button", { name: "Закрыть заметку" }).click(),
    () => cancel.press("Space"),
  ]) {
    await act();
    await question.waitFor();
    await page.keyboard.press("Escape");
    await question.waitFor({ state: "detached" });
    await page.locator(".note-editor:focus").waitFor();
  }
  await cancel.click();
  await dialog.waitFor({ state: "detached" });
  assert.equal(readConfig().workspaces[0]?.blocks[0]?.note, undefined);
});
