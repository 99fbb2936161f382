/*
 * Creates three mascots, two of them with the same scope, and checks that each mask has its own id
 * and is referred to by it. With a shared id, url(#…) would find the first such mask in the
 * document.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { openPieces } from "../pieces.ts";

test("every copy of the hedgehog has ids of its own, and refers to them", async (context) => {
  const { page } = await openPieces(context);
  const copies = await page.evaluate(() =>
    ["kanban", "kanban", "Доска"].map((scope) => {
      const copy = ui.headerKit.createMascot({ scope });
      return [
        copy?.dataset.tqMascotScope,
        copy?.querySelector("mask")?.id,
        copy?.querySelector("[mask]")?.getAttribute("mask"),
      ];
    }),
  );
  // The number goes on across scopes. The Cyrillic scope stays in the data attribute, while the id
  // takes "header" instead.
  assert.deepEqual(copies, [
    ["kanban", "tq-kanban-1-quillet-moon", "url(#tq-kanban-1-quillet-moon)"],
    ["kanban", "tq-kanban-2-quillet-moon", "url(#tq-kanban-2-quillet-moon)"],
    ["Доска", "tq-header-3-quillet-moon", "url(#tq-header-3-quillet-moon)"],
  ]);
});
