/** The order of the tasks inside a status, and the rank that puts a task between two others. */

import type { TaskRecord, TaskState } from "./state.ts";

/** The distance between neighbours: room for about ten moves into the same gap. */
export const TASK_RANK_STEP = 1000;

type TaskList = Pick<TaskState, "tasks">;

/** Where a moved task is to stand: the task that follows it, the one that precedes it, or neither for the end. */
export interface Neighbours {
  beforeTaskId: string | null;
  afterTaskId: string | null;
}

export type PlacementProblem = "before_not_found" | "after_not_found" | "not_adjacent" | "no_room";

export function compareTasks(left: TaskRecord, right: TaskRecord): number {
  return rankOf(left) - rankOf(right) || (Number(left.number) || 0) - (Number(right.number) || 0);
}

export function getTasksByStatus(
  { tasks }: TaskList,
  statusId: string,
  excludedTaskId: string | null = null,
): TaskRecord[] {
  return tasks.filter((task) => task.statusId === statusId && task.id !== excludedTaskId).sort(compareTasks);
}

/** The rank behind every task of the status. */
export function getEndRank(state: TaskList, statusId: string, excludedTaskId: string | null = null): number {
  return rankBehind(getTasksByStatus(state, statusId, excludedTaskId));
}

/**
 * Spaces the tasks of a status evenly again. Nothing else of them changes: they were not edited. They give way to
 * copies, as the page still shows the old ones.
 */
export function normalizeStatusTaskRanks(
  state: TaskList,
  statusId: string,
  excludedTaskId: string | null = null,
): void {
  const ordered = getTasksByStatus(state, statusId, excludedTaskId);
  const ranks = new Map(ordered.map((task, index) => [task, (index + 1) * TASK_RANK_STEP]));
  state.tasks = state.tasks.map((task) => {
    const rank = ranks.get(task) ?? task.rank;
    return rank === task.rank ? task : { ...task, rank };
  });
}

/** The rank between the given neighbours. Where there is no room left, the other tasks of the status are renumbered. */
export function findMoveRank(
  state: TaskList,
  taskId: string,
  targetStatusId: string,
  neighbours: Neighbours,
): { rank: number } | { problem: PlacementProblem } {
  const others = getTasksByStatus(state, targetStatusId, taskId);
  const place = findInsertionIndex(others, neighbours);
  if (typeof place !== "number") return { problem: place };
  if (neighbours.beforeTaskId === null && neighbours.afterTaskId === null) return { rank: rankBehind(others) };

  let rank = rankAt(others, place);
  if (rank === null) {
    normalizeStatusTaskRanks(state, targetStatusId, taskId);
    rank = rankAt(getTasksByStatus(state, targetStatusId, taskId), place);
  }
  return rank === null ? { problem: "no_room" } : { rank };
}

/** The index at which the moved task enters the ordered others. */
export function findInsertionIndex(
  others: TaskRecord[],
  { beforeTaskId, afterTaskId }: Neighbours,
): number | Exclude<PlacementProblem, "no_room"> {
  const beforeIndex = others.findIndex((task) => task.id === beforeTaskId);
  const afterIndex = others.findIndex((task) => task.id === afterTaskId);
  if (beforeTaskId !== null && beforeIndex === -1) return "before_not_found";
  if (afterTaskId !== null && afterIndex === -1) return "after_not_found";
  if (beforeTaskId === null) return afterTaskId === null ? others.length : afterIndex + 1;
  if (afterTaskId !== null && afterIndex + 1 !== beforeIndex) return "not_adjacent";
  return beforeIndex;
}

/** The middle of the gap, or null when no whole number lies inside it. */
function rankAt(others: TaskRecord[], index: number): number | null {
  const previous = others[index - 1];
  const next = others[index];
  const lower = previous ? rankOf(previous) : 0;
  const upper = next ? rankOf(next) : lower + 2 * TASK_RANK_STEP;
  const middle = Math.floor((lower + upper) / 2);
  return middle > lower && middle < upper ? middle : null;
}

function rankBehind(tasks: TaskRecord[]): number {
  const last = tasks.at(-1);
  return last ? rankOf(last) + TASK_RANK_STEP : TASK_RANK_STEP;
}

/** Tasks without a usable rank come last. */
function rankOf({ rank }: TaskRecord): number {
  const value = Number(rank);
  return Number.isFinite(value) ? value : Number.MAX_SAFE_INTEGER;
}
