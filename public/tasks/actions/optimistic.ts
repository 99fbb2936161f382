/** Changes as they are shown before the server has answered, made in a working copy of the snapshot. */

import { cloneJson, isPlainObject, type JsonObject } from "../../../model/json.ts";
import type { SettingsPatch, UpdateStatusPayload, UpdateTaskPayload } from "../../../model/tasks/api.ts";
import { findRestoreTarget, placeTask, putIntoTrash, spaceStatuses, touchTask } from "../../../model/tasks/moves.ts";
import { getEndRank } from "../../../model/tasks/order.ts";
import { getTerminalStatus } from "../../../model/tasks/selectors.ts";
import type { StatusRecord, TaskRecord } from "../../../model/tasks/state.ts";
import { refusal } from "../api-error.ts";
import { editRecord, getWorkingStatuses, type TaskSnapshot } from "../snapshot.ts";
import { calculateMoveRank, normalizeMovePlacement } from "./placement.ts";

export function updateOptimisticMove(
  draft: TaskSnapshot,
  taskId: string,
  targetStatusId: string,
  placementValue: unknown = {},
): void {
  const placement = normalizeMovePlacement(placementValue);
  const task = editRecord(draft.tasks, taskId);
  const target = draft.statuses.find((status) => status.id === targetStatusId);
  if (!task || !target || target.enabled === false) {
    throw refusal("TASK_MOVE_TARGET_MISSING", "Task или целевой статус не найдены.");
  }
  if (target.terminalType === "trash") {
    throw refusal("TASK_TRASH_ENDPOINT_REQUIRED", "Для перемещения в Trash используется отдельная команда.");
  }
  placeTask(task, target, calculateMoveRank(draft, taskId, targetStatusId, placement), now());
}

export function updateOptimisticTrash(draft: TaskSnapshot, taskId: string): void {
  const task = editRecord(draft.tasks, taskId);
  const trash = getTerminalStatus(draft, "trash");
  if (!task || !trash) throw refusal("TASK_TRASH_TARGET_MISSING", "Task или статус Trash не найдены.");
  putIntoTrash(draft, task, trash.id, now());
}

export function updateOptimisticRestore(draft: TaskSnapshot, taskId: string): void {
  const task = editRecord(draft.tasks, taskId);
  const target = task && getRestoreTarget(task, draft);
  if (!target) throw refusal("TASK_RESTORE_TARGET_MISSING", "Не найден статус для восстановления Task.");
  placeTask(task, target, getEndRank(draft, target.id, taskId), now());
}

function getRestoreTarget(task: TaskRecord, snapshot: TaskSnapshot): StatusRecord | null {
  return findRestoreTarget(snapshot, task) ?? getWorkingStatuses(snapshot)[0] ?? null;
}

export function applyOptimisticTaskPatch(draft: TaskSnapshot, taskId: string, patch: UpdateTaskPayload): void {
  const task = editRecord(draft.tasks, taskId);
  if (!task) throw refusal("TASK_NOT_FOUND", "Task для редактирования не найден.", { taskId });
  const { dates, ...fields } = cloneJson(patch);
  Object.assign(task, fields, { dates: { ...task.dates, ...dates } });
  touchTask(task, now());
}

export function applyOptimisticSettingsPatch(draft: TaskSnapshot, patch: SettingsPatch): void {
  draft.settings = mergeMembers({ ...draft.settings }, { ...patch });
}

/** Switching a status off, and what else moves tasks, is seen only when it is done. */
export function applyOptimisticStatusPatch(draft: TaskSnapshot, statusId: string, patch: UpdateStatusPayload): void {
  const { migrationTargetStatusId, workflowSettingsPatch, ...fields } = cloneJson(patch);
  if (fields.enabled === false || migrationTargetStatusId !== undefined || workflowSettingsPatch !== undefined) return;
  Object.assign(editRecord(draft.statuses, statusId) ?? {}, fields);
}

/** The working statuses in the given order, then Done and Trash. */
export function applyOptimisticStatusOrder(draft: TaskSnapshot, orderedStatusIds: string[]): void {
  const terminalIds = (["done", "trash"] as const).map((type) => getTerminalStatus(draft, type)?.id ?? "");
  spaceStatuses([...orderedStatusIds, ...terminalIds].flatMap((id) => editRecord(draft.statuses, id) ?? []));
  draft.statuses.sort((left, right) => left.position - right.position);
}

/** What the patch names takes the place of the old value, member by member. */
function mergeMembers(current: JsonObject, patch: JsonObject): JsonObject {
  const merged = { ...current };
  for (const [name, value] of Object.entries(patch)) {
    const before = merged[name];
    merged[name] = isPlainObject(before) && isPlainObject(value) ? mergeMembers(before, value) : (value ?? before);
  }
  return merged;
}

function now(): string {
  return new Date().toISOString();
}
