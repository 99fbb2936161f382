/*
 * Loads the start page, collects the scripts and styles the browser asked for, and adds up their
 * compressed sizes.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { gzipSync } from "node:zlib";
import { startProgram } from "../src/program.ts";
import { openPage } from "./browser.ts";

test("the page starts with less than 150 KiB of scripts and styles", async (t) => {
  const { page } = await openPage(t, "about:blank"); // first, so that it closes before its server ends
  const { url, stop } = await startProgram();
  t.after(stop);
  await page.goto(url);
  const loaded = await page.evaluate(() => performance.getEntriesByType("resource").map(({ name }) => name));
  const own = loaded.filter((address) => /\.(js|css)$/.test(address));
  // Fetches each one again and compresses it here, so the sum does not depend on how the server
  // sends it.
  const sizes = await Promise.all(
    own.map(async (address) => gzipSync(await (await fetch(address)).arrayBuffer()).length),
  );
  const total = sizes.reduce((sum, size) => sum + size, 0);
  // At least three files must be found, or an empty list would pass with a total of 0.
  assert.ok(own.length >= 3 && total < 150 * 1024, `${total} bytes, compressed: ${own}`);
});
