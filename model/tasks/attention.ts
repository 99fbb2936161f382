/** Which tasks want to be looked at on a given day, and why. */

import { ownMember } from "../json.ts";
import type { AttentionCode, AttentionReason, WidgetItem, WidgetSummary } from "./api.ts";
import { toLocalDateOnly } from "./dates.ts";
import { getStatusMap } from "./selectors.ts";
import {
  DATE_FIELDS,
  type DateField,
  type StatusRecord,
  type TaskRecord,
  type TaskSettings,
  type TaskState,
} from "./state.ts";

/** Smaller weights come first; values outside a table weigh `UNKNOWN_WEIGHT`. */
export const PRIORITY_ORDER: Readonly<Record<string, number>> = { critical: 0, high: 1, normal: 2, low: 3 };
export const ATTENTION_ORDER: Readonly<Record<AttentionCode, number>> = {
  release_overdue: 0,
  due_overdue: 1,
  start_overdue: 2,
  release_today: 3,
  due_today: 4,
  start_today: 5,
};
const UNKNOWN_WEIGHT = 99;

const REASONS: Record<DateField, Record<"today" | "overdue", Pick<AttentionReason, "code" | "label">>> = {
  startDate: {
    today: { code: "start_today", label: "Начало сегодня" },
    overdue: { code: "start_overdue", label: "Начало просрочено" },
  },
  dueDate: {
    today: { code: "due_today", label: "Срок сегодня" },
    overdue: { code: "due_overdue", label: "Срок просрочен" },
  },
  releaseDate: {
    today: { code: "release_today", label: "Выпуск сегодня" },
    overdue: { code: "release_overdue", label: "Выпуск просрочен" },
  },
};

export interface AttentionReasons {
  today: AttentionReason[];
  overdue: AttentionReason[];
}

/** As much of the task state as attention depends on; the page has no settings before it has loaded them. */
type Workflow = Pick<TaskState, "statuses"> & { settings: Partial<TaskSettings> };

/** A date that is today always counts; a past one only until the task has reached the status that the date is for. */
export function collectTaskAttentionReasons(
  state: Workflow,
  task: TaskRecord,
  dateOnly = toLocalDateOnly(),
  statuses: ReadonlyMap<string, StatusRecord> = getStatusMap(state),
): AttentionReasons {
  const reasons: AttentionReasons = { today: [], overdue: [] };
  if (!isActive(task, statuses)) return reasons;

  for (const fieldName of DATE_FIELDS) {
    const field = state.settings.dateFields?.[fieldName];
    const date = task.dates[fieldName];
    if (!field?.enabled || !date) continue;
    if (date === dateOnly) {
      reasons.today.push({ ...REASONS[fieldName].today, fieldName, date });
    } else if (date < dateOnly && !hasReachedMilestone(task, field.milestoneStatusId, statuses)) {
      reasons.overdue.push({ ...REASONS[fieldName].overdue, fieldName, date });
    }
  }
  reasons.today.sort(compareReasons);
  reasons.overdue.sort(compareReasons);
  return reasons;
}

/** The one that a card shows. */
export function getTaskPrimaryAttentionReason(
  state: Workflow,
  task: TaskRecord,
  dateOnly?: string,
): AttentionReason | null {
  const { overdue, today } = collectTaskAttentionReasons(state, task, dateOnly);
  return overdue[0] ?? today[0] ?? null;
}

/** Each date counts as kept once its task has reached the status that the settings name for it. */
export function hasReachedMilestone(
  task: TaskRecord,
  milestoneStatusId: string,
  statuses: ReadonlyMap<string, StatusRecord>,
): boolean {
  const status = statuses.get(task.statusId);
  const milestone = statuses.get(milestoneStatusId);
  if (!status || !milestone || status.terminalType === "trash") return false;
  return status.terminalType === "done" || status.position >= milestone.position;
}

/**
 * The summary for the dashboard's widget. The lists are complete, the widget shortens them; one task can stand in both,
 * each time with that list's reasons.
 */
export function buildWidgetSummary<Revision extends number | null>(
  state: Workflow & Pick<TaskState, "tasks"> & { revision: Revision },
  dateOnly: string,
): Omit<WidgetSummary, "revision"> & { revision: Revision } {
  const statuses = getStatusMap(state);
  const today: WidgetItem[] = [];
  const overdue: WidgetItem[] = [];
  for (const task of state.tasks) {
    const reasons = collectTaskAttentionReasons(state, task, dateOnly, statuses);
    if (reasons.today.length > 0) today.push(createWidgetItem(task, reasons.today));
    if (reasons.overdue.length > 0) overdue.push(createWidgetItem(task, reasons.overdue));
  }
  return {
    revision: state.revision,
    date: dateOnly,
    activeCount: state.tasks.filter((task) => isActive(task, statuses)).length,
    today: { count: today.length, items: today.sort(compareWidgetItems) },
    overdue: { count: overdue.length, items: overdue.sort(compareWidgetItems) },
  };
}

/** The most urgent first. */
function compareWidgetItems(left: WidgetItem, right: WidgetItem): number {
  return (
    weigh(PRIORITY_ORDER, left.priority) - weigh(PRIORITY_ORDER, right.priority) ||
    weigh(ATTENTION_ORDER, left.primaryReason?.code) - weigh(ATTENTION_ORDER, right.primaryReason?.code) ||
    left.number - right.number ||
    left.id.localeCompare(right.id)
  );
}

function compareReasons(left: AttentionReason, right: AttentionReason): number {
  return ATTENTION_ORDER[left.code] - ATTENTION_ORDER[right.code];
}

function weigh(order: Readonly<Record<string, number>>, value = ""): number {
  return ownMember(order, value) ?? UNKNOWN_WEIGHT;
}

/** A task in a status that is gone counts as active. */
function isActive(task: TaskRecord, statuses: ReadonlyMap<string, StatusRecord>): boolean {
  const terminalType = statuses.get(task.statusId)?.terminalType;
  return terminalType !== "done" && terminalType !== "trash";
}

function createWidgetItem(task: TaskRecord, reasons: AttentionReason[]): WidgetItem {
  const { id, number, title, statusId, priority, projectIds, dates } = task;
  return {
    id,
    number,
    key: `TASK-${number}`,
    title,
    statusId,
    priority,
    projectIds: [...projectIds],
    dates: { ...dates },
    primaryReason: reasons[0] ?? null,
    reasons,
  };
}
