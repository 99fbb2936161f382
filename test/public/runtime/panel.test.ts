import assert from "node:assert/strict";
import test from "node:test";
import { openDashboard } from "../dashboard/dashboard.ts";

test("while nobody knows whether the data may be changed, the page behind the notice can't be used", async (context) => {
  const { page, errors } = await openDashboard(context, { workspaces: [{ title: "Работа" }, { title: "Дом" }] });
  const refusal = { ok: false, error: { code: "RECOVERY_GATE_BLOCKED", message: "Закрыто" } };
  await page.route("**/api/config", (route) => route.fulfill({ status: 503, json: refusal }));
  await page.route("**/api/health", (route) => route.abort());
  await page.click('[aria-label="Открыть workspace: Дом"]');
  const retry = page.getByRole("button", { name: "Проверить снова" });
  await retry.waitFor();

  for (const key of ["Tab", "Tab", "Shift+Tab"]) {
    await page.keyboard.press(key);
    assert.equal(await page.evaluate(() => document.activeElement?.closest("#dashboardScreen") ?? null), null);
  }
  await assert.rejects(page.click("#editModeToggle", { timeout: 300 }));

  await page.unroute("**/api/config");
  await page.unroute("**/api/health");
  await retry.click();
  await page.click("#editModeToggle");
  await page.waitForSelector(".edit-mode");
  assert.match(errors.splice(0).join(), /503/);
});
