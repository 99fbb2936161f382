/** Where on the board a dragged card would land. */

import type { Placement } from "../actions/placement.ts";
import type { DndMode } from "../query/query-state.ts";

/** How far beside the board and beside a column the pointer still finds it. */
const REACH = 56;

/** The column under the pointer or close to it, if it takes tasks. */
export function findDropColumn(root: HTMLElement, x: number, y: number): HTMLElement | null {
  const hit = document.elementFromPoint(x, y)?.closest<HTMLElement>(DROP_COLUMN);
  if (hit && root.contains(hit)) return hit;

  const board = root.querySelector(".tasks-kanban-scroll")?.getBoundingClientRect();
  if (!board || y < board.top || y > board.bottom || x < board.left - REACH || x > board.right + REACH) return null;
  let nearest: { column: HTMLElement; distance: number } | null = null;
  for (const column of root.querySelectorAll<HTMLElement>(DROP_COLUMN)) {
    const { left, right } = column.getBoundingClientRect();
    const distance = Math.max(left - x, x - right, 0);
    if (distance <= REACH && distance < (nearest?.distance ?? Infinity)) nearest = { column, distance };
  }
  return nearest?.column ?? null;
}

const DROP_COLUMN = ".tasks-kanban-column[data-task-drop-enabled='true']";

/** How many of the cards, which stand in their order, lie with their middle above the pointer. */
export function findInsertionIndex(cards: HTMLElement[], y: number): number {
  let low = 0;
  let high = cards.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    const { top, height } = (cards[middle] as HTMLElement).getBoundingClientRect();
    if (top + height / 2 > y) high = middle;
    else low = middle + 1;
  }
  return low;
}

/**
 * The tasks that the moved one is to stand between. Filtered ones may lie unseen between two cards, so only one is named
 * then; under a temporary sort none, as no place is meant.
 */
export function describePlacement(taskIds: string[], index: number, mode: DndMode): Placement {
  if (mode === "sorted") return {};
  const beforeTaskId = taskIds[index] ?? null;
  const isBothSided = mode === "manual" || beforeTaskId === null;
  return { beforeTaskId, afterTaskId: isBothSided ? (taskIds[index - 1] ?? null) : null };
}
