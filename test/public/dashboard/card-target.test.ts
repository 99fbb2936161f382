import assert from "node:assert/strict";
import test from "node:test";
import { getProjectCardTargetIndex } from "../../../public/dashboard/cards/card-target.ts";

const slot = (left: number, width: number) => ({ left, top: 0, width, height: 300 });

test("a dragged card takes a place when the pointer is well inside it, or much nearer to it", () => {
  const wide = [slot(0, 400), slot(1000, 400)];
  const narrow = [slot(330, 80), slot(410, 80)];
  const cases = [
    { slots: wide, x: 1024, target: 1, why: "24 px inside" },
    { slots: narrow, x: 417, target: 0, why: "7 px inside a narrow place" },
    { slots: narrow, x: 418, target: 1, why: "8 px inside a narrow place" },
    { slots: wide, x: 735, target: 0, why: "70 px nearer to the other place" },
    { slots: wide, x: 737, target: 1, why: "74 px nearer to the other place" },
  ];
  for (const { slots, x, target, why } of cases) {
    assert.equal(getProjectCardTargetIndex(slots, 0, x, 150), target, why);
  }
});
