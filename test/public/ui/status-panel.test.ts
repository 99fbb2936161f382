/*
 * Builds status panels from plain data and reads back their role, tone, buttons and values, then
 * redraws one through the slots to see that its details remain open.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { openPieces } from "../pieces.ts";

test("a status panel says how urgent it is, and offers only what leads somewhere", async (context) => {
  const { page } = await openPieces(context);
  const panels = await page.evaluate(() =>
    ["blocked", "warning", "toString"].map((kind) => {
      const panel = ui.createStatusPanel({
        kind,
        title: "<b>Итог</b>",
        metrics: [
          ["Создано", 0],
          ["Пропущено", null],
        ],
        actions: [{ label: "Дальше", onClick() {} }, { label: "Никуда" }, { onClick() {} }],
      });
      const buttons = [...panel.querySelectorAll("button")].map(({ textContent }) => textContent);
      const values = [...panel.querySelectorAll("dd")].map(({ textContent }) => textContent);
      return [panel.role, panel.dataset.tone, panel.querySelector("strong")?.textContent, ...buttons, ...values];
    }),
  );
  assert.deepEqual(panels, [
    ["alert", "red", "<b>Итог</b>", "Дальше", "0", "—"],
    ["status", "amber", "<b>Итог</b>", "Дальше", "0", "—"],
    ["status", undefined, "<b>Итог</b>", "Дальше", "0", "—"],
  ]);
});

test("details that were opened stay open when they are drawn anew", async (context) => {
  const { page } = await openPieces(context);
  const isOpen = await page.evaluate(() => {
    document.body.innerHTML = '<div id="grid"></div>';
    // The changed data makes the slot draw the panel anew: the code goes from C1 to C2. The second
    // round finds it open because the first one opened it, and that state must be back by the time
    // drawSlots returns.
    return [1, 2].map((data) => {
      ui.drawSlots("grid", [{ key: "panel", data, draw: () => ui.createStatusPanel({ technicalCode: `C${data}` }) }]);
      const details = document.querySelector("details") as HTMLDetailsElement;
      const wasOpen = details.open;
      details.open = true;
      return [wasOpen, details.querySelector("code")?.textContent];
    });
  });
  assert.deepEqual(isOpen, [
    [false, "C1"],
    [true, "C2"],
  ]);
});
