/*
 * Shows notifications and toasts in a real page and checks their text, how long they stay, how
 * many are kept, and where the focus is after one is closed.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { openPieces } from "../pieces.ts";

test("notifications show what they are given as text, and go when it is time", async (context) => {
  const { page } = await openPieces(context);
  await page.evaluate(() => {
    ui.showNotification({ title: "Короткое", duration: 50 });
    // A duration of 0 keeps the notification until it is closed by hand. The title looks like
    // markup, so reading it back unchanged proves that it was set as text.
    ui.showNotification({ type: "error", title: "<img src=x>", message: "Папка не найдена", duration: 0 });
  });
  await page.getByText("Короткое").waitFor({ state: "detached" });
  const kept = page.getByRole("alert");
  assert.equal(await kept.locator(".notification-title").textContent(), "<img src=x>");

  await page.evaluate(() => document.body.appendChild(document.createElement("input")).focus());
  const closeButton = kept.getByRole("button", { name: "Закрыть уведомление" });
  await closeButton.click();
  await kept.waitFor({ state: "detached" });
  assert.equal(await page.evaluate(() => document.activeElement?.tagName), "INPUT", "the user types on");

  await page.evaluate(() => void ui.showNotification({ type: "error", title: "Ещё одно", duration: 0 }));
  // press focuses the close button before the key is sent, so the focus really leaves the input.
  // When the button disappears, the focus must go back there and not fall to the body.
  await closeButton.press("Enter");
  await kept.waitFor({ state: "detached" });
  assert.equal(await page.evaluate(() => document.activeElement?.tagName), "INPUT", "by keyboard too");
});

test("of many toasts the newest four are left", async (context) => {
  const { page } = await openPieces(context);
  await page.evaluate(() => {
    // A minute is far longer than the test, so only the limit can remove a toast: the fifth pushes
    // out "1".
    for (const text of ["1", "2", "3", "4"]) ui.notify(text, { duration: 60_000 });
    ui.notify("<b>5</b>", { tone: "error", icon: "!", duration: 60_000 });
  });
  assert.deepEqual(await page.locator(".notification-message").allTextContents(), ["2", "3", "4", "<b>5</b>"]);
});
