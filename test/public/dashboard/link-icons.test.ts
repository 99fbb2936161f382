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
  await page.route("**/api/favicon?*", (route) => void waiting.push(route));
  await page.reload();
  await page.locator('.link-button [data-icon="globe"]').nth(7).waitFor();
  assert.ok(waiting.length > 0 && waiting.length < CONNECTIONS);

  for (const route of waiting) await route.fallback();
  await page.unroute("**/api/favicon?*");
  await page.locator(".link-button img").nth(7).waitFor();
});
