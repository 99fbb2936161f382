/**
 * What the board shows of a state: its columns, and in each the tasks that the query lets through, in order. The query of
 * the store is a clean one; the functions that begin with `select` take any.
 */

import { toLocalDateOnly } from "../../../model/tasks/dates.ts";
import type { StatusRecord, TaskRecord } from "../../../model/tasks/state.ts";
import { getBoardStatuses, type TaskSnapshot } from "../snapshot.ts";
import { isResultFilteringActive, isTemporarySortActive, normalizeQueryState, type QueryState } from "./query-state.ts";
import { createTaskFilter } from "./task-filter.ts";
import { sortTasks } from "./task-order.ts";

export interface BoardColumn {
  status: StatusRecord;
  tasks: TaskRecord[];
}

export interface BoardResultSummary {
  visibleCount: number;
  totalCount: number;
  hiddenCount: number;
  statusCount: number;
  filtering: boolean;
  temporarySort: boolean;
}

/** A column that stayed as it was is the known one, so that it need not be drawn again. */
export function arrangeColumns(
  snapshot: TaskSnapshot,
  query: QueryState,
  dateOnly: string,
  known: BoardColumn[] = [],
): BoardColumn[] {
  const isVisible = createTaskFilter(snapshot, query, dateOnly);
  const visible = snapshot.tasks.filter(isVisible);
  return selectBoardStatuses(snapshot, query).map((status) => {
    const inStatus = visible.filter(({ statusId }) => statusId === status.id);
    const tasks = sortTasks(inStatus, query.sort, snapshot, dateOnly);
    return known.find((column) => column.status === status && hasSameItems(column.tasks, tasks)) ?? { status, tasks };
  });
}

export function summarizeColumns(
  snapshot: TaskSnapshot,
  query: QueryState,
  columns: BoardColumn[],
): BoardResultSummary {
  const boardIds = new Set(getBoardStatuses(snapshot).map(({ id }) => id));
  const visibleCount = columns.reduce((count, { tasks }) => count + tasks.length, 0);
  const totalCount = snapshot.tasks.filter(({ statusId }) => boardIds.has(statusId)).length;
  return {
    visibleCount,
    totalCount,
    hiddenCount: totalCount - visibleCount,
    statusCount: columns.length,
    filtering: isResultFilteringActive(query),
    temporarySort: isTemporarySortActive(query),
  };
}

export function selectBoardStatuses(snapshot: TaskSnapshot, query: QueryState): StatusRecord[] {
  const { statusIds } = normalizeQueryState(query, snapshot).filters;
  return getBoardStatuses(snapshot).filter(({ id }) => statusIds.length === 0 || statusIds.includes(id));
}

/** Also for a status that is no column. */
export function selectTasksForStatus(
  snapshot: TaskSnapshot,
  statusId: string,
  givenQuery: QueryState,
  dateOnly = toLocalDateOnly(),
): TaskRecord[] {
  const query = normalizeQueryState(givenQuery, snapshot);
  const isVisible = createTaskFilter(snapshot, query, dateOnly);
  const tasks = snapshot.tasks.filter((task) => task.statusId === statusId && isVisible(task));
  return sortTasks(tasks, query.sort, snapshot, dateOnly);
}

export function selectBoardResultSummary(
  snapshot: TaskSnapshot,
  givenQuery: QueryState,
  dateOnly = toLocalDateOnly(),
): BoardResultSummary {
  const query = normalizeQueryState(givenQuery, snapshot);
  return summarizeColumns(snapshot, query, arrangeColumns(snapshot, query, dateOnly));
}

export function hasSameItems(left: unknown[], right: unknown[]): boolean {
  return left.length === right.length && left.every((item, index) => item === right[index]);
}
