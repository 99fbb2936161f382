/*
 * Tests who gets keys and focus while modal dialogs and other key layers are open, and what is
 * left after they close. openScreen puts a button on the page that asks a yes-or-no question, and
 * openQuestion presses it and waits until the dialog holds the focus. Two globals in the page
 * carry the outcome: heardBelow has the keys that got past the layers to the document, answers has
 * what the questions resolved to, in the order they were settled.
 */
import assert from "node:assert/strict";
import test, { type TestContext } from "node:test";
import type { Page } from "playwright-core";
import { openPieces } from "../pieces.ts";

declare global {
  /** Keys that reached the screen below. */
  var heardBelow: string[];
  var answers: boolean[];
}

test("a dialog keeps keys and focus to itself, and gives the focus back", async (context) => {
  const page = await openScreen(context);
  await openQuestion(page);
  const walk = [await focused(page)];
  // Two buttons make a closed ring: Tab from Да comes round to Нет, and Shift+Tab goes back from
  // Нет to Да.
  for (const key of ["Tab", "Tab", "Shift+Tab"]) {
    await page.keyboard.press(key);
    walk.push(await focused(page));
  }
  assert.deepEqual(walk, ["Нет", "Да", "Нет", "Да"]);

  await page.keyboard.press("a");
  // Without a focused element inside the dialog, keys start from the body. They must still not
  // reach the screen below, and Tab must lead back in to the first button.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  await page.keyboard.press("b");
  await page.keyboard.press("Tab");
  assert.equal(await focused(page), "Нет");

  await page.keyboard.press("Escape");
  await page.waitForSelector(".dialog-layer", { state: "detached" });
  assert.equal(await focused(page), "Спросить");
  await page.keyboard.press("c");
  // Neither a, b nor the closing Escape was heard below; c is, as it was pressed after the dialog
  // had gone.
  assert.deepEqual(await page.evaluate(() => [answers, heardBelow]), [[false], ["c"]]);

  // The button sits in the top left corner, so the second click falls where the veil of the new
  // dialog already lies. It must not count as a press beside the dialog, which would add a second
  // answer.
  await page.mouse.dblclick(20, 15);
  await page.waitForSelector(".dialog:focus-within");
  assert.equal(await page.evaluate(() => answers.length), 1, "a double click opens it like a single one");
});

test("Escape closes one layer at a time, however long it is held", async (context) => {
  const page = await openScreen(context);
  await openQuestion(page);
  await page.evaluate(() => {
    // Opens a layer above the dialog that closes itself on Escape. The callback may name
    // closeMenu, because no key can arrive before openKeyLayer has returned.
    const closeMenu = ui.openKeyLayer((event) => {
      if (event.key === "Escape") closeMenu();
      return event.key === "Escape";
    });
  });
  await page.keyboard.press("Escape");
  assert.deepEqual(await page.evaluate(() => answers), [], "the menu over the dialog goes first");
  await page.keyboard.down("Escape");
  // A repeat of the held key. The dialog has just been answered, but the repeat must not slip
  // through to the screen below.
  await page.keyboard.down("Escape");
  await page.keyboard.up("Escape");
  assert.deepEqual(await page.evaluate(() => [answers, heardBelow]), [[false], []]);
  await page.waitForSelector(".dialog-layer", { state: "detached" });
  await page.keyboard.press("Escape");
  assert.deepEqual(await page.evaluate(() => heardBelow), ["Escape"]);
});

test("a newer question answers the older with no, and leads back to where the first was asked", async (context) => {
  const page = await openScreen(context);
  await openQuestion(page);
  // The dialog covers the button, so the click is sent from the script instead of the mouse.
  await page.evaluate(() => document.getElementById("ask")?.click());
  await page.waitForFunction(() => document.querySelectorAll(".dialog-layer").length === 1);
  assert.deepEqual(await page.evaluate(() => answers), [false]);
  // Closing the older question must not give scrolling back while the newer one is still open.
  assert.equal(await page.evaluate(() => getComputedStyle(document.documentElement).overflowY), "hidden");

  // In a window of 600 by 600 this is the middle, where the dialog itself is; the press at 5, 5
  // further down hits the veil and answers no.
  await page.mouse.click(300, 300);
  assert.deepEqual(await page.evaluate(() => answers), [false], "a press on the dialog is not beside it");
  await page.mouse.click(5, 5);
  await page.waitForSelector(".dialog-layer", { state: "detached" });
  assert.deepEqual(await page.evaluate(() => answers), [false, false]);
  assert.equal(await focused(page), "Спросить");
  assert.equal(await page.evaluate(() => getComputedStyle(document.documentElement).overflowY), "visible");
});

test("a dialog is gone when its closing ends, also for who closes it again meanwhile", async (context) => {
  const page = await openScreen(context);
  const isGone = await page.evaluate(async () => {
    const dialog = document.createElement("div");
    const close = ui.openModal({ dialog, onDismiss: () => {} });
    await new Promise(requestAnimationFrame);
    // Lets the opening animation finish, so that what follows concerns the closing alone.
    await Promise.all(document.getAnimations().map((animation) => animation.finished));
    // The first closing is left running on purpose. The second call must wait for the same end,
    // and not resolve while the dialog is still in the document.
    void close();
    await close();
    return !dialog.isConnected;
  });
  assert.equal(isGone, true);
});

async function openScreen(context: TestContext): Promise<Page> {
  const { page } = await openPieces(context, { viewport: { width: 600, height: 600 } });
  await page.evaluate(() => {
    globalThis.heardBelow = [];
    globalThis.answers = [];
    const ask = ui.createButton("button", "Спросить");
    ask.id = "ask";
    ask.addEventListener("click", async () => {
      answers.push(await ui.showConfirmDialog({ cancelLabel: "Нет", confirmLabel: "Да" }));
    });
    document.body.replaceChildren(ask);
    document.addEventListener("keydown", (event) => heardBelow.push(event.key));
  });
  return page;
}

/**
 * Focuses the button first, since that is where the focus should return later. Space clicks a
 * button on release, so no held key reaches the new dialog; its keydown was heard on the screen,
 * and the log is emptied of it.
 */
async function openQuestion(page: Page): Promise<void> {
  await page.focus("#ask");
  await page.keyboard.press("Space");
  await page.waitForSelector(".dialog:focus-within");
  await page.evaluate(() => heardBelow.splice(0));
}

function focused(page: Page): Promise<string | null> {
  return page.evaluate(() => document.activeElement?.textContent ?? null);
}
