import assert from "node:assert/strict";
import { test } from "node:test";
import type { ProjectEntry } from "../../../model/tasks/api.ts";
import { createInitialTasksState } from "../../../model/tasks/defaults.ts";
import type { TaskRecord } from "../../../model/tasks/state.ts";
import { arrangeColumns } from "../../../public/tasks/query/board-columns.ts";
import {
  getAvailableFilterOptions,
  getDndMode,
  normalizeQueryState,
  selectBoardResultSummary,
  selectWidgetSummary,
} from "../../../public/tasks/query/filters.ts";
import { normalizeSnapshot, type TaskSnapshot } from "../../../public/tasks/snapshot.ts";

const [YESTERDAY, TODAY, TOMORROW] = ["2025-03-09", "2025-03-10", "2025-03-11"];

/** Ranked in the order of their numbers, all in the default status. */
const TASKS = [
  {
    number: 7,
    title: "Купить МОЛОКО",
    priority: "low",
    dates: { dueDate: TOMORROW },
    updatedAt: "2025-01-03",
  },
  { number: 12, description: "Для ёлки", priority: "high", dates: { releaseDate: YESTERDAY }, projectIds: ["home"] },
  { number: 17, dates: { dueDate: TODAY }, projectIds: ["gone"], updatedAt: "2025-01-02" },
  { number: 70, priority: "critical", dates: { startDate: YESTERDAY }, updatedAt: "2025-01-04" },
  { number: 71, dates: { dueDate: YESTERDAY }, statusId: "status_to_do" },
  { number: 72, dates: { dueDate: YESTERDAY }, statusId: "status_done" },
];

function createSnapshot({ tasks = TASKS, ...more }: Partial<Record<keyof TaskSnapshot, object>> = {}): TaskSnapshot {
  const projects = [{ id: "home", title: "Дом" }] as ProjectEntry[];
  const complete = (tasks as Partial<TaskRecord>[]).map((task) => ({
    id: `task_${task.number}`,
    title: "",
    description: "",
    statusId: "status_backlog",
    priority: "normal",
    rank: Number(task.number) * 1000,
    ...task,
  }));
  return normalizeSnapshot({ ...createInitialTasksState(), projects, ...more, tasks: complete });
}

test("search, filters and sorts show the tasks that are asked for, in their order", () => {
  const snapshot = createSnapshot();
  const cases: [query: object, expected: number[]][] = [
    [{}, [7, 12, 17, 70, 71, 72]],
    [{ search: "   " }, [7, 12, 17, 70, 71, 72]],
    [{ search: " купить молоко " }, [7]],
    [{ search: "task-7" }, [7, 70, 71, 72]],
    [{ search: "елки" }, []],
    [{ search: "дом" }, [12]],
    [{ filters: { priorities: ["high", "critical"], attention: ["overdue"] } }, [12, 70]],
    [{ filters: { attention: ["today"] } }, [17]],
    [{ filters: { statusIds: ["status_to_do", "status_done"] } }, [71, 72]],
    [{ filters: { projectIds: ["home"] } }, [12]],
    [{ filters: { projectIds: ["home"], projectPresence: ["linked"] } }, [12, 17]],
    [{ filters: { projectPresence: ["unlinked"], datePresence: ["startDate"] } }, [70]],
    [{ filters: { datePresence: ["none"] } }, []],
    [{ sort: "priority" }, [70, 12, 17, 7, 71, 72]],
    [{ sort: "dueDate" }, [17, 7, 12, 70, 71, 72]],
    [{ sort: "updated" }, [70, 7, 17, 12, 71, 72]],
    [{ sort: "overdue" }, [70, 12, 7, 17, 71, 72]],
  ];
  for (const [given, expected] of cases) {
    const query = normalizeQueryState(given, snapshot);
    const shown = arrangeColumns(snapshot, query, TODAY as string).flatMap(({ tasks }) => tasks);
    assert.deepEqual(
      shown.map(({ number }) => number),
      expected,
      JSON.stringify(given),
    );
    const { visibleCount, hiddenCount } = selectBoardResultSummary(snapshot, query, TODAY);
    assert.deepEqual([visibleCount, hiddenCount], [expected.length, 6 - expected.length]);
  }
});

test("the query lets go of what the workflow no longer has", () => {
  const { settings, statuses } = createInitialTasksState();
  settings.dateFields.startDate.enabled = false;
  settings.dateFields.dueDate.enabled = false;
  const snapshot = createSnapshot({
    settings,
    statuses: statuses.map((status) => ({ ...status, enabled: status.id !== "status_to_do" })),
  });
  const filters = {
    statusIds: ["status_backlog", "status_backlog", "status_to_do", "status_trash", " ", 5],
    priorities: ["high", "urgent"],
    projectIds: ["home", "gone"],
    projectPresence: "linked",
    datePresence: ["dueDate", "releaseDate", "none"],
  };
  assert.deepEqual(normalizeQueryState({ search: 5, filters, sort: "dueDate" }, snapshot), {
    search: "",
    filters: {
      statusIds: ["status_backlog"],
      priorities: ["high"],
      projectIds: ["home"],
      projectPresence: [],
      datePresence: ["releaseDate", "none"],
      attention: [],
    },
    sort: "manual",
  });
  const { datePresence, sorts } = getAvailableFilterOptions(snapshot);
  assert.deepEqual(
    [datePresence, sorts].map((options) => options.map(({ value }) => value)),
    [
      ["releaseDate", "none"],
      ["manual", "priority", "releaseDate", "updated", "overdue"],
    ],
  );
  const modes = [{}, { search: "x" }, { search: "x", sort: "priority" }];
  assert.deepEqual(
    modes.map((query) => getDndMode(normalizeQueryState(query, snapshot))),
    ["manual", "filtered", "sorted"],
  );
});

test("a column that stayed as it was is the same one as before", () => {
  const snapshot = createSnapshot();
  const query = normalizeQueryState({}, snapshot);
  const before = arrangeColumns(snapshot, query, TODAY as string);
  const payload = { ...snapshot, revision: 2, tasks: snapshot.tasks.map((task) => ({ ...task })) };
  (payload.tasks[0] as TaskRecord).title = "Новое";
  const after = arrangeColumns(normalizeSnapshot(payload, snapshot), query, TODAY as string, before);
  assert.deepEqual(
    after.map((column, index) => column === before[index]),
    [false, ...Array(6).fill(true)],
  );
  assert.deepEqual(
    after[0]?.tasks.map((task, index) => task === before[0]?.tasks[index]),
    [false, true, true, true],
  );
});

test("the widget shows a project that is gone as a detached one", () => {
  const { activeCount, today, overdue } = selectWidgetSummary(createSnapshot(), { now: new Date(2025, 2, 10, 23, 30) });
  assert.deepEqual(
    [activeCount, today.count, overdue.items.map(({ key }) => key)],
    [5, 1, ["TASK-70", "TASK-12", "TASK-71"]],
  );
  const [item] = today.items;
  assert.equal(item?.title, "Без названия");
  assert.deepEqual(item?.projects, [
    { id: "gone", title: "Отсоединённый проект", icon: "", color: "gray", archived: false, detached: true },
  ]);
});
