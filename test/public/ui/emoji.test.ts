/*
 * Draws each emoji on a canvas of its own with the page's emoji font and keeps those that come out
 * in colour; all six must be kept.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { openDashboard } from "../dashboard/dashboard.ts";

test("the user's emoji have colours, whatever fonts the system has", async (context) => {
  const { page } = await openDashboard(context);
  const colourful = await page.evaluate(async () => {
    const style = getComputedStyle(document.body);
    const font = `32px ${style.getPropertyValue("--font-emoji")}`;
    const signs = ["🚀", "🌙", "🏠", "☁️", "🇷🇺", "👩‍💻"];
    // A canvas does not wait for a web font, so the faces that cover these signs are loaded first.
    await document.fonts.load(font, signs.join(""));
    return signs.filter((sign) => {
      const canvas = new OffscreenCanvas(48, 48);
      const drawing = canvas.getContext("2d") as OffscreenCanvasRenderingContext2D;
      drawing.font = font;
      drawing.fillText(sign, 4, 36);
      const { data } = drawing.getImageData(0, 0, 48, 48);
      // Pixels are red, green, blue, alpha in turn. A sign drawn in the default black has equal
      // red and blue everywhere, so one difference proves colour.
      return data.some((value, index) => index % 4 === 0 && value !== data[index + 2]);
    });
  });
  assert.deepEqual(colourful, ["🚀", "🌙", "🏠", "☁️", "🇷🇺", "👩‍💻"]);
});
