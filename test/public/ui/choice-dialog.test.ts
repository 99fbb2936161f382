/*
 * Drives the choice and confirm dialogs in a real page with held and fresh key presses. One click
 * handler asks two questions in turn, and the page's global picked gets both answers together, so
 * the test can tell that neither was given too early. Questions replaced or closed from outside
 * come last.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { openPieces } from "../pieces.ts";

declare global {
  var picked: unknown[];
}

test("a dialog of choices answers with the one taken, and no held key answers it", async (context) => {
  const { page } = await openPieces(context);
  await page.evaluate(() => {
    globalThis.picked = [];
    const ask = ui.createButton("button", "Удалить");
    ask.addEventListener("click", async () => {
      const choices = [
        { value: 1, label: "Недоступно", disabled: true },
        { value: 3, label: "Навсегда" },
      ];
      const answer = await ui.choose({ choices, text: "Вернуть будет нельзя." });
      // The arguments are awaited before push runs, so picked stays empty until the second
      // question is answered too.
      picked.push(answer, await ui.confirm({ confirmLabel: "Точно", danger: true }));
    });
    document.body.replaceChildren(ask);
    ask.focus();
  });
  const readPicked = () => page.evaluate(() => picked);

  await page.keyboard.down("Enter");
  await page.waitForSelector("[data-dialog-value='3']:focus");
  await page.getByRole("dialog", { description: "Вернуть будет нельзя." }).waitFor();
  // Enter is still down here, so this is only a repeat. The press after the release takes 3, which
  // comes back as the string "3".
  await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  await page.keyboard.down("Enter");
  await page.waitForSelector(".tasks-dialog-cancel:focus");
  await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  await page.focus("[data-dialog-value=confirm]");
  assert.deepEqual(await readPicked(), []);
  await page.keyboard.press("Space");
  assert.deepEqual(await readPicked(), ["3", true]);
  assert.equal(await page.evaluate(() => document.activeElement?.textContent), "Удалить");

  const replaced = page.evaluate(() => ui.choose({}));
  // The second question settles the first with null, and is itself settled by closeQuestion.
  await page.evaluate(() => void ui.choose({}).then((answer) => picked.push(answer)));
  assert.equal(await replaced, null);
  await page.evaluate(() => ui.closeQuestion("later"));
  assert.deepEqual((await readPicked()).at(-1), "later");
});
