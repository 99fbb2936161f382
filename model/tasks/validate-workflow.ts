/** The rules for statuses and settings of the task file. */

import { isPlainObject } from "../json.ts";
import { SYSTEM_STATUSES } from "./defaults.ts";
import { STATUS_ID_PATTERN, SYSTEM_KEY_PATTERN } from "./forms.ts";
import {
  BOARD_SORTS,
  CARD_DENSITIES,
  DATE_FIELDS,
  PRIORITIES,
  type StatusRecord,
  type TaskSettings,
  TERMINAL_TYPES,
  TRASH_DISPLAY_MODES,
} from "./state.ts";
import { refuse } from "./validation-error.ts";

export function validateStatuses(statuses: StatusRecord[]): void {
  const seen = { ids: new Set<string>(), systemKeys: new Set<string>(), positions: new Set<number>() };
  statuses.forEach((status, index) => {
    validateStatus(status, index, seen);
  });
  validateSystemStatuses(statuses);
  validateTerminalStatuses(statuses);
}

export function validateSettings(settings: TaskSettings, statuses: Map<string, StatusRecord>): void {
  if (!isPlainObject(settings)) refuse("TASKS_SETTINGS_INVALID", "settings должен быть объектом.");
  for (const fieldName of ["defaultStatusId", "doneStatusId", "trashStatusId"] as const) {
    if (statuses.has(settings[fieldName])) continue;
    const message = `settings.${fieldName} ссылается на неизвестный status.`;
    refuse("TASK_SETTINGS_STATUS_INVALID", message, { fieldName, statusId: settings[fieldName] });
  }
  const { defaultStatusId, doneStatusId, trashStatusId } = settings;
  if (!isEnabledWorkingStatus(statuses.get(defaultStatusId))) {
    const message = "settings.defaultStatusId должен ссылаться на включённый рабочий status.";
    refuse("TASK_SETTINGS_DEFAULT_STATUS_INVALID", message, { defaultStatusId });
  }
  if (statuses.get(doneStatusId)?.terminalType !== "done") {
    const message = "settings.doneStatusId не совпадает с terminal Done status.";
    refuse("TASK_SETTINGS_DONE_STATUS_INVALID", message);
  }
  if (statuses.get(trashStatusId)?.terminalType !== "trash") {
    const message = "settings.trashStatusId не совпадает с terminal Trash status.";
    refuse("TASK_SETTINGS_TRASH_STATUS_INVALID", message);
  }
  if (!PRIORITIES.includes(settings.defaultPriority)) {
    refuse("TASK_SETTINGS_PRIORITY_INVALID", "settings.defaultPriority содержит неизвестный priority.");
  }
  validateDateFields(settings, statuses);
  validateBoardAndWidget(settings);
}

function validateStatus(
  status: StatusRecord,
  index: number,
  seen: { ids: Set<string>; systemKeys: Set<string>; positions: Set<number> },
): void {
  if (!isPlainObject(status)) refuse("TASK_STATUS_INVALID", "Status должен быть объектом.", { index });
  const { id, systemKey, position, terminalType } = status;
  if (typeof id !== "string" || !STATUS_ID_PATTERN.test(id)) {
    refuse("TASK_STATUS_ID_INVALID", "Status содержит некорректный id.", { index, id });
  }
  if (seen.ids.has(id)) refuse("TASK_STATUS_ID_DUPLICATE", `Повторяющийся status ID: ${id}`, { id });
  seen.ids.add(id);
  if (systemKey !== null) {
    if (typeof systemKey !== "string" || !SYSTEM_KEY_PATTERN.test(systemKey)) {
      const message = `Status ${id} содержит некорректный systemKey.`;
      refuse("TASK_STATUS_SYSTEM_KEY_INVALID", message, { id, systemKey });
    }
    if (seen.systemKeys.has(systemKey)) {
      refuse("TASK_STATUS_SYSTEM_KEY_DUPLICATE", `Повторяющийся systemKey: ${systemKey}`, { systemKey });
    }
    seen.systemKeys.add(systemKey);
  }
  if (typeof status.label !== "string" || status.label === "") {
    refuse("TASK_STATUS_LABEL_INVALID", `Status ${id} должен иметь label.`, { id });
  }
  if (typeof status.color !== "string" || status.color === "") {
    refuse("TASK_STATUS_COLOR_INVALID", `Status ${id} должен иметь color.`, { id });
  }
  if (!Number.isInteger(position)) {
    refuse("TASK_STATUS_POSITION_INVALID", `Status ${id} должен иметь целочисленный position.`, { id, position });
  }
  if (seen.positions.has(position)) {
    refuse("TASK_STATUS_POSITION_DUPLICATE", `Повторяющийся status position: ${position}`, { position });
  }
  seen.positions.add(position);
  if (typeof status.enabled !== "boolean") {
    refuse("TASK_STATUS_ENABLED_INVALID", `Status ${id} содержит некорректный enabled.`, { id });
  }
  if (typeof status.protected !== "boolean") {
    refuse("TASK_STATUS_PROTECTED_INVALID", `Status ${id} содержит некорректный protected.`, { id });
  }
  if (terminalType !== null && !TERMINAL_TYPES.includes(terminalType)) {
    const message = `Status ${id} содержит неизвестный terminalType.`;
    refuse("TASK_STATUS_TERMINAL_INVALID", message, { id, terminalType });
  }
}

function validateSystemStatuses(statuses: StatusRecord[]): void {
  for (const { id, systemKey, terminalType } of SYSTEM_STATUSES) {
    const stored = statuses.find((status) => status.id === id);
    if (!stored) refuse("TASK_SYSTEM_STATUS_MISSING", `Отсутствует системный status ${id}.`, { id });
    if (stored.systemKey !== systemKey) {
      const details = { id, expectedSystemKey: systemKey, actualSystemKey: stored.systemKey };
      refuse("TASK_SYSTEM_STATUS_CORRUPTED", `Системный status ${id} потерял systemKey.`, details);
    }
    if (terminalType === null && stored.terminalType !== null) {
      refuse("TASK_SYSTEM_STATUS_CORRUPTED", `Нетерминальный status ${id} получил terminalType.`, { id });
    }
  }
}

function validateTerminalStatuses(statuses: StatusRecord[]): void {
  const [done, ...moreDone] = statuses.filter((status) => status.terminalType === "done");
  const [trash, ...moreTrash] = statuses.filter((status) => status.terminalType === "trash");
  if (!done || !trash || moreDone.length > 0 || moreTrash.length > 0) {
    refuse("TASK_TERMINAL_STATUS_COUNT_INVALID", "Workflow должен содержать ровно один Done и один Trash status.", {
      doneCount: moreDone.length + (done ? 1 : 0),
      trashCount: moreTrash.length + (trash ? 1 : 0),
    });
  }
  const misplaced = statuses.find((status) => status.terminalType === null && status.position >= done.position);
  if (done.position >= trash.position || misplaced) {
    const message = "Рабочие statuses должны находиться перед Done, а Done перед Trash.";
    const details = { donePosition: done.position, trashPosition: trash.position };
    refuse("TASK_WORKFLOW_ORDER_INVALID", message, { ...details, workingStatusId: misplaced?.id ?? null });
  }
  const intact = [done, trash].every((status) => status.protected && status.enabled);
  if (done.id !== "status_done" || trash.id !== "status_trash" || !intact) {
    refuse("TASK_TERMINAL_STATUS_CORRUPTED", "Защищённые Done/Trash statuses повреждены.");
  }
}

function validateDateFields({ dateFields }: TaskSettings, statuses: Map<string, StatusRecord>): void {
  if (!isPlainObject(dateFields)) {
    refuse("TASK_SETTINGS_DATE_FIELDS_INVALID", "settings.dateFields должен быть объектом.");
  }
  const milestonePositions = DATE_FIELDS.map((fieldName) => {
    const field = dateFields[fieldName];
    if (!isPlainObject(field) || typeof field.enabled !== "boolean") {
      refuse("TASK_SETTINGS_DATE_FIELD_INVALID", `settings.dateFields.${fieldName} повреждён.`, { fieldName });
    }
    const { milestoneStatusId } = field;
    const milestone = statuses.get(milestoneStatusId);
    if (!isEnabledWorkingStatus(milestone)) {
      const message = `Milestone ${fieldName} ссылается на неизвестный, выключенный или terminal status.`;
      refuse("TASK_SETTINGS_MILESTONE_INVALID", message, { fieldName, milestoneStatusId });
    }
    return milestone.position;
  });
  // Earlier versions let a date that is switched off ask for nothing: their files must open.
  const inUse = milestonePositions.filter((_, index) => dateFields[DATE_FIELDS[index] ?? "startDate"].enabled);
  if (inUse.some((position, index) => position < (inUse[index - 1] ?? position))) {
    const message = "Milestone workflow должен идти Start → Due → Release.";
    refuse("TASK_SETTINGS_MILESTONE_ORDER_INVALID", message, { milestonePositions });
  }
}

function validateBoardAndWidget({ board, widget }: TaskSettings): void {
  const boardIsKnown =
    isPlainObject(board) &&
    BOARD_SORTS.includes(board.defaultSort) &&
    typeof board.showDoneColumn === "boolean" &&
    TRASH_DISPLAY_MODES.includes(board.trashDisplayMode) &&
    CARD_DENSITIES.includes(board.cardDensity);
  if (!boardIsKnown) {
    refuse("TASK_SETTINGS_BOARD_INVALID", "settings.board содержит неподдерживаемые значения.");
  }
  if (!isPlainObject(widget) || !isWidgetLimit(widget.todayLimit) || !isWidgetLimit(widget.overdueLimit)) {
    refuse("TASK_SETTINGS_WIDGET_INVALID", "settings.widget содержит некорректные лимиты.");
  }
}

function isEnabledWorkingStatus(status: StatusRecord | undefined): status is StatusRecord {
  return status?.enabled === true && status.terminalType === null;
}

function isWidgetLimit(value: number): boolean {
  return Number.isInteger(value) && value >= 1 && value <= 100;
}
