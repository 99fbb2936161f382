import assert from "node:assert/strict";
import test from "node:test";
import type { DashboardConfig } from "../../../model/dashboard.ts";
import { cloneJson } from "../../../model/json.ts";
import { createInitialTasksState } from "../../../model/tasks/defaults.ts";
import { isValidDateOnly, isValidIsoTimestamp } from "../../../model/tasks/forms.ts";
import type { TaskRecord, TaskState } from "../../../model/tasks/state.ts";
import { normalizeAndValidateTasksState } from "../../../model/tasks/validate.ts";
import { TaskValidationError } from "../../../model/tasks/validation-error.ts";

const time = "2025-03-01T10:00:00.000Z";
const taskId = `task_${"1".repeat(32)}`;
const [projectId, goneId] = [`card_${"a".repeat(32)}`, `card_${"b".repeat(32)}`];
const appearance = { color: "cyan", lastKnownTitle: "Проект", lastKnownIcon: "", detached: false } as const;
const attachment = {
  id: `attachment_${"2".repeat(32)}`,
  type: "url",
  title: "",
  target: "https://a.b",
  createdAt: time,
};
const config = {
  workspaces: [{ id: "main", archived: true, blocks: [{ id: projectId, kind: "project", title: " Проект " }] }],
} as unknown as DashboardConfig;

/** One task with everything that a task can have. */
function createState(): TaskState {
  return {
    ...createInitialTasksState(),
    nextTaskNumber: 8,
    projectAppearance: { [projectId]: { ...appearance }, [goneId]: { ...appearance, detached: true } },
    tasks: [
      {
        id: taskId,
        number: 7,
        title: "Задача",
        description: "",
        statusId: "status_backlog",
        priority: "high",
        projectIds: [projectId, goneId],
        dates: { startDate: "2025-03-01", dueDate: null, releaseDate: "2025-03-01" },
        rank: 0.5,
        attachments: [{ ...attachment, type: "url" }],
        previousStatusId: null,
        createdAt: time,
        updatedAt: time,
        statusChangedAt: time,
        completedAt: null,
        trashedAt: null,
      },
    ],
  };
}

/** Changes members, given by their path, of a valid state. */
function stateWith(changes: Record<string, unknown>): unknown {
  const state: unknown = createState();
  for (const [path, value] of Object.entries(changes)) {
    const names = path.split(".");
    const last = names.pop() as string;
    const owner = names.reduce((record, name) => (record as Record<string, unknown>)[name], state);
    if (value === undefined) delete (owner as Record<string, unknown>)[last];
    else (owner as Record<string, unknown>)[last] = value;
  }
  return state;
}

const refusals: [code: string, changes: Record<string, unknown>, details: unknown][] = [
  ["TASKS_SCHEMA_UNSUPPORTED", { schemaVersion: "1", revision: 0 }, { schemaVersion: "1" }],
  ["TASKS_REVISION_INVALID", { revision: undefined, tasks: null }, { revision: undefined }],
  ["TASKS_NEXT_NUMBER_INVALID", { nextTaskNumber: 1.5 }, { nextTaskNumber: 1.5 }],
  ["TASKS_SETTINGS_INVALID", { settings: undefined }, null],
  ["TASKS_STATUSES_INVALID", { statuses: {} }, null],
  ["TASKS_PROJECT_APPEARANCE_INVALID", { projectAppearance: [] }, null],
  ["TASKS_ARRAY_INVALID", { tasks: null }, null],
  ["TASKS_SETTINGS_INVALID", { "settings.board": null }, { fieldName: "board" }],
  ["TASK_SETTINGS_DATE_FIELD_INVALID", { "settings.dateFields.dueDate": null }, { fieldName: "dueDate" }],
  ["TASK_STATUS_INVALID", { "statuses.1": "status_done" }, { index: 1 }],
  [
    "TASK_PROJECT_APPEARANCE_RECORD_INVALID",
    { [`projectAppearance.${goneId}`]: null, "tasks.0": null },
    { projectId: goneId },
  ],
  ["TASK_RECORD_INVALID", { "tasks.0": [] }, { taskIndex: 0 }],
  ["TASK_PROJECT_IDS_INVALID", { "tasks.0.projectIds": null }, { taskIndex: 0 }],
  ["TASK_DATES_INVALID", { "tasks.0.dates": null }, { taskIndex: 0 }],
  ["TASK_ATTACHMENTS_INVALID", { "tasks.0.attachments": {} }, { taskIndex: 0 }],
  ["TASK_ATTACHMENT_INVALID", { "tasks.0.attachments.1": "" }, { taskIndex: 0, attachmentIndex: 1 }],

  ["TASK_STATUS_ID_INVALID", { "statuses.0.id": "backlog" }, { index: 0, id: "backlog" }],
  ["TASK_STATUS_ID_DUPLICATE", { "statuses.1.id": " status_backlog " }, { id: "status_backlog" }],
  ["TASK_STATUS_SYSTEM_KEY_INVALID", { "statuses.0.systemKey": "" }, { id: "status_backlog", systemKey: "" }],
  ["TASK_STATUS_SYSTEM_KEY_DUPLICATE", { "statuses.1.systemKey": "backlog" }, { systemKey: "backlog" }],
  ["TASK_STATUS_LABEL_INVALID", { "statuses.0.label": "  " }, { id: "status_backlog" }],
  ["TASK_STATUS_COLOR_INVALID", { "statuses.0.color": null }, { id: "status_backlog" }],
  ["TASK_STATUS_POSITION_INVALID", { "statuses.0.position": "100" }, { id: "status_backlog", position: "100" }],
  ["TASK_STATUS_POSITION_DUPLICATE", { "statuses.0.position": 200 }, { position: 200 }],
  ["TASK_STATUS_ENABLED_INVALID", { "statuses.0.enabled": null }, { id: "status_backlog" }],
  ["TASK_STATUS_PROTECTED_INVALID", { "statuses.0.protected": 1 }, { id: "status_backlog" }],
  ["TASK_STATUS_TERMINAL_INVALID", { "statuses.0.terminalType": "" }, { id: "status_backlog", terminalType: "" }],
  ["TASK_SYSTEM_STATUS_MISSING", { "statuses.0.id": "status_own" }, { id: "status_backlog" }],
  [
    "TASK_SYSTEM_STATUS_CORRUPTED",
    { "statuses.0.systemKey": null },
    { id: "status_backlog", expectedSystemKey: "backlog", actualSystemKey: null },
  ],
  ["TASK_SYSTEM_STATUS_CORRUPTED", { "statuses.0.terminalType": "done" }, { id: "status_backlog" }],
  ["TASK_TERMINAL_STATUS_COUNT_INVALID", { "statuses.6.terminalType": null }, { doneCount: 0, trashCount: 1 }],
  [
    "TASK_WORKFLOW_ORDER_INVALID",
    { "statuses.2.position": 750 },
    { donePosition: 700, trashPosition: 800, workingStatusId: "status_to_do" },
  ],
  [
    "TASK_WORKFLOW_ORDER_INVALID",
    { "statuses.7.position": 650 },
    { donePosition: 700, trashPosition: 650, workingStatusId: null },
  ],
  ["TASK_TERMINAL_STATUS_CORRUPTED", { "statuses.6.enabled": false }, null],

  [
    "TASK_SETTINGS_STATUS_INVALID",
    { "settings.defaultStatusId": "toString" },
    { fieldName: "defaultStatusId", statusId: "toString" },
  ],
  ["TASK_SETTINGS_DEFAULT_STATUS_INVALID", { "statuses.0.enabled": false }, { defaultStatusId: "status_backlog" }],
  ["TASK_SETTINGS_DONE_STATUS_INVALID", { "settings.doneStatusId": "status_trash" }, null],
  ["TASK_SETTINGS_TRASH_STATUS_INVALID", { "settings.trashStatusId": "status_done" }, null],
  ["TASK_SETTINGS_DATE_FIELD_INVALID", { "settings.dateFields.startDate.enabled": null }, { fieldName: "startDate" }],
  [
    "TASK_SETTINGS_MILESTONE_INVALID",
    { "statuses.5.enabled": false, "settings.dateFields.releaseDate.enabled": false },
    { fieldName: "releaseDate", milestoneStatusId: "status_release" },
  ],
  [
    "TASK_SETTINGS_MILESTONE_ORDER_INVALID",
    { "settings.dateFields.dueDate.milestoneStatusId": "status_to_do" },
    { milestonePositions: [400, 300, 600] },
  ],
  ["TASK_SETTINGS_BOARD_INVALID", { "settings.board.defaultSort": "title" }, null],
  ["TASK_SETTINGS_WIDGET_INVALID", { "settings.widget.todayLimit": 101 }, null],

  ["TASK_ID_INVALID", { "tasks.0.id": "task_1" }, { index: 0, id: "task_1" }],
  ["TASK_ID_DUPLICATE", { "tasks.1": createState().tasks[0] }, { id: taskId }],
  ["TASK_NUMBER_INVALID", { "tasks.0.number": 0 }, { taskId, number: 0 }],
  ["TASK_NUMBER_DUPLICATE", { "tasks.1": { ...createState().tasks[0], id: `task_${"2".repeat(32)}` } }, { number: 7 }],
  ["TASK_TITLE_INVALID", { "tasks.0.title": "😀".repeat(101) }, { taskId }],
  ["TASK_DESCRIPTION_INVALID", { "tasks.0.description": null }, { taskId }],
  ["TASK_STATUS_REFERENCE_INVALID", { "tasks.0.statusId": "status_gone" }, { taskId, statusId: "status_gone" }],
  ["TASK_PROJECT_ID_INVALID", { "tasks.0.projectIds.1": null }, { taskId, projectId: null }],
  ["TASK_DATE_INVALID", { "tasks.0.dates.dueDate": "2025-02-30" }, { taskId, value: "2025-02-30" }],
  [
    "TASK_DATE_ORDER_INVALID",
    { "tasks.0.dates.releaseDate": "2025-02-28" },
    { taskId, dates: { startDate: "2025-03-01", dueDate: null, releaseDate: "2025-02-28" } },
  ],
  ["TASK_RANK_INVALID", { "tasks.0.rank": "1000" }, { taskId, rank: "1000" }],
  ["TASK_ATTACHMENT_ID_INVALID", { "tasks.0.attachments.0.id": undefined }, { taskId, index: 0, id: undefined }],
  ["TASK_ATTACHMENT_ID_DUPLICATE", { "tasks.0.attachments.1": attachment }, { taskId, id: attachment.id }],
  [
    "TASK_ATTACHMENT_TYPE_INVALID",
    { "tasks.0.attachments.0.type": "file" },
    { taskId, id: attachment.id, type: "file" },
  ],
  ["TASK_ATTACHMENT_FIELDS_INVALID", { "tasks.0.attachments.0.target": " " }, { taskId, id: attachment.id }],
  [
    "TASK_TIMESTAMP_INVALID",
    { "tasks.0.attachments.0.createdAt": null },
    { taskId, fieldName: "attachment.createdAt", value: null },
  ],
  [
    "TASK_PREVIOUS_STATUS_INVALID",
    { "tasks.0.previousStatusId": "status_gone" },
    { taskId, previousStatusId: "status_gone" },
  ],
  [
    "TASK_TIMESTAMP_INVALID",
    { "tasks.0.updatedAt": "2025-03-01T10:00:00Z" },
    { taskId, fieldName: "updatedAt", value: "2025-03-01T10:00:00Z" },
  ],
  ["TASK_TIMESTAMP_ORDER_INVALID", { "tasks.0.updatedAt": "2025-03-01T09:59:59.999Z" }, { taskId }],
  ["TASK_DONE_STATE_INVALID", { "tasks.0.statusId": "status_done" }, { taskId }],
  ["TASK_DONE_STATE_INVALID", { "tasks.0.completedAt": time }, { taskId }],
  [
    "TASK_TRASH_STATE_INVALID",
    { "tasks.0.statusId": "status_trash", "tasks.0.trashedAt": time, "tasks.0.previousStatusId": "status_done" },
    { taskId },
  ],
  ["TASK_TRASH_STATE_INVALID", { "tasks.0.previousStatusId": "status_backlog" }, { taskId }],
  ["TASKS_NEXT_NUMBER_CONFLICT", { nextTaskNumber: 7 }, { nextTaskNumber: 7, maxTaskNumber: 7 }],

  ["TASK_PROJECT_APPEARANCE_ID_INVALID", { "projectAppearance.card_1": appearance }, { projectId: "card_1" }],
  ["TASK_PROJECT_APPEARANCE_RECORD_INVALID", { [`projectAppearance.${projectId}.color`]: "red" }, { projectId }],
  ["TASK_PROJECT_DETACHED_FLAG_INVALID", { [`projectAppearance.${goneId}.detached`]: false }, { projectId: goneId }],
  ["TASK_PROJECT_APPEARANCE_MISSING", { [`projectAppearance.${goneId}`]: undefined }, { projectId: goneId }],
  ["TASK_PROJECT_DETACHED_FLAG_INVALID", { [`projectAppearance.${projectId}.detached`]: true }, { projectId }],
];

test("the first rule that a task file breaks is named with what broke it", () => {
  for (const [code, changes, details] of refusals) {
    const state = stateWith(changes);
    assert.throws(
      () => normalizeAndValidateTasksState(state, { config }),
      (error: unknown) => {
        assert.ok(error instanceof TaskValidationError, String(error));
        assert.deepEqual({ code: error.code, details: error.details }, { code, details });
        return error.statusCode === 500 && error.name === "TaskValidationError";
      },
      `${code} ${JSON.stringify(changes)}`,
    );
  }
});

test("control statuses may stand anywhere that their dates allow, a date that is switched off anywhere", () => {
  const inUse = { "settings.dateFields.startDate.milestoneStatusId": "status_backlog", "statuses.0.position": -100 };
  const switchedOff = { "settings.dateFields.dueDate": { enabled: false, milestoneStatusId: "status_to_do" } };
  for (const changes of [inUse, switchedOff]) normalizeAndValidateTasksState(stateWith(changes), { config });
});

test("unchanged tasks are judged again when the rules around them change", () => {
  const own = { ...createState().statuses[0], id: "status_own", systemKey: null, position: 150 };
  const previous = normalizeAndValidateTasksState(stateWith({ "statuses.8": own, "tasks.0.statusId": own.id }), {
    config,
  });
  const next = cloneJson(previous);
  next.statuses.pop();
  assert.throws(() => normalizeAndValidateTasksState(next, { config, previous }), {
    code: "TASK_STATUS_REFERENCE_INVALID",
  });

  const renamed = cloneJson(previous);
  renamed.tasks.push({
    ...(renamed.tasks[0] as TaskRecord),
    id: `task_${"2".repeat(32)}`,
    number: 6,
    title: " Новая ",
  });
  const valid = normalizeAndValidateTasksState(renamed, { config, previous });
  assert.equal(valid.tasks[0], previous.tasks[0]);
  assert.equal(valid.tasks[1]?.title, "Новая");
});

test("only absent members take defaults, and every member keeps its place", () => {
  const stored = {
    ...createState(),
    own: { kept: true },
    settings: {
      defaultPriority: "High",
      dateFields: { own: 1, dueDate: { milestoneStatusId: " status_release " } },
    },
    statuses: createState().statuses.map(({ id, systemKey, label, position, terminalType, protected: isProtected }) => {
      return { terminalType, own: null, position, label: ` ${label} `, id, systemKey, protected: isProtected };
    }),
    projectAppearance: { [` ${projectId} `]: { lastKnownTitle: " Проект " } },
    tasks: [
      {
        rank: 1,
        title: "\uFEFF Задача\n",
        priority: " high ",
        projectIds: [` ${projectId}`, projectId],
        ...{ id: taskId, number: 7, statusId: "status_backlog" },
        ...{ createdAt: time, updatedAt: time, statusChangedAt: time },
      },
    ],
  };
  const state = normalizeAndValidateTasksState(stored, { config });
  assert.equal(
    JSON.stringify(state.settings),
    JSON.stringify({
      defaultPriority: "normal",
      dateFields: {
        own: 1,
        dueDate: { milestoneStatusId: "status_release", enabled: true },
        startDate: { enabled: true, milestoneStatusId: "status_in_progress" },
        releaseDate: { enabled: true, milestoneStatusId: "status_release" },
      },
      defaultStatusId: "status_backlog",
      doneStatusId: "status_done",
      trashStatusId: "status_trash",
      board: { defaultSort: "manual", showDoneColumn: true, trashDisplayMode: "separate", cardDensity: "standard" },
      widget: { todayLimit: 3, overdueLimit: 3 },
    }),
  );
  assert.equal(
    JSON.stringify(state.statuses[0]),
    JSON.stringify({
      ...{ terminalType: null, own: null, position: 100, label: "Backlog", id: "status_backlog", systemKey: "backlog" },
      ...{ protected: false, color: "gray", enabled: true },
    }),
  );
  assert.equal(
    JSON.stringify(state.tasks[0]),
    JSON.stringify({
      ...{ rank: 1, title: "Задача", priority: "high", projectIds: [projectId] },
      ...{ id: taskId, number: 7, statusId: "status_backlog" },
      ...{ createdAt: time, updatedAt: time, statusChangedAt: time, description: "" },
      ...{ dates: { startDate: null, dueDate: null, releaseDate: null }, attachments: [] },
      ...{ previousStatusId: null, completedAt: null, trashedAt: null },
    }),
  );
  assert.deepEqual(state.projectAppearance, {
    [projectId]: { lastKnownTitle: "Проект", color: "gray", lastKnownIcon: "", detached: false },
  });
  assert.deepEqual(state.own, { kept: true });
  assert.equal(JSON.stringify(normalizeAndValidateTasksState(state, { config })), JSON.stringify(state));
});

test("dates and timestamps name real moments in exactly one form", () => {
  for (const date of ["2024-02-29", "2000-02-29", "0100-01-01", "9999-12-31"]) assert.ok(isValidDateOnly(date), date);
  for (const date of [
    "2023-02-29",
    "1900-02-29",
    "2025-04-31",
    "0099-12-31",
    "2025-13-01",
    "2025-1-1",
    " 2025-01-01",
  ]) {
    assert.ok(!isValidDateOnly(date), date);
  }
  for (const timestamp of [time, "2024-02-29T23:59:59.999Z", "+010000-01-31T00:00:00.000Z"]) {
    assert.ok(isValidIsoTimestamp(timestamp), timestamp);
  }
  const rest = ["2025-02-30T00:00:00.000Z", "2025-03-01T24:00:00.000Z", "2025-03-01T10:00:00.000+00:00", "2025-03-01"];
  for (const timestamp of [...rest, "2025-03-01t10:00:00.000z", "-000000-01-01T00:00:00.000Z", null]) {
    assert.ok(!isValidIsoTimestamp(timestamp), String(timestamp));
  }
});
