import assert from "node:assert/strict";
import test from "node:test";
import { startProgram } from "../../src/program.ts";
import { openPage } from "../browser.ts";

test("the user's emoji have colours, whatever fonts the system has", async (context) => {
  const program = await startProgram();
  context.after(program.stop);
  const { page } = await openPage(context, program.url);
  await page.waitForSelector("#grid .card");
  const colourful = await page.evaluate(async () => {
    const style = getComputedStyle(document.body);
    const font = `32px ${style.getPropertyValue("--font-emoji")}`;
    const signs = ["🚀", "🌙", "🏠", "☁️", "🇷🇺", "👩‍💻"];
    await document.fonts.load(font, signs.join(""));
    return signs.filter((sign) => {
      const canvas = new OffscreenCanvas(48, 48);
      const drawing = canvas.getContext("2d") as OffscreenCanvasRenderingContext2D;
      drawing.font = font;
      drawing.fillText(sign, 4, 36);
      const { data } = drawing.getImageData(0, 0, 48, 48);
      return data.some((value, index) => index % 4 === 0 && value !== data[index + 2]);
    });
  });
  assert.deepEqual(colourful, ["🚀", "🌙", "🏠", "☁️", "🇷🇺", "👩‍💻"]);
});
