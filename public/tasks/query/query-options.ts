/** What the board's controls offer to filter and sort by. */

import type { ProjectEntry } from "../../../model/tasks/api.ts";
import {
  type BoardSort,
  type DateField,
  PRIORITIES,
  type Priority,
  type StatusRecord,
} from "../../../model/tasks/state.ts";
import { getBoardStatuses, type TaskSnapshot } from "../snapshot.ts";
import { PRIORITY_LABELS } from "../task-texts.ts";
import { ATTENTION_FILTERS, getAvailableSorts, getEnabledDateFields } from "./query-state.ts";

export interface FilterOption<Value extends string = string> {
  value: Value;
  label: string;
}

export interface FilterOptions {
  statuses: StatusRecord[];
  priorities: FilterOption<Priority>[];
  projects: ProjectEntry[];
  datePresence: FilterOption<DateField | "none">[];
  attention: FilterOption<(typeof ATTENTION_FILTERS)[number]>[];
  sorts: FilterOption<BoardSort>[];
}

const SORT_LABELS: Record<BoardSort, string> = {
  manual: "Ручной порядок",
  priority: "Приоритет",
  startDate: "Дата начала",
  dueDate: "Срок",
  releaseDate: "Дата выпуска",
  updated: "По обновлению",
  overdue: "Сначала просроченные",
};

const DATE_LABELS: Record<DateField | "none", string> = {
  startDate: "Есть дата начала",
  dueDate: "Есть срок",
  releaseDate: "Есть дата выпуска",
  none: "Без дат",
};

const ATTENTION_LABELS: Record<(typeof ATTENTION_FILTERS)[number], string> = {
  today: "Сегодня",
  overdue: "Просрочено",
};

export function getAvailableFilterOptions(snapshot: TaskSnapshot): FilterOptions {
  const dates = getEnabledDateFields(snapshot);
  return {
    statuses: getBoardStatuses(snapshot).filter(({ terminalType }) => terminalType !== "trash"),
    priorities: label(PRIORITIES, PRIORITY_LABELS),
    projects: snapshot.projects.toSorted((left, right) => (left.title ?? "").localeCompare(right.title ?? "", "ru")),
    datePresence: label(dates.length > 0 ? [...dates, "none" as const] : [], DATE_LABELS),
    attention: label(ATTENTION_FILTERS, ATTENTION_LABELS),
    sorts: label(getAvailableSorts(snapshot), SORT_LABELS),
  };
}

function label<Value extends string>(
  values: readonly Value[],
  labels: Readonly<Record<Value, string>>,
): FilterOption<Value>[] {
  return values.map((value) => ({ value, label: labels[value] }));
}
