/**
 * The records of the task file in the form in which they are stored. Only absent members take a default (a present null
 * stays null, for validation to judge). Each member keeps its place and members unknown to the program pass through:
 * whether a document changed is decided by comparing texts.
 */

import { cloneJson, isPlainObject, type JsonObject } from "../json.ts";
import { DEFAULT_SETTINGS } from "./defaults.ts";
import {
  type AttachmentRecord,
  DATE_FIELDS,
  type DateFieldSetting,
  PRIORITIES,
  type Priority,
  type ProjectAppearanceRecord,
  type StatusRecord,
  type TaskDates,
  type TaskRecord,
  type TaskSettings,
} from "./state.ts";

export function normalizeSettings(settings: unknown): TaskSettings {
  const record = copyRecord(settings);
  setText(record, "defaultStatusId", DEFAULT_SETTINGS.defaultStatusId);
  record.defaultPriority = normalizePriority(record.defaultPriority);
  setText(record, "doneStatusId", DEFAULT_SETTINGS.doneStatusId);
  setText(record, "trashStatusId", DEFAULT_SETTINGS.trashStatusId);

  const dateFields = copyRecord(record.dateFields);
  for (const name of DATE_FIELDS) {
    dateFields[name] = normalizeDateFieldConfig(dateFields[name], DEFAULT_SETTINGS.dateFields[name]);
  }
  record.dateFields = dateFields;

  const board = copyRecord(record.board);
  setText(board, "defaultSort", DEFAULT_SETTINGS.board.defaultSort);
  setDefault(board, "showDoneColumn", DEFAULT_SETTINGS.board.showDoneColumn);
  setText(board, "trashDisplayMode", DEFAULT_SETTINGS.board.trashDisplayMode);
  setText(board, "cardDensity", DEFAULT_SETTINGS.board.cardDensity);
  record.board = board;

  const widget = copyRecord(record.widget);
  setDefault(widget, "todayLimit", DEFAULT_SETTINGS.widget.todayLimit);
  setDefault(widget, "overdueLimit", DEFAULT_SETTINGS.widget.overdueLimit);
  record.widget = widget;
  return record as TaskSettings;
}

function normalizeDateFieldConfig(value: unknown, defaults: Readonly<DateFieldSetting>): DateFieldSetting {
  const record = copyRecord(value);
  setDefault(record, "enabled", defaults.enabled);
  setText(record, "milestoneStatusId", defaults.milestoneStatusId);
  return record as DateFieldSetting;
}

export function normalizeStatus(status: unknown): StatusRecord {
  const record = copyRecord(status);
  setText(record, "id");
  setText(record, "systemKey", null);
  setText(record, "label", "");
  setText(record, "color", "gray");
  setDefault(record, "enabled", true);
  setDefault(record, "protected", false);
  setDefault(record, "terminalType", null);
  return record as StatusRecord;
}

export function normalizeTask(task: unknown): TaskRecord {
  const record = copyRecord(task);
  setText(record, "id");
  setText(record, "title", "");
  setText(record, "description", "");
  setText(record, "statusId");
  record.priority = normalizePriority(record.priority);
  record.projectIds = normalizeProjectIds(record.projectIds);
  record.dates = normalizeDates(record.dates);
  record.attachments = Array.isArray(record.attachments) ? record.attachments.map(normalizeAttachment) : [];
  setText(record, "previousStatusId", null);
  setText(record, "createdAt");
  setText(record, "updatedAt");
  setText(record, "statusChangedAt");
  setText(record, "completedAt", null);
  setText(record, "trashedAt", null);
  return record as TaskRecord;
}

function normalizeProjectIds(projectIds: unknown): string[] {
  if (!Array.isArray(projectIds)) return [];
  const seen = new Set<string>();
  return projectIds.map(trimString).filter((entry) => {
    if (typeof entry !== "string") return true;
    if (seen.has(entry)) return false;
    seen.add(entry);
    return true;
  }) as string[];
}

export function normalizeDates(dates: unknown): TaskDates {
  const record = copyRecord(dates);
  for (const name of DATE_FIELDS) setText(record, name, null);
  return record as TaskDates;
}

export function normalizeAttachment(attachment: unknown): AttachmentRecord {
  const record = copyRecord(attachment);
  setText(record, "id");
  setText(record, "type");
  setText(record, "title", "");
  setText(record, "target", "");
  setText(record, "createdAt");
  return record as AttachmentRecord;
}

/** Of two identifiers that differ only in blanks, the later record stands in the earlier one's place. */
export function normalizeProjectAppearance(appearance: unknown): Record<string, ProjectAppearanceRecord> {
  if (!isPlainObject(appearance)) return {};
  const records = new Map<string, ProjectAppearanceRecord>();
  for (const [projectId, value] of Object.entries(appearance)) {
    const record = copyRecord(value);
    setText(record, "color", "gray");
    setText(record, "lastKnownTitle", "");
    setText(record, "lastKnownIcon", "");
    setDefault(record, "detached", false);
    records.set(projectId.trim(), record as ProjectAppearanceRecord);
  }
  return Object.fromEntries(records);
}

export function trimString(value: unknown): unknown {
  return typeof value === "string" ? value.trim() : value;
}

function defaultIfUndefined<Value, Fallback>(value: Value | undefined, fallback: Fallback): Value | Fallback {
  return value === undefined ? fallback : value;
}

function copyRecord(value: unknown): JsonObject {
  return isPlainObject(value) ? cloneJson(value) : {};
}

function setDefault(record: JsonObject, name: string, fallback: unknown): void {
  record[name] = defaultIfUndefined(record[name], fallback);
}

/** Trims a text member; an absent one takes the fallback, or stays absent when there is none. */
function setText(record: JsonObject, name: string, fallback?: string | null): void {
  const value = defaultIfUndefined(trimString(record[name]), fallback);
  if (value !== undefined) record[name] = value;
}

function normalizePriority(value: unknown): Priority {
  const trimmed = trimString(value);
  return PRIORITIES.find((priority) => priority === trimmed) ?? "normal";
}
