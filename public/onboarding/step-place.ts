/** Where the frame and the card of a step stand in the window; all numbers are pixels from its upper left corner. */

import type { Placement } from "./registry.ts";

export interface Size {
  width: number;
  height: number;
}

export interface Box extends Size {
  left: number;
  top: number;
}

type Side = Exclude<Placement, "auto">;

const MARGIN = 10;
const GAP = 16;
const SIDES: readonly Side[] = ["bottom", "top", "right", "left"];

/** The frame around a target, which never reaches the edges of the window. */
export function frameTarget(target: Box, padding: number, viewport: Size): Box {
  const fit = (length: number, available: number) =>
    Math.max(1, Math.min(length + 2 * padding, available - 2 * MARGIN));
  return {
    left: Math.max(MARGIN, target.left - padding),
    top: Math.max(MARGIN, target.top - padding),
    width: fit(target.width, viewport.width),
    height: fit(target.height, viewport.height),
  };
}

/** Puts the card on the wished side of its target, or else on the first that has room. */
export function placeCard(target: Box, card: Size, placement: Placement, viewport: Size) {
  const right = viewport.width - card.width - MARGIN;
  const bottom = viewport.height - card.height - MARGIN;
  const wished = placement === "auto" ? SIDES : [placement, ...SIDES];
  const places = wished.map((side) => ({ side, ...standBeside(target, card, side) }));
  const free = places.find(({ left, top }) => left >= MARGIN && left <= right && top >= MARGIN && top <= bottom);
  const { left, top } = free ?? standBeside(target, card, "bottom");
  return {
    side: free?.side ?? "fallback",
    left: Math.max(MARGIN, Math.min(left, right)),
    top: Math.max(MARGIN, Math.min(top, bottom)),
  };
}

function standBeside(target: Box, card: Size, side: Side): Pick<Box, "left" | "top"> {
  const centred = {
    left: target.left + (target.width - card.width) / 2,
    top: target.top + (target.height - card.height) / 2,
  };
  switch (side) {
    case "bottom":
      return { ...centred, top: target.top + target.height + GAP };
    case "top":
      return { ...centred, top: target.top - card.height - GAP };
    case "right":
      return { ...centred, left: target.left + target.width + GAP };
    case "left":
      return { ...centred, left: target.left - card.width - GAP };
  }
}
