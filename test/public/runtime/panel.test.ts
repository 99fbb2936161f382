import assert from "node:assert/strict";
import test from "node:test";
import type { Runtime } from "../../../public/runtime/runtime.ts";
import { openDashboard } from "../dashboard/dashboard.ts";

declare const TamselRuntime: Runtime;

test("while nobody knows whether the data may be changed, the page behind the notice can't be used", async (context) => {
  const { page, errors } = await openDashboard(context, { workspaces: [{ title: "Работа" }] });
  const retry = page.getByRole("button", { name: "Проверить снова" });
  const note = page.getByRole("dialog");
  await page.getByRole("button", { name: "Добавить заметку карточки" }).last().click();
  await note.waitFor();
  await page.route("**/api/health", (route) => route.abort());
  await page.evaluate(() => TamselRuntime.handleApiError({ code: "RECOVERY_GATE_BLOCKED" }));
  await retry.and(page.locator(":focus")).waitFor();

  for (const key of ["Tab", "Tab", "Shift+Tab"]) {
    await page.keyboard.press(key);
    assert.equal(await page.evaluate(() => document.activeElement?.closest("#dashboardScreen, .dialog-layer")), null);
  }
  await retry.click(); // in front of the note
  await page.getByText("Повторяем проверку Quillet").waitFor();
  await assert.rejects(note.getByRole("button", { name: "Отмена" }).click({ timeout: 300 }));

  await page.unroute("**/api/health");
  await note.getByRole("button", { name: "Отмена" }).click();
  await page.click("#editModeToggle");
  await page.waitForSelector(".edit-mode");
  assert.match(errors.splice(0).join(), /ERR_FAILED/);
});

test("whoever was writing on the board when it had to close comes back to their words", async (context) => {
  const { page, errors } = await openDashboard(context);
  await page.getByRole("button", { name: "Новый task" }).click();
  const title = page.getByRole("textbox", { name: "Название" });
  await title.fill("Начатая мысль");
  await page.route("**/api/health", (route) => route.abort());
  await page.evaluate(() => TamselRuntime.handleApiError({ code: "RECOVERY_GATE_BLOCKED" }));
  const retry = page.getByRole("button", { name: "Проверить снова" });
  await retry.waitFor();
  await page.unroute("**/api/health");
  await retry.click();
  await title.waitFor();
  assert.equal(await title.inputValue(), "Начатая мысль");
  assert.match(errors.splice(0).join(), /ERR_FAILED/);
});
