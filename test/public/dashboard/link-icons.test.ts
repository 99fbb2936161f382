import assert from "node:assert/strict";
import test from "node:test";
import type { Route } from "playwright-core";
import { openDashboard } from "./dashboard.ts";

/** As many requests as a browser sends to one server at a time. */
const CONNECTIONS = 6;

test("icons of sites that answer slowly leave room for a save, and appear when they come", async (context) => {
  const links = Array.from({ length: 8 }, (_, index) => ({
    label: "a",
    type: "url",
    value: `https://${index}.example`,
  }));
  const { page } = await openDashboard(context, { workspaces: [{ title: "Работа", blocks: [{ links }] }] });
  const waiting: Route[] = [];
  let sitesAnswer = false;
  await page.route("**/api/favicon?*", (route) => (sitesAnswer ? route.fallback() : void waiting.push(route)));
  // The page gives up an icon that takes too long: here time stands still.
  await page.clock.install();
  await page.clock.pauseAt(Date.now() + 60_000);
  const asked = page.waitForRequest("**/api/favicon?*");
  await page.reload();
  await asked;
  await page.locator('.link-button [data-icon="globe"]').nth(7).waitFor();
  assert.ok(waiting.length < CONNECTIONS);

  sitesAnswer = true;
  for (const route of waiting) await route.fallback();
  await page.locator(".link-button img").nth(7).waitFor();
});
