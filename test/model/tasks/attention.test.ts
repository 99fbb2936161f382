import assert from "node:assert/strict";
import { test } from "node:test";
import { buildWidgetSummary, collectTaskAttentionReasons } from "../../../model/tasks/attention.ts";
import { findDatesOutOfOrder, toLocalDateOnly } from "../../../model/tasks/dates.ts";
import { createInitialTasksState } from "../../../model/tasks/defaults.ts";
import type { TaskRecord, TaskState } from "../../../model/tasks/state.ts";

const YESTERDAY = "2025-03-09";
const TODAY = "2025-03-10";
const TOMORROW = "2025-03-11";

function task(number: number, statusId: string, dates: (string | null)[], more: object = {}): TaskRecord {
  const [startDate = null, dueDate = null, releaseDate = null] = dates;
  return {
    id: `task_${number}`,
    number,
    title: "Задача",
    statusId,
    priority: "normal",
    projectIds: [],
    dates: { startDate, dueDate, releaseDate },
    ...more,
  } as unknown as TaskRecord;
}

function stateWith(tasks: TaskRecord[]): TaskState {
  return { ...createInitialTasksState(), tasks };
}

test("a date of today always counts, a past one until the task has reached the date's status", () => {
  const state = stateWith([]);
  const cases: [statusId: string, dates: (string | null)[], today: string[], overdue: string[]][] = [
    ["status_backlog", [YESTERDAY, TODAY, TOMORROW], ["due_today"], ["start_overdue"]],
    ["status_backlog", [YESTERDAY, YESTERDAY, YESTERDAY], [], ["release_overdue", "due_overdue", "start_overdue"]],
    ["status_in_progress", [TODAY], ["start_today"], []],
    ["status_in_progress", [YESTERDAY, YESTERDAY], [], ["due_overdue"]],
    ["status_done", [YESTERDAY, TODAY], [], []],
    ["status_trash", [YESTERDAY, TODAY], [], []],
    ["status_of_nobody", [YESTERDAY], [], ["start_overdue"]],
  ];
  for (const [statusId, dates, today, overdue] of cases) {
    const reasons = collectTaskAttentionReasons(state, task(1, statusId, dates), TODAY);
    const codes = { today: reasons.today.map(({ code }) => code), overdue: reasons.overdue.map(({ code }) => code) };
    assert.deepEqual(codes, { today, overdue }, `${statusId} ${dates}`);
  }
  state.settings.dateFields.dueDate.enabled = false;
  const { today } = collectTaskAttentionReasons(state, task(1, "status_backlog", [null, TODAY]), TODAY);
  assert.deepEqual(today, []);
});

test("the widget lists the most urgent task first", () => {
  const summary = buildWidgetSummary(
    stateWith([
      task(1, "status_backlog", [YESTERDAY]),
      task(2, "status_backlog", [null, YESTERDAY]),
      task(3, "status_backlog", [null, YESTERDAY]),
      task(4, "status_backlog", [YESTERDAY, TODAY], { priority: "critical" }),
      task(5, "status_done", [YESTERDAY]),
    ]),
    TODAY,
  );
  assert.equal(summary.activeCount, 4);
  assert.deepEqual(
    summary.overdue.items.map(({ number }) => number),
    [4, 2, 3, 1],
  );
  assert.deepEqual(
    summary.today.items.map(({ key, primaryReason }) => [key, primaryReason?.label]),
    [["TASK-4", "Срок сегодня"]],
  );
});

test("today is the local day, and dates may not run backwards", () => {
  assert.equal(toLocalDateOnly(new Date(2024, 11, 31, 23, 30)), "2024-12-31");
  const order = (startDate: string | null, dueDate: string | null, releaseDate: string | null) =>
    findDatesOutOfOrder({ startDate, dueDate, releaseDate });
  assert.equal(order(YESTERDAY, YESTERDAY, TODAY), null);
  assert.deepEqual(order(TODAY, null, YESTERDAY), ["startDate", "releaseDate"]);
  assert.deepEqual(order(null, TODAY, YESTERDAY), ["dueDate", "releaseDate"]);
});
