import assert from "node:assert/strict";
import http from "node:http";
import type { AddressInfo } from "node:net";
import test from "node:test";
import type { Route } from "playwright-core";
import { holdRequest } from "../browser.ts";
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
  await page.locator(".link-button img").nth(7).waitFor(); // or some of these requests would be counted, too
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

  // Whoever presses on an icon just when another takes its place still opens the link.
  await page.context().route("https://0.example/", (route) => route.fulfill({ body: "ok" }));
  const { x = 0, y = 0 } = (await page.locator(".link-button-icon").first().boundingBox()) ?? {};
  await page.mouse.move(x + 9, y + 9);
  await page.mouse.down();
  sitesAnswer = true;
  for (const route of waiting) await route.fallback();
  await page.locator(".link-button img").nth(7).waitFor();
  const opened = page.context().waitForEvent("page");
  await page.mouse.up();
  await (await opened).waitForURL("https://0.example/");
});

test("a picture that would take long to draw is no icon", async (context) => {
  const links = [1024, 1025].map((size) => ({ label: `${size}`, type: "url", value: `https://${size}.example` }));
  const { page } = await openDashboard(context, { workspaces: [{ title: "Работа", blocks: [{ links }] }] });
  await page.route("**/api/favicon?*", (route) => {
    const [, size] = /(\d+)\.example/.exec(route.request().url()) ?? [];
    const body = `<svg xmlns="http://www.w3.org/2000/svg" width="9" height="${size}"/>`;
    return route.fulfill({ contentType: "image/svg+xml", body });
  });
  await page.reload();
  await page.locator(".link-button img").waitFor();
  await page.locator(".link-button-icon-loading").waitFor({ state: "detached" });
  assert.deepEqual(await page.locator(".link-button:has(img) .link-button-text").allInnerTexts(), ["1024"]);
});

test("all icons are refreshed, however long the links; the sites don't learn where the page lies", async (context) => {
  const site = http.createServer((request, response) => {
    if (request.url === "/favicon.ico") response.setHeader("Content-Type", "image/svg+xml").end("<svg/>");
    else response.end(`Referer: ${request.headers.referer}`);
  });
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  context.after(() => site.close().closeAllConnections());
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
  const links = Array.from({ length: 10 }, (_, index) => {
    return { label: `Схема ${index}`, type: "url", value: `${address}/#${index}${"x".repeat(12_000)}` };
  });
  const { page } = await openDashboard(context, { workspaces: [{ title: "Работа", blocks: [{ links }] }] });
  const finishRefresh = await holdRequest(page, "**/api/favicon/refresh");
  await page.click("#refreshFaviconsButton");
  await page.getByText("Схема 0").hover();
  await page.mouse.down();
  const refreshed = page.waitForResponse("**/api/favicon/refresh");
  await finishRefresh();
  await (await refreshed).finished();
  const opened = page.context().waitForEvent("page");
  await page.mouse.up(); // on a link that has yet to be drawn anew
  await page.getByText("иконки 1/1").waitFor();
  assert.equal(await (await opened).locator("body").innerText(), "Referer: undefined");
});
