/** The rules for what a request brings: each answers the value to store or refuses. */

import { CodedError } from "../../model/coded-error.ts";
import { isPlainObject, type JsonObject } from "../../model/json.ts";
import { findDatesOutOfOrder } from "../../model/tasks/dates.ts";
import { isValidDateOnly } from "../../model/tasks/forms.ts";
import { findMoveRank, type Neighbours, type PlacementProblem } from "../../model/tasks/order.ts";
import {
  DATE_FIELDS,
  type DateField,
  PRIORITIES,
  PROJECT_COLORS,
  type Priority,
  type ProjectColor,
  type StatusRecord,
  type TaskDates,
  type TaskRecord,
  type TaskState,
} from "../../model/tasks/state.ts";
import { createIdentifier } from "../storage/identifiers.ts";

/** Answers the current time, or anything that a date can be made of. */
export type Clock = () => Date | string | number;

export class TaskServiceError extends CodedError {
  static override readonly statusCode = 400;
}

export function serviceError(message: string, code: string, details?: unknown, statusCode?: number): never {
  throw new TaskServiceError(code, message, details, statusCode);
}

export const createTaskId = () => createIdentifier("task");
export const createAttachmentId = () => createIdentifier("attachment");
export const createStatusId = () => createIdentifier("status");

export function nowIso(now: Clock): string {
  const moment = new Date(now());
  if (Number.isNaN(moment.getTime())) {
    serviceError("Backend clock returned an invalid timestamp.", "TASK_CLOCK_INVALID", null, 500);
  }
  return moment.toISOString();
}

export function assertObject(value: unknown, code = "TASK_PAYLOAD_INVALID"): asserts value is JsonObject {
  if (!isPlainObject(value)) serviceError("Request body должен быть JSON-объектом.", code);
}

export function assertAllowedFields(record: JsonObject, allowed: readonly string[], code: string): void {
  const fields = Object.keys(record).filter((name) => !allowed.includes(name));
  if (fields.length > 0) serviceError(`Неподдерживаемые поля: ${fields.join(", ")}.`, code, { fields });
}

export function requireString(
  value: unknown,
  fieldName: string,
  { required = false, maxLength = Number.POSITIVE_INFINITY } = {},
): string {
  if (typeof value !== "string") {
    serviceError(`Поле ${fieldName} должно быть строкой.`, "TASK_FIELD_INVALID", { fieldName }, 422);
  }
  const text = value.trim();
  if (required && text === "") {
    serviceError(`Поле ${fieldName} обязательно.`, "TASK_FIELD_REQUIRED", { fieldName }, 422);
  }
  if (text.length > maxLength) {
    const details = { fieldName, maxLength };
    serviceError(`Поле ${fieldName} превышает допустимую длину.`, "TASK_FIELD_TOO_LONG", details, 422);
  }
  return text;
}

export function getTaskOrThrow({ tasks }: Pick<TaskState, "tasks">, taskId: string): TaskRecord {
  const task = tasks.find(({ id }) => id === taskId);
  return task ?? serviceError(`Task ${taskId} не найден.`, "TASK_NOT_FOUND", { taskId }, 404);
}

export function getStatusOrThrow({ statuses }: Pick<TaskState, "statuses">, statusId: string): StatusRecord {
  const status = statuses.find(({ id }) => id === statusId);
  return status ?? serviceError(`Status ${statusId} не найден.`, "STATUS_NOT_FOUND", { statusId }, 404);
}

export function assertEnabledTargetStatus(state: TaskState, statusId: string, { allowDone = true } = {}): StatusRecord {
  const status = getStatusOrThrow(state, statusId);
  if (!status.enabled) serviceError(`Status ${statusId} выключен.`, "STATUS_DISABLED", { statusId }, 422);
  if (status.terminalType === "trash") {
    const message = "Для перемещения в Trash используйте отдельную операцию.";
    serviceError(message, "TASK_TRASH_ENDPOINT_REQUIRED", { statusId }, 422);
  }
  if (status.terminalType === "done" && !allowDone) {
    serviceError("Done нельзя использовать в этой операции.", "STATUS_TARGET_INVALID", { statusId }, 422);
  }
  return status;
}

export function normalizePriority(value: unknown, fallback?: Priority): Priority {
  const given = value === undefined ? fallback : value;
  const text = typeof given === "string" ? given.trim() : null;
  const priority = PRIORITIES.find((known) => known === text);
  return priority ?? serviceError("Неизвестный priority.", "TASK_PRIORITY_INVALID", { priority: given }, 422);
}

export function normalizeProjectColor(value: unknown): ProjectColor {
  const text = requireString(value, "color", { required: true });
  const color = PROJECT_COLORS.find((known) => known === text);
  if (color) return color;
  const details = { color: text, allowedColors: PROJECT_COLORS };
  return serviceError("Неизвестный Task Tracker project color.", "TASK_PROJECT_COLOR_INVALID", details, 422);
}

/** Repeats are dropped; whether the projects exist is judged elsewhere. */
export function normalizeProjectIdsInput(value: unknown = []): string[] {
  if (!Array.isArray(value)) serviceError("projectIds должен быть массивом.", "TASK_PROJECT_IDS_INVALID", null, 422);
  return [...new Set(value.map((entry) => requireString(entry, "projectIds[]", { required: true })))];
}

/** The given dates laid over the current ones: an absent date stays, null clears it. */
export function normalizeDatesInput(
  value: unknown,
  current: TaskDates = { startDate: null, dueDate: null, releaseDate: null },
): TaskDates {
  if (value === undefined) return { ...current };
  if (!isPlainObject(value)) serviceError("dates должен быть объектом.", "TASK_DATES_INVALID", null, 422);
  assertAllowedFields(value, DATE_FIELDS, "TASK_DATES_FIELD_FORBIDDEN");
  const dates = { ...current };
  for (const fieldName of DATE_FIELDS) {
    if (value[fieldName] !== undefined) dates[fieldName] = normalizeDateValue(value[fieldName], fieldName);
  }
  if (findDatesOutOfOrder(dates)) {
    const message = "Порядок дат должен быть Start Date ≤ Due Date ≤ Release Date.";
    serviceError(message, "INVALID_DATE_ORDER", { dates }, 422);
  }
  return dates;
}

/** The rank between the neighbours that the request names; it may renumber the other tasks of the status. */
export function calculateMoveRank(
  state: TaskState,
  taskId: string,
  targetStatusId: string,
  neighbours: Neighbours,
): number {
  const place = findMoveRank(state, taskId, targetStatusId, neighbours);
  return "rank" in place ? place.rank : refusePlacement(place.problem, targetStatusId, neighbours);
}

function normalizeDateValue(value: unknown, fieldName: DateField): string | null {
  if (value === null) return null;
  const date = requireString(value, `dates.${fieldName}`, { required: true });
  if (isValidDateOnly(date)) return date;
  const message = `Поле dates.${fieldName} должно иметь формат YYYY-MM-DD.`;
  return serviceError(message, "TASK_DATE_INVALID", { fieldName, value }, 422);
}

function refusePlacement(
  problem: PlacementProblem,
  targetStatusId: string,
  { beforeTaskId, afterTaskId }: Neighbours,
): never {
  switch (problem) {
    case "before_not_found": {
      const message = "beforeTaskId не найден в целевом status.";
      return serviceError(message, "TASK_MOVE_ANCHOR_INVALID", { beforeTaskId, targetStatusId }, 422);
    }
    case "after_not_found": {
      const message = "afterTaskId не найден в целевом status.";
      return serviceError(message, "TASK_MOVE_ANCHOR_INVALID", { afterTaskId, targetStatusId }, 422);
    }
    case "not_adjacent": {
      const message = "beforeTaskId и afterTaskId должны быть соседними anchors.";
      return serviceError(message, "TASK_MOVE_ANCHORS_CONFLICT", { beforeTaskId, afterTaskId }, 422);
    }
    case "no_room":
      return serviceError("Не удалось вычислить rank для task move.", "TASK_RANK_EXHAUSTED", { targetStatusId }, 500);
  }
}
