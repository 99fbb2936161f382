/** Where on the grid a dragged card belongs. */

export interface CardSlot {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** How far the pointer goes into a place to count as inside it, at most. */
const PROJECT_CARD_SLOT_INSET_PX = 24;
/** How much nearer another place has to be, so that the card does not jump to and fro between two. */
const PROJECT_CARD_REORDER_HYSTERESIS_PX = 72;

/** The position for the card now at `currentIndex`, with the pointer at x and y. */
export function getProjectCardTargetIndex(slots: CardSlot[], currentIndex: number, x: number, y: number): number {
  const hovered = slots.findIndex(
    ({ left, top, width, height }) => isDeepInside(x, left, width) && isDeepInside(y, top, height),
  );
  if (hovered >= 0) return hovered;

  const distances = slots.map(({ left, top, width, height }) => Math.hypot(x - left - width / 2, y - top - height / 2));
  const shortest = Math.min(...distances);
  const isWorthMoving = shortest + PROJECT_CARD_REORDER_HYSTERESIS_PX < (distances[currentIndex] ?? Infinity);
  return isWorthMoving ? distances.indexOf(shortest) : currentIndex;
}

function isDeepInside(position: number, start: number, size: number): boolean {
  const inset = Math.min(PROJECT_CARD_SLOT_INSET_PX, Math.max(8, size * 0.08));
  return position >= start + inset && position <= start + size - inset;
}
