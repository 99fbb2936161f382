import assert from "node:assert/strict";
import { test } from "node:test";
import type { DashboardConfig } from "../../../model/dashboard.ts";
import { createInitialTasksState } from "../../../model/tasks/defaults.ts";
import type { TaskRecord, TaskState } from "../../../model/tasks/state.ts";
import { normalizeAndValidateTasksState } from "../../../model/tasks/validate.ts";
import { buildReconciliationPlan, reconcileLegacyTasks } from "../../../src/tasks/legacy-reconciliation.ts";

const BEFORE = "2025-03-01T08:00:00.000Z";
const NOW = "2025-03-10T12:00:00.000Z";
const project = (letter: string) => `card_${letter.repeat(32)}`;
const [STAYS, LEAVES, GOES_BACK, LEFT_BEFORE, UNUSED] = ["a", "b", "c", "d", "e"].map(project) as [
  string,
  string,
  string,
  string,
  string,
];

function dashboard(projects: Record<string, string>): DashboardConfig {
  const blocks = Object.entries(projects).map(([id, title]) => ({ id, title, icon: "★", kind: "project", links: [] }));
  return { workspaces: [{ id: "main", title: "Главное", icon: "", blocks }] } as unknown as DashboardConfig;
}

const current = dashboard({ [STAYS]: "Старое имя", [LEAVES]: "Уходит", [UNUSED]: "Без задач" });
const target = dashboard({ [STAYS]: "Новое имя", [GOES_BACK]: "Вернулся" });

function currentTasks(): TaskState {
  const task = (number: number, projectIds: string[]): Partial<TaskRecord> => ({
    id: `task_${String(number).padStart(32, "0")}`,
    number,
    title: "Задача",
    statusId: "status_backlog",
    projectIds,
    rank: number * 1000,
    createdAt: BEFORE,
    updatedAt: BEFORE,
    statusChangedAt: BEFORE,
  });
  const remembered = (lastKnownTitle: string, detached: boolean) => ({ color: "pink", lastKnownTitle, detached });
  return normalizeAndValidateTasksState(
    {
      ...createInitialTasksState(),
      revision: 7,
      nextTaskNumber: 12,
      tasks: [task(1, [STAYS, LEAVES]), task(2, [LEFT_BEFORE, GOES_BACK]), task(3, [STAYS])],
      projectAppearance: {
        [STAYS]: remembered("Старое имя", false),
        [LEAVES]: remembered("Уходит", false),
        [GOES_BACK]: remembered("Вернулся", true),
        [LEFT_BEFORE]: remembered("Давно ушёл", true),
        [UNUSED]: remembered("Без задач", false),
      },
    },
    { config: current },
  );
}

const reconcile = (projectResolutions: unknown, more: object = {}) =>
  reconcileLegacyTasks({
    currentConfig: current,
    currentState: currentTasks(),
    targetConfig: target,
    projectResolutions,
    timestamp: NOW,
    ...more,
  });

test("only projects that tasks name and the restored dashboard lacks need a decision", () => {
  const plan = buildReconciliationPlan(current, currentTasks(), target);
  assert.deepEqual(
    plan.disappearing.map(({ id, title, detached, relatedTaskCount }) => [id, title, detached, relatedTaskCount]),
    [
      [LEAVES, "Уходит", false, 1],
      [LEFT_BEFORE, "Давно ушёл", true, 1],
    ],
  );
  assert.deepEqual(
    plan.appearing.map(({ id }) => id),
    [GOES_BACK],
  );
  assert.deepEqual(
    plan.preserved.map(({ id, renamed, moved }) => [id, renamed, moved]),
    [[STAYS, true, false]],
  );
  assert.equal(buildReconciliationPlan(null, currentTasks(), target).disappearing[0]?.detached, true);
});

test("the tasks follow the decisions and rise above every number in use", () => {
  const resolutions = {
    [LEAVES]: { action: "replace", replacementProjectId: ` ${GOES_BACK} ` },
    [LEFT_BEFORE]: { action: "keep", replacementProjectId: "ignored" },
  };
  const { state, tasksText, plan } = reconcile(resolutions, { runtimeRevision: 9, runtimeNextTaskNumber: 15 });
  assert.deepEqual(
    state.tasks.map(({ projectIds, updatedAt }) => [projectIds, updatedAt]),
    [
      [[STAYS, GOES_BACK], NOW],
      [[LEFT_BEFORE, GOES_BACK], BEFORE],
      [[STAYS], BEFORE],
    ],
  );
  const remembered = Object.entries(state.projectAppearance).map(([id, record]) => [
    id,
    record.lastKnownTitle,
    record.detached,
  ]);
  assert.deepEqual(remembered, [
    [STAYS, "Новое имя", false],
    [GOES_BACK, "Вернулся", false],
    [LEFT_BEFORE, "Давно ушёл", true],
  ]);
  assert.deepEqual([state.revision, state.nextTaskNumber], [10, 15]);
  assert.deepEqual(plan.updatedTaskIds, [state.tasks[0]?.id]);
  assert.equal(
    reconcile(resolutions, { runtimeRevision: 9, runtimeNextTaskNumber: 15 }).tasksText.text,
    tasksText.text,
  );
});

test("a missing or impossible decision is refused", () => {
  const unlink = { action: "unlink" };
  const cases: [resolutions: unknown, code: string][] = [
    [undefined, "RECOVERY_LEGACY_RESOLUTION_REQUIRED"],
    [{ [LEAVES]: unlink }, "RECOVERY_LEGACY_RESOLUTION_REQUIRED"],
    [{ [LEAVES]: unlink, [LEFT_BEFORE]: unlink, [UNUSED]: unlink }, "RECOVERY_LEGACY_RESOLUTION_REQUIRED"],
    [{ [LEAVES]: { action: " keep" }, [LEFT_BEFORE]: unlink }, "RECOVERY_LEGACY_RESOLUTION_INVALID"],
    [
      { [LEAVES]: { action: "replace", replacementProjectId: UNUSED }, [LEFT_BEFORE]: unlink },
      "RECOVERY_LEGACY_REPLACEMENT_NOT_FOUND",
    ],
  ];
  for (const [resolutions, code] of cases) assert.throws(() => reconcile(resolutions), { code });
  assert.throws(() => reconcile({}, { currentState: null }), { code: "RECOVERY_LEGACY_TASKS_UNAVAILABLE" });
});
