/*
 * Turns a plain details element into a menu and follows the focus through it by keyboard, then
 * closes it by a click outside.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { openPieces } from "../pieces.ts";

test("a menu is walked through by arrow keys, and Escape leads back to what opened it", async (context) => {
  const { page } = await openPieces(context);
  await page.evaluate(() => {
    document.body.innerHTML =
      "<details><summary>Статус</summary><button>Пауза</button><button>Идея</button></details><button>Рядом</button>";
    const menu = document.querySelector("details");
    if (menu) ui.turnIntoMenu(menu);
  });
  const isOpen = () => page.evaluate(() => document.querySelector("details")?.open);
  await page.focus("summary");
  await page.keyboard.press("Enter");
  await page.waitForSelector("details[open]");
  const walk: (string | null | undefined)[] = [];
  // The focus starts on the summary. The third ArrowDown stays on the last button, as the walk
  // does not wrap, and Escape both closes the menu and returns the focus.
  for (const key of ["ArrowDown", "ArrowDown", "ArrowDown", "ArrowUp", "Escape"]) {
    await page.keyboard.press(key);
    walk.push(await page.evaluate(() => document.activeElement?.textContent));
  }
  assert.deepEqual(walk, ["Пауза", "Идея", "Идея", "Пауза", "Статус"]);
  assert.equal(await isOpen(), false);

  // The first click opens the menu again, so that the second, on a button outside it, has
  // something to close.
  await page.click("summary");
  await page.click("text=Рядом");
  assert.equal(await isOpen(), false);
});
