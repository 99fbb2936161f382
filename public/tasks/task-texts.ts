/** How a task is named wherever the page speaks of it. */

import type { Priority, TaskRecord } from "../../model/tasks/state.ts";

export const PRIORITY_LABELS: Readonly<Record<Priority, string>> = {
  low: "Low",
  normal: "Normal",
  high: "High",
  critical: "Critical",
};

/** "TASK-12"; it labels cards, rows, notices and dialogs. */
export function formatTaskKey(task: Pick<TaskRecord, "number"> | null | undefined): string {
  return Number.isInteger(task?.number) ? `TASK-${task?.number}` : "TASK";
}

export function formatTaskTitle({ title }: Pick<TaskRecord, "title">): string {
  return title || "Без названия";
}
