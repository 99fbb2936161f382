/** The orders in which the board can show the tasks of a column. */

import { ATTENTION_ORDER, collectTaskAttentionReasons, PRIORITY_ORDER } from "../../../model/tasks/attention.ts";
import { toLocalDateOnly } from "../../../model/tasks/dates.ts";
import { compareTasks as compareManual } from "../../../model/tasks/order.ts";
import { getStatusMap } from "../../../model/tasks/selectors.ts";
import type { BoardSort, DateField, StatusRecord, TaskRecord } from "../../../model/tasks/state.ts";
import { EMPTY_SNAPSHOT, type TaskSnapshot } from "../snapshot.ts";
import { getKnownPriority } from "./task-filter.ts";

interface Day {
  snapshot: TaskSnapshot;
  statuses: ReadonlyMap<string, StatusRecord>;
  dateOnly: string;
}

/** What each sort looks at, smaller first. Tasks that are equal in it, or have nothing of it, keep their manual order. */
const SORT_KEYS: Record<BoardSort, (task: TaskRecord, day: Day) => number> = {
  manual: () => 0,
  priority: weighPriority,
  startDate: (task) => readDate(task, "startDate"),
  dueDate: (task) => readDate(task, "dueDate"),
  releaseDate: (task) => readDate(task, "releaseDate"),
  updated: ({ updatedAt }) => -(Date.parse(updatedAt) || Number.NEGATIVE_INFINITY),
  overdue: weighOverdue,
};

/** Sorts many tasks, looking at each only once. */
export function sortTasks(
  tasks: TaskRecord[],
  sort: BoardSort,
  snapshot: TaskSnapshot,
  dateOnly: string,
): TaskRecord[] {
  if (sort === "manual") return tasks.sort(compareManual);
  const day = { snapshot, statuses: getStatusMap(snapshot), dateOnly };
  const keys = new Map(tasks.map((task) => [task, SORT_KEYS[sort](task, day)]));
  return tasks.sort((left, right) => compareKeys(keys.get(left), keys.get(right)) || compareManual(left, right));
}

export function compareTasks(
  left: TaskRecord,
  right: TaskRecord,
  sort: BoardSort = "manual",
  snapshot: TaskSnapshot = EMPTY_SNAPSHOT,
  dateOnly = toLocalDateOnly(),
): number {
  const day = { snapshot, statuses: getStatusMap(snapshot), dateOnly };
  const readKey = SORT_KEYS[sort] ?? SORT_KEYS.manual;
  return compareKeys(readKey(left, day), readKey(right, day)) || compareManual(left, right);
}

export function compareOverdueFirst(
  left: TaskRecord,
  right: TaskRecord,
  snapshot: TaskSnapshot,
  dateOnly?: string,
): number {
  return compareTasks(left, right, "overdue", snapshot, dateOnly);
}

/** Keys may be infinite, and the difference of two infinite ones is no number. */
function compareKeys(left = 0, right = 0): number {
  return left === right ? 0 : left - right;
}

function weighPriority(task: TaskRecord): number {
  return PRIORITY_ORDER[getKnownPriority(task)] ?? 0;
}

function readDate({ dates }: TaskRecord, fieldName: DateField): number {
  const date = dates[fieldName];
  return date && /^\d{4}-\d\d-\d\d$/.test(date) ? Number(date.replaceAll("-", "")) : Number.POSITIVE_INFINITY;
}

/** By priority, then by the gravest reason. */
function weighOverdue(task: TaskRecord, { snapshot, statuses, dateOnly }: Day): number {
  const [reason] = collectTaskAttentionReasons(snapshot, task, dateOnly, statuses).overdue;
  return reason ? weighPriority(task) * 10 + ATTENTION_ORDER[reason.code] : Number.POSITIVE_INFINITY;
}
