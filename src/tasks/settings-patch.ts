import { cloneJson, type JsonObject } from "../../model/json.ts";
import { DATE_FIELDS, type DateField, type TaskSettings, type TaskState } from "../../model/tasks/state.ts";
import {
  assertAllowedFields,
  assertEnabledTargetStatus,
  assertObject,
  normalizePriority,
  requireString,
  serviceError,
} from "./input.ts";

/** The settings after the patch. Whether they fit together is judged with the whole document. */
export function normalizeSettingsPatch(state: TaskState, patch: unknown): TaskSettings {
  assertObject(patch, "TASK_SETTINGS_PAYLOAD_INVALID");
  const fields = ["defaultStatusId", "defaultPriority", "dateFields", "board", "widget"];
  assertAllowedFields(patch, fields, "TASK_SETTINGS_FIELD_FORBIDDEN");

  const settings = cloneJson(state.settings);
  if (patch.defaultStatusId !== undefined) {
    settings.defaultStatusId = workingStatusId(state, patch.defaultStatusId, "defaultStatusId");
  }
  settings.defaultPriority = normalizePriority(patch.defaultPriority, settings.defaultPriority);
  if (patch.dateFields !== undefined) patchDateFields(state, settings, patch.dateFields);
  if (patch.board !== undefined) {
    const { board } = patch;
    assertObject(board, "TASK_SETTINGS_BOARD_INVALID");
    const boardFields = ["defaultSort", "showDoneColumn", "trashDisplayMode", "cardDensity"];
    assertAllowedFields(board, boardFields, "TASK_SETTINGS_BOARD_FIELD_FORBIDDEN");
    Object.assign(settings.board, board);
  }
  if (patch.widget !== undefined) {
    const { widget } = patch;
    assertObject(widget, "TASK_SETTINGS_WIDGET_INVALID");
    assertAllowedFields(widget, ["todayLimit", "overdueLimit"], "TASK_SETTINGS_WIDGET_FIELD_FORBIDDEN");
    Object.assign(settings.widget, widget);
  }
  return settings;
}

function patchDateFields(state: TaskState, settings: TaskSettings, patch: unknown): void {
  assertObject(patch, "TASK_SETTINGS_DATE_FIELDS_INVALID");
  assertAllowedFields(patch, DATE_FIELDS, "TASK_SETTINGS_DATE_FIELD_FORBIDDEN");
  for (const fieldName of DATE_FIELDS) {
    const change = patch[fieldName];
    if (change === undefined) continue;
    assertObject(change, "TASK_SETTINGS_DATE_FIELD_INVALID");
    assertAllowedFields(change, ["enabled", "milestoneStatusId"], "TASK_SETTINGS_DATE_FIELD_FORBIDDEN");
    patchDateField(state, settings, fieldName, change);
  }
}

function patchDateField(
  state: TaskState,
  settings: TaskSettings,
  fieldName: DateField,
  { enabled, milestoneStatusId }: JsonObject,
): void {
  const field = settings.dateFields[fieldName];
  if (enabled !== undefined) {
    if (typeof enabled !== "boolean") {
      const message = `dateFields.${fieldName}.enabled должен быть boolean.`;
      serviceError(message, "TASK_SETTINGS_DATE_FIELD_INVALID", { fieldName }, 422);
    }
    field.enabled = enabled;
  }
  if (milestoneStatusId !== undefined) {
    field.milestoneStatusId = workingStatusId(state, milestoneStatusId, `dateFields.${fieldName}.milestoneStatusId`);
  }
}

function workingStatusId(state: TaskState, value: unknown, fieldName: string): string {
  const statusId = requireString(value, fieldName, { required: true });
  return assertEnabledTargetStatus(state, statusId, { allowDone: false }).id;
}
