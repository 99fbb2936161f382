/** Where a moved task is to stand among the others: the server is told its neighbours, and finds the same rank. */

import { isPlainObject } from "../../../model/json.ts";
import type { MoveTaskPayload } from "../../../model/tasks/api.ts";
import {
  findInsertionIndex,
  findMoveRank,
  getTasksByStatus,
  type Neighbours,
  type PlacementProblem,
} from "../../../model/tasks/order.ts";
import { refusal } from "../api-error.ts";
import type { TaskSnapshot } from "../snapshot.ts";

/** Which tasks the moved one is to stand between; with neither named it goes to the end. */
export type Placement = Partial<Pick<MoveTaskPayload, "beforeTaskId" | "afterTaskId">>;

/** Without a place of its own (not explicit) the task goes to the end. */
export interface MovePlacement extends Neighbours {
  explicit: boolean;
}

export function normalizeMovePlacement(value: unknown): MovePlacement {
  const isExplicit =
    isPlainObject(value) && (Object.hasOwn(value, "beforeTaskId") || Object.hasOwn(value, "afterTaskId"));
  if (!isExplicit) return { explicit: false, beforeTaskId: null, afterTaskId: null };
  return {
    explicit: true,
    beforeTaskId: normalizePlacementTaskId(value.beforeTaskId, "beforeTaskId"),
    afterTaskId: normalizePlacementTaskId(value.afterTaskId, "afterTaskId"),
  };
}

/** True when the task would stay between the neighbours that it has. */
export function isMoveNoop(
  snapshot: TaskSnapshot,
  taskId: string,
  targetStatusId: string,
  placementValue: unknown = {},
): boolean {
  const placement = normalizeMovePlacement(placementValue);
  const tasks = getTasksByStatus(snapshot, targetStatusId);
  const index = tasks.findIndex((task) => task.id === taskId);
  if (!placement.explicit || index === -1) return false;
  const place = findInsertionIndex(tasks.toSpliced(index, 1), placement);
  return typeof place === "number" ? place === index : refusePlacement(place, targetStatusId, placement);
}

/** In a working copy: where there is no room, the other tasks of the status are renumbered. */
export function calculateMoveRank(
  draft: TaskSnapshot,
  taskId: string,
  targetStatusId: string,
  placement: MovePlacement,
): number {
  const place = findMoveRank(draft, taskId, targetStatusId, placement);
  return "rank" in place ? place.rank : refusePlacement(place.problem, targetStatusId, placement);
}

function normalizePlacementTaskId(value: unknown, field: string): string | null {
  if (value === undefined || value === null) return null;
  if (typeof value === "string" && value.trim() !== "") return value;
  throw refusal("TASK_MOVE_ANCHOR_INVALID", `${field} должен содержать Task ID.`, { field });
}

function refusePlacement(
  problem: PlacementProblem,
  targetStatusId: string,
  { beforeTaskId, afterTaskId }: Neighbours,
): never {
  const refusals: Record<PlacementProblem, [code: string, message: string, details: object]> = {
    before_not_found: [
      "TASK_MOVE_ANCHOR_INVALID",
      "beforeTaskId не найден в целевом статусе.",
      { beforeTaskId, targetStatusId },
    ],
    after_not_found: [
      "TASK_MOVE_ANCHOR_INVALID",
      "afterTaskId не найден в целевом статусе.",
      { afterTaskId, targetStatusId },
    ],
    not_adjacent: [
      "TASK_MOVE_ANCHORS_CONFLICT",
      "beforeTaskId и afterTaskId должны быть соседними опорными элементами.",
      { beforeTaskId, afterTaskId },
    ],
    no_room: ["TASK_RANK_EXHAUSTED", "Не удалось вычислить порядок перемещения task.", { targetStatusId }],
  };
  throw refusal(...refusals[problem]);
}
