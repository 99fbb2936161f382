import assert from "node:assert/strict";
import test from "node:test";
import { startProgram } from "../../src/program.ts";
import { openPage } from "../browser.ts";

test("theme and display mode are remembered when the program starts on another port", async (context) => {
  const programs = await Promise.all([startProgram(), startProgram()]);
  for (const program of programs) context.after(program.stop);
  const { page } = await openPage(context, programs[0].url);
  await page.click("#themeLightButton");
  await page.getByText("Светлая тема включена").waitFor();
  await page.click("#displayModeLarge");

  await page.goto(programs[1].url);
  await page.waitForSelector("#grid .card");
  assert.equal(await page.locator('[data-theme="light"] .display-large').count(), 1);

  // Another day the first port is free again: what its storage remembers is out of date.
  await page.click("#themeDarkButton");
  await page.goto(programs[0].url);
  await page.waitForSelector("#grid .card");
  assert.equal(await page.locator('[data-theme="dark"] .display-large').count(), 1);
});
