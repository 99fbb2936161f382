/*
 * Opens the dashboard with reduced motion asked for, then changes the theme and reveals the start
 * screen.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { openDashboard } from "../dashboard/dashboard.ts";

test("whoever wants no motion sees neither a veil over new colours nor a flash of what is soon over", async (context) => {
  const { page } = await openDashboard(context, {}, { reducedMotion: "reduce" });
  const seen = await page.evaluate(() => {
    const read = (selector: string) => getComputedStyle(document.querySelector(selector) as Element);
    document.querySelector<HTMLElement>("#themeLightButton")?.click();
    document.querySelector("#runtimeScreen")?.removeAttribute("hidden");
    // Both styles are read in the same task as the changes, before time can pass: the veil must be
    // clear at once, and the screen still hidden although its hidden attribute is gone.
    return { veil: read(".theme-backdrop").opacity, start: read("#runtimeScreen").visibility };
  });
  assert.deepEqual(seen, { veil: "0", start: "hidden" });
});
