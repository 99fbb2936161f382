/*
 * Runs two programs at once and takes one page back and forth between them. Another port is
 * another origin with local storage of its own, so the choices have to be carried over in some
 * other way.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { startProgram } from "../../src/program.ts";
import { openDashboard } from "../dashboard/dashboard.ts";

test("theme and display mode are remembered when the program starts on another port", async (context) => {
  const { page, program } = await openDashboard(context);
  const another = await startProgram();
  context.after(another.stop);
  await page.click("#themeLightButton");
  await page.getByText("Светлая тема включена").waitFor();
  await page.click("#displayModeLarge");

  await page.goto(another.url);
  await page.waitForSelector("#grid .card");
  assert.equal(await page.locator('[data-theme="light"] .display-large').count(), 1);

  // Another day the first port is free again: what its storage remembers is out of date.
  await page.click("#themeDarkButton");
  await page.goto(program.url);
  await page.waitForSelector("#grid .card");
  // Only the theme was changed on the second port; the large display still comes from the first.
  // The first port's own storage last saw the light theme, and must not win.
  assert.equal(await page.locator('[data-theme="dark"] .display-large').count(), 1);
});
