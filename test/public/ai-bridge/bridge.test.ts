import assert from "node:assert/strict";
import test from "node:test";
import type { AiBridge } from "../../../public/ai-bridge/bridge.ts";
import { holdRequest } from "../browser.ts";
import { openDashboard } from "../dashboard/dashboard.ts";

declare global {
  /** The AI bridge, inside the page. */
  var TamselAiBridge: AiBridge;
}

const OVERVIEW = "**/api/ai-bridge/overview";

test("a failed start of the AI bridge can be repeated, and left without an alarm", async (context) => {
  const { page, errors } = await openDashboard(context);
  await page.route(OVERVIEW, (route) => route.fulfill({ status: 500, json: { ok: false, error: { code: "BROKEN" } } }));
  await page.click("#aiBridgeLauncher");
  await page.getByRole("alert").getByText("BROKEN").waitFor({ state: "attached" });
  await page.unroute(OVERVIEW);
  await page.getByRole("button", { name: "Повторить загрузку" }).click();
  await page.getByRole("button", { name: "Начать с задач" }).waitFor();
  assert.equal(errors.splice(0).length, 1, "the refusal");

  await page.keyboard.press("Escape");
  const letGo = await holdRequest(page, OVERVIEW);
  await page.click("#aiBridgeLauncher");
  await page.getByText("Подготавливаем AI Bridge").waitFor();
  await page.keyboard.press("Escape");
  const answered = page.waitForResponse(OVERVIEW);
  await letGo();
  await answered;
  await page.waitForFunction(() => document.activeElement?.id === "aiBridgeLauncher");
  assert.equal(await page.getByText("AI Bridge недоступен").count(), 0);
});

test("while an import is being applied nobody can leave its screen", async (context) => {
  const { page } = await openDashboard(context);
  await page.click("#aiBridgeLauncher");
  await page.getByRole("button", { name: "Начать с задач" }).click();
  await page.evaluate(() => TamselAiBridge.applies.setApplyBusy("task-import", true));
  await page.keyboard.press("Escape");
  const isLocked = () =>
    page.locator("#aiBridgeScreen").evaluate((screen: HTMLElement) => {
      const ways = [...screen.querySelectorAll<HTMLButtonElement>("header .button, .bridge-rail button")];
      return !screen.hidden && ways.length === 4 && ways.every((way) => way.disabled);
    });
  assert.ok(await isLocked());
  await page.evaluate(() => TamselAiBridge.applies.setApplyBusy("task-import", false));
  assert.ok(!(await isLocked()));
  await page.getByRole("button", { name: "К выбору направления" }).click();
  await page.waitForFunction(() => document.activeElement?.textContent === "Начать с задач");
});

test("with large letters a step is led to, not left below the window", async (context) => {
  const { page } = await openDashboard(context, {}, { viewport: { width: 720, height: 450 } });
  await page.click("#aiBridgeLauncher");
  await page.getByRole("button", { name: "Начать с задач" }).click();
  const step = page.getByRole("region", { name: "Подготовить запрос для задач", exact: true });
  await step.and(page.locator(":focus")).waitFor();
  assert.ok(await step.evaluate((element) => element.getBoundingClientRect().top < window.innerHeight / 3));
});
