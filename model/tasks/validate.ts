/** The one way in which a task document enters the program or is written: normalised, then checked rule by rule. */

import type { DashboardConfig } from "../dashboard.ts";
import { cloneJson, isPlainObject, isSameJson, type JsonObject } from "../json.ts";
import { normalizeProjectAppearance, normalizeSettings, normalizeStatus, normalizeTask } from "./normalize.ts";
import { getStatusMap } from "./selectors.ts";
import { DATE_FIELDS, TASKS_SCHEMA_VERSION, type TaskRecord, type TaskState } from "./state.ts";
import { validateProjectAppearance } from "./validate-project-appearance.ts";
import { validateTasks } from "./validate-records.ts";
import { validateSettings, validateStatuses } from "./validate-workflow.ts";
import { refuse } from "./validation-error.ts";

export interface TaskValidationOptions {
  /** The dashboard that the tasks' projects are compared with; without one they aren't. */
  config?: DashboardConfig | null;
  /** The valid document that this one was made from: tasks that did not change since are taken over as they are. */
  previous?: TaskState;
}

/** The first rule that the document breaks raises a `TaskValidationError`. */
export function normalizeAndValidateTasksState(state: unknown, options: TaskValidationOptions = {}): TaskState {
  return validateTasksState(normalizeTasksState(state, options), options);
}

/** Shares nothing with the document that it is given. */
function normalizeTasksState(state: unknown, { previous }: TaskValidationOptions = {}): TaskState {
  assertRootShape(state);
  assertNestedShapes(state);
  const knownTasks = new Map<unknown, TaskRecord>(previous?.tasks.map((task) => [task.id, task]));
  const { tasks, ...rest } = state;
  return {
    ...state,
    ...cloneJson(rest),
    settings: normalizeSettings(state.settings),
    statuses: state.statuses.map(normalizeStatus),
    projectAppearance: normalizeProjectAppearance(state.projectAppearance),
    tasks: tasks.map((task, index) => {
      assertTaskShape(task, index);
      const known = knownTasks.get(task.id);
      if (known && isSameJson(task, known)) return known;
      return normalizeTask(task);
    }),
  } as TaskState;
}

/** The rules alone, for a document that is already normalised. */
export function validateTasksState(state: TaskState, { config, previous }: TaskValidationOptions = {}): TaskState {
  assertRootShape(state);
  validateStatuses(state.statuses);
  const statuses = getStatusMap(state);
  validateSettings(state.settings, statuses);
  const sameRules = isSameJson(previous?.statuses, state.statuses) && isSameJson(previous?.settings, state.settings);
  validateTasks(state, statuses, new Set(sameRules ? previous?.tasks : []));
  validateProjectAppearance(state, config ?? null);
  return state;
}

interface RootShape extends JsonObject {
  settings: JsonObject;
  statuses: unknown[];
  projectAppearance: JsonObject;
  tasks: unknown[];
}

function assertRootShape(state: unknown): asserts state is RootShape {
  if (!isPlainObject(state)) refuse("TASKS_ROOT_INVALID", "tasks.json должен содержать JSON-объект.");
  const { schemaVersion, revision, nextTaskNumber } = state;
  if (schemaVersion !== TASKS_SCHEMA_VERSION) {
    const version = typeof schemaVersion === "string" ? schemaVersion : JSON.stringify(schemaVersion);
    refuse("TASKS_SCHEMA_UNSUPPORTED", `Неподдерживаемая schemaVersion tasks.json: ${version}`, { schemaVersion });
  }
  if (!isPositiveInteger(revision)) {
    refuse("TASKS_REVISION_INVALID", "revision tasks.json должен быть положительным целым числом.", { revision });
  }
  if (!isPositiveInteger(nextTaskNumber)) {
    refuse("TASKS_NEXT_NUMBER_INVALID", "nextTaskNumber должен быть положительным целым числом.", { nextTaskNumber });
  }
  if (!isPlainObject(state.settings)) refuse("TASKS_SETTINGS_INVALID", "settings tasks.json должен быть объектом.");
  if (!Array.isArray(state.statuses)) refuse("TASKS_STATUSES_INVALID", "statuses tasks.json должен быть массивом.");
  if (!isPlainObject(state.projectAppearance)) {
    refuse("TASKS_PROJECT_APPEARANCE_INVALID", "projectAppearance tasks.json должен быть объектом.");
  }
  if (!Array.isArray(state.tasks)) refuse("TASKS_ARRAY_INVALID", "tasks tasks.json должен быть массивом.");
}

/** Before normalisation, which would read a value of the wrong shape as an empty one. */
function assertNestedShapes({ settings, statuses, projectAppearance }: RootShape): void {
  for (const fieldName of ["dateFields", "board", "widget"]) {
    if (isWrongRecord(settings[fieldName])) {
      refuse("TASKS_SETTINGS_INVALID", `settings.${fieldName} должен быть объектом.`, { fieldName });
    }
  }
  const dateFields = isPlainObject(settings.dateFields) ? settings.dateFields : {};
  for (const fieldName of DATE_FIELDS) {
    if (isWrongRecord(dateFields[fieldName])) {
      const message = `settings.dateFields.${fieldName} должен быть объектом.`;
      refuse("TASK_SETTINGS_DATE_FIELD_INVALID", message, { fieldName });
    }
  }
  statuses.forEach((status, index) => {
    if (!isPlainObject(status)) refuse("TASK_STATUS_INVALID", "Status должен быть объектом.", { index });
  });
  for (const [projectId, record] of Object.entries(projectAppearance)) {
    if (!isPlainObject(record)) {
      const message = `projectAppearance для ${projectId} должен быть объектом.`;
      refuse("TASK_PROJECT_APPEARANCE_RECORD_INVALID", message, { projectId });
    }
  }
}

function assertTaskShape(task: unknown, taskIndex: number): asserts task is JsonObject {
  if (!isPlainObject(task)) refuse("TASK_RECORD_INVALID", "Task должен быть объектом.", { taskIndex });
  const { id, projectIds, dates, attachments } = task;
  const name = typeof id === "string" && id !== "" ? id : taskIndex;
  if (projectIds !== undefined && !Array.isArray(projectIds)) {
    refuse("TASK_PROJECT_IDS_INVALID", `Task ${name} projectIds должен быть массивом.`, { taskIndex });
  }
  if (isWrongRecord(dates)) refuse("TASK_DATES_INVALID", `Task ${name} dates должен быть объектом.`, { taskIndex });
  if (attachments === undefined) return;
  if (!Array.isArray(attachments)) {
    refuse("TASK_ATTACHMENTS_INVALID", `Task ${name} attachments должен быть массивом.`, { taskIndex });
  }
  attachments.forEach((attachment, attachmentIndex) => {
    if (isPlainObject(attachment)) return;
    const message = `Attachment task ${name} должен быть объектом.`;
    refuse("TASK_ATTACHMENT_INVALID", message, { taskIndex, attachmentIndex });
  });
}

/** Present, null included, without being an object. */
function isWrongRecord(value: unknown): boolean {
  return value !== undefined && !isPlainObject(value);
}

function isPositiveInteger(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) >= 1;
}
