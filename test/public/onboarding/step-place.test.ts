import assert from "node:assert/strict";
import test from "node:test";
import { frameTarget, placeCard } from "../../../public/onboarding/step-place.ts";

const WINDOW = { width: 1000, height: 800 };
const CARD = { width: 360, height: 200 };
const box = (left: number, top: number, width: number, height: number) => ({ left, top, width, height });

test("a card stands on the wished side, on the first with room, or inside the window", () => {
  const middle = box(400, 350, 200, 100);
  const cases = [
    [middle, "auto", { side: "bottom", left: 320, top: 466 }],
    [middle, "left", { side: "left", left: 24, top: 300 }],
    [box(100, 350, 200, 100), "left", { side: "bottom", left: 20, top: 466 }],
    [box(400, 650, 200, 100), "bottom", { side: "top", left: 320, top: 434 }],
    [box(0, 0, 1000, 800), "right", { side: "fallback", left: 320, top: 590 }],
  ] as const;
  for (const [target, wish, place] of cases) assert.deepEqual(placeCard(target, CARD, wish, WINDOW), place);
});

test("the frame leaves the edges of the window free", () => {
  assert.deepEqual(frameTarget(box(100, 100, 50, 20), 8, WINDOW), box(92, 92, 66, 36));
  assert.deepEqual(frameTarget(box(0, -50, 1000, 2000), 8, WINDOW), box(10, 10, 980, 780));
});
