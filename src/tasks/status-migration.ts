/** What a status must settle before it goes: its roles in the settings and its tasks. */

import { placeTask, touchTask } from "../../model/tasks/moves.ts";
import { getEndRank, getTasksByStatus, TASK_RANK_STEP } from "../../model/tasks/order.ts";
import { DATE_FIELDS, type StatusRecord, type TaskRecord, type TaskState } from "../../model/tasks/state.ts";
import { assertEnabledTargetStatus, requireString, serviceError } from "./input.ts";

/** Readies a status for being switched off; answers how many tasks left it. */
export function vacateStatus(
  state: TaskState,
  { id: statusId }: StatusRecord,
  targetId: unknown,
  timestamp: string,
): number {
  assertStatusNotUsedBySettings(state, statusId);
  const taskCount = getTasksByStatus(state, statusId).length;
  if (taskCount === 0) return 0;
  if (targetId === undefined) {
    const message = "Непустой status требует migrationTargetStatusId.";
    serviceError(message, "STATUS_HAS_TASKS", { statusId, taskCount }, 409);
  }
  const target = assertWorkingMigrationTarget(state, targetId, "migrationTargetStatusId", statusId);
  return migrateTasksBetweenStatuses(state, statusId, target, timestamp);
}

export function assertStatusNotUsedBySettings({ settings }: TaskState, statusId: string): void {
  const usages = DATE_FIELDS.filter((name) => settings.dateFields[name].milestoneStatusId === statusId).map(
    (name) => `dateFields.${name}.milestoneStatusId`,
  );
  if (settings.defaultStatusId === statusId) usages.unshift("defaultStatusId");
  if (usages.length === 0) return;
  const message = "Status используется в настройках. Сначала выберите замену.";
  serviceError(message, "STATUS_IN_USE_BY_SETTINGS", { statusId, usages }, 409);
}

export function assertWorkingMigrationTarget(
  state: TaskState,
  value: unknown,
  fieldName: string,
  sourceId: string,
): StatusRecord {
  const targetStatusId = requireString(value, fieldName, { required: true });
  if (targetStatusId === sourceId) {
    const message = "Migration target должен отличаться от исходного status.";
    serviceError(message, "STATUS_MIGRATION_TARGET_INVALID", { statusId: sourceId, targetStatusId }, 422);
  }
  return assertEnabledTargetStatus(state, targetStatusId, { allowDone: false });
}

export function migrateTasksBetweenStatuses(
  state: TaskState,
  sourceId: string,
  target: StatusRecord,
  timestamp: string,
): number {
  return appendTasks(state, getTasksByStatus(state, sourceId), target, timestamp);
}

/** Puts the tasks behind those of the target, in their order. */
export function appendTasks(state: TaskState, tasks: TaskRecord[], target: StatusRecord, timestamp: string): number {
  const firstRank = getEndRank(state, target.id);
  for (const [index, task] of tasks.entries()) {
    placeTask(task, target, firstRank + index * TASK_RANK_STEP, timestamp);
  }
  return tasks.length;
}

/** A task in Trash must be able to return when the status that it came from is gone. */
export function redirectTrashedTasks(
  state: TaskState,
  goneIds: Set<string>,
  targetId: string,
  timestamp: string,
): void {
  for (const task of state.tasks) {
    if (task.previousStatusId === null || !goneIds.has(task.previousStatusId)) continue;
    task.previousStatusId = targetId;
    touchTask(task, timestamp);
  }
}
