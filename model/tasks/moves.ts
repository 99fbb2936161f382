/** What changes on a task or a status that moves; the page shows it before the server has answered. */

import { getEndRank } from "./order.ts";
import type { StatusRecord, TaskRecord, TaskSettings, TaskState } from "./state.ts";

/** Puts the task into a working status or Done. Inside its own status only the rank changes. */
export function placeTask(task: TaskRecord, target: StatusRecord, rank: number, timestamp: string): void {
  const entersStatus = task.statusId !== target.id;
  task.statusId = target.id;
  task.rank = rank;
  touchTask(task, timestamp);
  if (!entersStatus) return;
  task.statusChangedAt = timestamp;
  task.completedAt = target.terminalType === "done" ? timestamp : null;
  task.previousStatusId = null;
  task.trashedAt = null;
}

export function putIntoTrash(
  state: Pick<TaskState, "tasks">,
  task: TaskRecord,
  trashStatusId: string,
  timestamp: string,
): void {
  task.previousStatusId = task.statusId;
  task.statusId = trashStatusId;
  task.rank = getEndRank(state, trashStatusId, task.id);
  touchTask(task, timestamp);
  task.statusChangedAt = timestamp;
  task.completedAt = null;
  task.trashedAt = timestamp;
}

/** With the clock set back, a change counts as made when the task was: an earlier time would make the task invalid. */
export function touchTask(task: TaskRecord, timestamp: string): void {
  task.updatedAt = timestamp < task.createdAt ? task.createdAt : timestamp;
}

/** Leaves room between neighbouring columns for new ones. */
export function spaceStatuses(statuses: StatusRecord[]): void {
  for (const [index, status] of statuses.entries()) status.position = (index + 1) * 100;
}

/** The status to which a task returns from Trash: the one it left, if it still takes tasks, else the default one. */
export function findRestoreTarget(
  { statuses, settings }: Pick<TaskState, "statuses"> & { settings: Partial<TaskSettings> },
  task: TaskRecord,
): StatusRecord | null {
  const previous = statuses.find((status) => status.id === task.previousStatusId);
  if (previous?.enabled && previous.terminalType === null) return previous;
  return statuses.find((status) => status.id === settings.defaultStatusId) ?? null;
}
