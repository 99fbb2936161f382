/*
 * Checks how repeated clicks are told apart when each click changes what lies under the pointer.
 * One test removes rows from a list, where fast clicks should mostly count; the other swaps a
 * button for a dangerous one, where the second click of a pair must not.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { openPieces } from "../pieces.ts";

declare global {
  var deletions: number;
}

test("whoever ticks off a list misses one row at full speed, and none at a slower one", async (context) => {
  const { page } = await openPieces(context);
  const buttons = page.getByText("Готово");
  for (const [delay, missed] of [
    [0, 1],
    [160, 0],
  ]) {
    await page.evaluate(() => {
      document.body.innerHTML = "<button>Готово</button>".repeat(5);
      // Each removed row lets the next one move up under the resting pointer. Five clicks on five
      // rows would leave none, so the count that remains is the number of ignored clicks.
      document.body.onclick = ({ target }) => (target as Element).closest("button")?.remove();
    });
    await buttons.first().hover();
    await buttons.first().click({ clickCount: 5, delay });
    assert.equal(await buttons.count(), missed);
  }
});

test("the second press of a double click, even a slow one, does nothing to what has come in place of the first", async (context) => {
  const { page } = await openPieces(context);
  await page.evaluate(() => {
    globalThis.deletions = 0;
    document.body.innerHTML = "<button>Изменить</button>";
    document.querySelector("button")?.addEventListener("click", () => {
      document.body.innerHTML = "<button class='delete-button'>Удалить</button><input>";
      document.querySelector("button")?.addEventListener("click", () => (deletions += 1));
      document.querySelector("input")?.focus();
    });
  });
  // The first click puts Удалить where Изменить was, so the second lands on it. It may neither
  // delete nor take the focus from the input.
  await page.getByText("Изменить").dblclick({ delay: 160 });
  assert.deepEqual(await page.evaluate(() => [deletions, document.activeElement?.tagName]), [0, "INPUT"]);
  // A separate click on the same button counts, so the button was not simply dead.
  await page.getByText("Удалить").click();
  assert.equal(await page.evaluate(() => deletions), 1);
});
