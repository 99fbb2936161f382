/** The rules for tasks with their dates and attachments. */

import { isValidCardId } from "../dashboard.ts";
import { isPlainObject } from "../json.ts";
import { findDatesOutOfOrder } from "./dates.ts";
import {
  ATTACHMENT_ID_PATTERN,
  isValidDateOnly,
  isValidIsoTimestamp,
  MAX_TITLE_LENGTH,
  TASK_ID_PATTERN,
} from "./forms.ts";
import { getMaxTaskNumber } from "./selectors.ts";
import {
  ATTACHMENT_TYPES,
  type AttachmentRecord,
  DATE_FIELDS,
  PRIORITIES,
  type StatusRecord,
  type TaskRecord,
  type TaskSettings,
  type TaskState,
} from "./state.ts";
import { refuse } from "./validation-error.ts";

/** The known tasks have passed their own rules under the same statuses and settings. */
export function validateTasks(state: TaskState, statuses: Map<string, StatusRecord>, known: Set<TaskRecord>): void {
  const ids = new Set<string>();
  const numbers = new Set<number>();
  state.tasks.forEach((task, index) => {
    if (!isPlainObject(task)) refuse("TASK_RECORD_INVALID", "Task должен быть объектом.", { index });
    const { id, number } = task;
    const isKnown = known.has(task);
    if (!isKnown && (typeof id !== "string" || !TASK_ID_PATTERN.test(id))) {
      refuse("TASK_ID_INVALID", "Task содержит некорректный ID.", { index, id });
    }
    if (ids.has(id)) refuse("TASK_ID_DUPLICATE", `Повторяющийся task ID: ${id}`, { id });
    ids.add(id);
    if (!Number.isInteger(number) || number < 1) {
      refuse("TASK_NUMBER_INVALID", `Task ${id} содержит некорректный number.`, { taskId: id, number });
    }
    if (numbers.has(number)) refuse("TASK_NUMBER_DUPLICATE", `Повторяющийся TASK number: ${number}`, { number });
    numbers.add(number);
    if (isKnown) return;
    validateFields(task, statuses);
    validateTimestamps(task);
    validateTerminalState(task, state.settings);
  });
  const { nextTaskNumber } = state;
  const maxTaskNumber = getMaxTaskNumber(state);
  if (nextTaskNumber <= maxTaskNumber) {
    const message = "nextTaskNumber должен быть больше всех существующих TASK numbers.";
    refuse("TASKS_NEXT_NUMBER_CONFLICT", message, { nextTaskNumber, maxTaskNumber });
  }
}

function validateFields(task: TaskRecord, statuses: Map<string, StatusRecord>): void {
  const { id: taskId, title, statusId, priority, dates, rank, previousStatusId } = task;
  if (typeof title !== "string" || title === "" || title.length > MAX_TITLE_LENGTH) {
    refuse("TASK_TITLE_INVALID", `Task ${taskId} содержит некорректный title.`, { taskId });
  }
  if (typeof task.description !== "string") {
    refuse("TASK_DESCRIPTION_INVALID", `Task ${taskId} содержит некорректный description.`, { taskId });
  }
  if (!statuses.has(statusId)) {
    const message = `Task ${taskId} ссылается на неизвестный status.`;
    refuse("TASK_STATUS_REFERENCE_INVALID", message, { taskId, statusId });
  }
  if (!PRIORITIES.includes(priority)) {
    refuse("TASK_PRIORITY_INVALID", `Task ${taskId} содержит неизвестный priority.`, { taskId, priority });
  }
  validateProjectIds(task);
  if (!isPlainObject(dates)) refuse("TASK_DATES_INVALID", `Task ${taskId} dates должен быть объектом.`, { taskId });
  validateDateSequence(task);
  if (!Number.isFinite(rank) || rank <= 0) {
    refuse("TASK_RANK_INVALID", `Task ${taskId} содержит некорректный rank.`, { taskId, rank });
  }
  validateAttachments(task);
  if (previousStatusId !== null && !statuses.has(previousStatusId)) {
    const message = `Task ${taskId} содержит неизвестный previousStatusId.`;
    refuse("TASK_PREVIOUS_STATUS_INVALID", message, { taskId, previousStatusId });
  }
}

function validateProjectIds({ id: taskId, projectIds }: TaskRecord): void {
  if (!Array.isArray(projectIds)) {
    refuse("TASK_PROJECT_IDS_INVALID", `Task ${taskId} projectIds должен быть массивом.`, { taskId });
  }
  projectIds.forEach((projectId, index) => {
    if (!isValidCardId(projectId)) {
      refuse("TASK_PROJECT_ID_INVALID", `Task ${taskId} содержит некорректный project ID.`, { taskId, projectId });
    }
    if (projectIds.indexOf(projectId) < index) {
      const message = `Task ${taskId} содержит повторяющийся project ID.`;
      refuse("TASK_PROJECT_ID_DUPLICATE", message, { taskId, projectId });
    }
  });
}

function validateDateSequence({ id: taskId, dates }: TaskRecord): void {
  const values = DATE_FIELDS.map((name) => dates[name]).filter((value) => value !== null);
  for (const value of values) {
    if (!isValidDateOnly(value)) {
      refuse("TASK_DATE_INVALID", `Task ${taskId} содержит некорректную дату.`, { taskId, value });
    }
  }
  if (findDatesOutOfOrder(dates)) {
    refuse("TASK_DATE_ORDER_INVALID", `Task ${taskId} содержит нарушенный порядок дат.`, { taskId, dates });
  }
}

function validateAttachments({ id: taskId, attachments }: TaskRecord): void {
  if (!Array.isArray(attachments)) {
    refuse("TASK_ATTACHMENTS_INVALID", `Task ${taskId} attachments должен быть массивом.`, { taskId });
  }
  const ids = new Set<string>();
  attachments.forEach((attachment: AttachmentRecord, index) => {
    if (!isPlainObject(attachment)) {
      refuse("TASK_ATTACHMENT_INVALID", `Attachment task ${taskId} должен быть объектом.`, { taskId, index });
    }
    const { id, type, title, target } = attachment;
    if (typeof id !== "string" || !ATTACHMENT_ID_PATTERN.test(id)) {
      const message = `Task ${taskId} содержит некорректный attachment ID.`;
      refuse("TASK_ATTACHMENT_ID_INVALID", message, { taskId, index, id });
    }
    if (ids.has(id)) {
      const message = `Task ${taskId} содержит повторяющийся attachment ID.`;
      refuse("TASK_ATTACHMENT_ID_DUPLICATE", message, { taskId, id });
    }
    ids.add(id);
    if (!ATTACHMENT_TYPES.includes(type)) {
      refuse("TASK_ATTACHMENT_TYPE_INVALID", `Attachment ${id} имеет неизвестный type.`, { taskId, id, type });
    }
    if (typeof title !== "string" || typeof target !== "string" || target === "") {
      refuse("TASK_ATTACHMENT_FIELDS_INVALID", `Attachment ${id} содержит некорректные поля.`, { taskId, id });
    }
    validateTimestamp(taskId, "attachment.createdAt", attachment.createdAt);
  });
}

function validateTimestamps(task: TaskRecord): void {
  const { id, createdAt, updatedAt } = task;
  validateTimestamp(id, "createdAt", createdAt);
  validateTimestamp(id, "updatedAt", updatedAt);
  validateTimestamp(id, "statusChangedAt", task.statusChangedAt);
  if (task.completedAt !== null) validateTimestamp(id, "completedAt", task.completedAt);
  if (task.trashedAt !== null) validateTimestamp(id, "trashedAt", task.trashedAt);
  if (updatedAt !== createdAt && Date.parse(updatedAt) < Date.parse(createdAt)) {
    refuse("TASK_TIMESTAMP_ORDER_INVALID", `Task ${id} updatedAt раньше createdAt.`, { taskId: id });
  }
}

function validateTimestamp(taskId: string, fieldName: string, value: unknown): void {
  if (isValidIsoTimestamp(value)) return;
  refuse("TASK_TIMESTAMP_INVALID", `Task ${taskId} содержит некорректный ${fieldName}.`, { taskId, fieldName, value });
}

/** Only a task in Done has a completion time; only one in Trash has a deletion time and the status to return to. */
function validateTerminalState(task: TaskRecord, { doneStatusId, trashStatusId }: TaskSettings): void {
  const { id: taskId, statusId, previousStatusId, completedAt, trashedAt } = task;
  if (statusId === doneStatusId) {
    if (completedAt === null || trashedAt !== null) {
      const message = `Done task ${taskId} имеет несогласованный completedAt/trashedAt.`;
      refuse("TASK_DONE_STATE_INVALID", message, { taskId });
    }
  } else if (completedAt !== null) {
    refuse("TASK_DONE_STATE_INVALID", `Незавершённый task ${taskId} не должен иметь completedAt.`, { taskId });
  }
  if (statusId === trashStatusId) {
    if (trashedAt === null || previousStatusId === null || [doneStatusId, trashStatusId].includes(previousStatusId)) {
      const message = `Trash task ${taskId} имеет несогласованный previousStatusId/trashedAt.`;
      refuse("TASK_TRASH_STATE_INVALID", message, { taskId });
    }
  } else if (trashedAt !== null || previousStatusId !== null) {
    refuse("TASK_TRASH_STATE_INVALID", `Task ${taskId} вне Trash не должен иметь trash metadata.`, { taskId });
  }
}
