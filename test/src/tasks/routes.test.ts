import assert from "node:assert/strict";
import fs from "node:fs";
import path from "node:path";
import { test } from "node:test";
import type { LifecyclePreview, StatusCreated, TaskChanged } from "../../../model/tasks/api.ts";
import { createTaskAttachmentService } from "../../../src/tasks/attachments.ts";
import { cardId, startTaskApi } from "./task-api.ts";

const FILE = "C:\\план.txt";
const attachmentService = createTaskAttachmentService({
  stat: async () => ({ isFile: () => true, isDirectory: () => false }),
  open: async () => {},
});

test("every route answers in its envelope", async (context) => {
  const { call } = await startTaskApi(context, { attachmentService });
  let expectedRevision = 1;
  const used = new Set<string>();
  /** Each change raises the revision by one. */
  async function expectAnswer(route: string, body: object | undefined, members: string, status = 200) {
    const [method = "", url = ""] = route.split(" ");
    const answer = await call<Record<string, unknown>>(method, url, body);
    assert.equal(answer.status, status, `${route}: ${JSON.stringify(answer.body)}`);
    assert.equal(answer.body.ok, true);
    assert.equal(Object.keys(answer.body.data).sort().join(" "), members, route);
    if (body && "expectedRevision" in body) assert.equal(answer.body.data.revision, ++expectedRevision, route);
    used.add(route.replace(/(task|attachment|card|status)_[0-9a-f]{32}/g, ":id"));
    return answer.body.data;
  }

  const attachments = [{ type: "local_file", target: FILE }];
  const payload = { title: "Задача", attachments, expectedRevision };
  const { task } = (await expectAnswer("POST /", payload, "revision task", 201)) as unknown as TaskChanged;
  const status = { label: "Проверка", expectedRevision };
  const created = await expectAnswer("POST /statuses", status, "revision status workflow", 201);
  const { id: statusId } = (created as unknown as StatusCreated).status;
  const working = ["backlog", "specification", "to_do", "in_progress", "ready_to_release", "release"];
  const orderedStatusIds = [...working.map((key) => `status_${key}`), statusId];
  const attachmentId = task.attachments[0]?.id;

  const steps: [route: string, payload: object | undefined, members: string][] = [
    ["GET /state", undefined, "projects revision settings statuses tasks"],
    ["GET /widget", undefined, "activeCount date overdue revision today"],
    [`PATCH /${task.id}`, { title: "Новая" }, "revision task"],
    [`POST /${task.id}/move`, { targetStatusId: statusId }, "revision task"],
    [`PATCH /projects/${cardId("a")}/appearance`, { color: "pink" }, "project revision"],
    ["PATCH /settings", { board: { cardDensity: "compact" } }, "revision settings workflow"],
    [`PATCH /statuses/${statusId}`, { color: "red" }, "migratedTaskCount revision status workflow"],
    ["POST /statuses/reorder", { orderedStatusIds }, "revision workflow"],
    [
      `DELETE /statuses/${statusId}`,
      { targetStatusId: "status_to_do" },
      "deletedStatusId migratedTaskCount revision workflow",
    ],
    ["POST /workflow/reset", {}, "migratedTaskCount removedCustomStatusCount revision workflow"],
    [`POST /${task.id}/attachments/${attachmentId}/open`, undefined, "attachmentId opened taskId type"],
    [`POST /${task.id}/trash`, {}, "revision task"],
    [`POST /${task.id}/restore`, {}, "revision task"],
    [`POST /${task.id}/trash`, {}, "revision task"],
    [`DELETE /${task.id}`, {}, "deletedTaskId revision"],
  ];
  for (const [route, payload, members] of steps) {
    await expectAnswer(route, payload && { ...payload, expectedRevision }, members);
  }

  const operation = { type: "set_card_kind", cardId: cardId("c"), nextKind: "project" };
  const preview = (await expectAnswer(
    "POST /project-lifecycle/preview",
    { operation },
    "affectedTasks expectedConfigChecksum expectedRevision operation previewToken projectChanges replacementProjects requiresResolution",
  )) as unknown as LifecyclePreview;
  const { expectedConfigChecksum, previewToken } = preview;
  await expectAnswer(
    "POST /project-lifecycle/apply",
    { operation, resolutions: {}, expectedRevision, expectedConfigChecksum, previewToken },
    "config configChecksum lifecycle revision snapshotId state transactionId",
  );
  assert.equal(used.size, 18);
});

test("the first thing wrong with a request decides its refusal", async (context) => {
  const { call, change, dataFolder } = await startTaskApi(context, { attachmentService });
  const { task } = await change<TaskChanged>("POST", "/", { title: "Задача" });
  await change("PATCH", "/settings");
  const tasksPath = path.join(dataFolder, "tasks.json");
  const before = fs.readFileSync(tasksPath, "utf8");
  const at = (payload: object) => ({ ...payload, expectedRevision: 3 });
  const stale = (payload: object) => ({ ...payload, expectedRevision: 2 });

  const cases: [route: string, body: unknown, status: number, code: string, details?: unknown][] = [
    ["PATCH /settings", [], 400, "TASK_PAYLOAD_INVALID"],
    ["POST /", undefined, 400, "TASKS_EXPECTED_REVISION_INVALID", {}],
    ["POST /", { expectedRevision: "3" }, 400, "TASKS_EXPECTED_REVISION_INVALID", { expectedRevision: "3" }],
    // Unknown members, then the revision, then the values.
    ["POST /", stale({ name: 1, note: 2 }), 400, "TASK_CREATE_FIELD_FORBIDDEN", { fields: ["name", "note"] }],
    ["POST /", stale({ title: 5 }), 409, "TASKS_REVISION_CONFLICT", { expectedRevision: 2, actualRevision: 3 }],
    ["POST /", at({ title: 5 }), 422, "TASK_FIELD_INVALID", { fieldName: "title" }],
    ["POST /", at({ title: " " }), 422, "TASK_FIELD_REQUIRED", { fieldName: "title" }],
    ["POST /", at({ title: "я".repeat(201) }), 422, "TASK_FIELD_TOO_LONG", { fieldName: "title", maxLength: 200 }],
    ["POST /", at({ title: "т", description: null }), 422, "TASK_FIELD_INVALID", { fieldName: "description" }],
    ["POST /", at({ title: "т", priority: null }), 422, "TASK_PRIORITY_INVALID", { priority: null }],
    ["POST /", at({ title: "т", priority: "toString" }), 422, "TASK_PRIORITY_INVALID", { priority: "toString" }],
    ["POST /", at({ title: "т", projectIds: ["x"] }), 404, "PROJECT_NOT_FOUND", { projectId: "x" }],
    ["POST /", at({ title: "т", statusId: "status_trash" }), 422, "TASK_TRASH_ENDPOINT_REQUIRED"],
    ["POST /", at({ title: "т", dates: { dueDate: "2025-02-30" } }), 422, "TASK_DATE_INVALID"],
    [
      "POST /",
      at({ title: "т", dates: { startDate: "2025-03-02", releaseDate: "2025-03-01" } }),
      422,
      "INVALID_DATE_ORDER",
      { dates: { startDate: "2025-03-02", dueDate: null, releaseDate: "2025-03-01" } },
    ],
    [
      "POST /",
      at({ title: "т", attachments: [{ type: "url", target: "https://a.b", createdAt: "" }] }),
      400,
      "TASK_ATTACHMENT_FIELD_FORBIDDEN",
      { fields: ["createdAt"] },
    ],
    ["POST /", at({ title: "т", attachments: [{ type: "url", target: "a" }] }), 422, "TASK_ATTACHMENT_URL_INVALID"],
    [
      "POST /",
      at({ title: "т", attachments: [{ type: "managed_file" }] }),
      422,
      "TASK_MANAGED_ATTACHMENT_NOT_IMPLEMENTED",
    ],
    [`PATCH /${task.id}`, stale({ statusId: "status_done" }), 400, "TASK_UPDATE_FIELD_FORBIDDEN"],
    [`PATCH /${task.id}`, stale({}), 400, "TASK_PATCH_EMPTY"],
    [`PATCH /${task.id}`, at({ attachments: [{ id: "x" }] }), 404, "TASK_ATTACHMENT_NOT_FOUND", { id: "x", index: 0 }],
    ["PATCH /nobody", at({ title: "т" }), 404, "TASK_NOT_FOUND", { taskId: "nobody" }],
    [`POST /${task.id}/move`, at({}), 422, "TASK_FIELD_INVALID", { fieldName: "targetStatusId" }],
    [`POST /${task.id}/trash`, { note: "x" }, 400, "TASKS_EXPECTED_REVISION_INVALID"],
    [`POST /${task.id}/trash`, at({ note: "x" }), 400, "TASK_TRASH_FIELD_FORBIDDEN", { fields: ["note"] }],
    [`POST /${task.id}/restore`, at({}), 409, "TASK_NOT_IN_TRASH", { taskId: task.id }],
    [`DELETE /${task.id}`, at({}), 409, "TASK_NOT_IN_TRASH", { taskId: task.id }],
    [`POST /${task.id}/attachments/x/open`, { expectedRevision: 1 }, 400, "TASK_ATTACHMENT_OPEN_FIELD_FORBIDDEN"],
    [`POST /${task.id}/attachments/x/open`, {}, 404, "TASK_ATTACHMENT_NOT_FOUND"],
    ["PATCH /projects/nobody/appearance", at({ color: "red" }), 422, "TASK_PROJECT_COLOR_INVALID"],
    ["PATCH /projects/__proto__/appearance", at({ color: "pink" }), 404, "PROJECT_NOT_FOUND"],
    ["PATCH /settings", at({ doneStatusId: "status_to_do" }), 400, "TASK_SETTINGS_FIELD_FORBIDDEN"],
    ["PATCH /settings", at({ defaultStatusId: "status_done" }), 422, "STATUS_TARGET_INVALID"],
    ["PATCH /settings", at({ board: { defaultSort: "toString" } }), 422, "TASK_SETTINGS_BOARD_INVALID"],
    ["PATCH /settings", at({ widget: { todayLimit: 101 } }), 422, "TASK_SETTINGS_WIDGET_INVALID"],
    [
      "PATCH /settings",
      at({ dateFields: { startDate: { milestoneStatusId: "status_release" } } }),
      422,
      "INVALID_MILESTONE_ORDER",
      { milestonePositions: [600, 500, 600] },
    ],
    ["POST /statuses", at({ label: "x", position: 900 }), 422, "TASK_WORKFLOW_ORDER_INVALID"],
    ["POST /statuses", at({ label: "x", position: 700 }), 409, "TASK_STATUS_POSITION_DUPLICATE", { position: 700 }],
    ["PATCH /statuses/status_backlog", at({ label: "x" }), 409, "SYSTEM_STATUS_LABEL_PROTECTED"],
    ["PATCH /statuses/status_done", at({ enabled: false }), 409, "PROTECTED_STATUS"],
    [
      "PATCH /statuses/status_backlog",
      at({ enabled: false }),
      409,
      "STATUS_IN_USE_BY_SETTINGS",
      { statusId: "status_backlog", usages: ["defaultStatusId"] },
    ],
    [
      "PATCH /statuses/status_to_do",
      at({ enabled: true, migrationTargetStatusId: "status_release" }),
      400,
      "STATUS_MIGRATION_TARGET_UNEXPECTED",
    ],
    ["DELETE /statuses/status_to_do", at({}), 409, "PROTECTED_STATUS", { statusId: "status_to_do" }],
    [
      "POST /statuses/reorder",
      at({ orderedStatusIds: ["status_to_do", "status_to_do", "status_done"] }),
      422,
      "TASK_STATUS_ORDER_INVALID",
      {
        duplicateIds: ["status_to_do"],
        missingIds: [
          "status_backlog",
          "status_specification",
          "status_in_progress",
          "status_ready_to_release",
          "status_release",
        ],
        unknownIds: ["status_done"],
      },
    ],
    ["POST /workflow/reset", at({ migrationTargetStatusId: "status_done" }), 422, "STATUS_MIGRATION_TARGET_INVALID"],
    ["POST /project-lifecycle/preview", undefined, 400, "PROJECT_LIFECYCLE_OPERATION_INVALID"],
  ];
  for (const [route, body, status, code, details] of cases) {
    const [method = "", url = ""] = route.split(" ");
    const answer = await call(method, url, body);
    const name = `${route} ${JSON.stringify(body)} → ${JSON.stringify(answer.body)}`;
    assert.deepEqual([answer.status, answer.body.ok, answer.body.error?.code], [status, false, code], name);
    if (details) assert.deepEqual(answer.body.error?.details ?? {}, details, name);
  }
  assert.equal(fs.readFileSync(tasksPath, "utf8"), before);
});

test("a damaged file refuses every change alike, also one whose attachments must be looked up first", async (context) => {
  const { call, change, dataFolder } = await startTaskApi(context, { attachmentService });
  const attachments = [{ type: "local_file", target: FILE }];
  const { task } = await change<TaskChanged>("POST", "/", { title: "Задача", attachments });
  const tasksPath = path.join(dataFolder, "tasks.json");
  const sound = fs.readFileSync(tasksPath, "utf8");
  fs.writeFileSync(tasksPath, sound.replace('"Задача"', '""'));
  for (const patch of [{ title: "Новая" }, { attachments: [{ id: task.attachments[0]?.id }] }]) {
    const { status, body } = await call("PATCH", `/${task.id}`, { ...patch, expectedRevision: 2 });
    assert.deepEqual([status, body.error?.code], [422, "TASK_TITLE_INVALID"]);
  }
  // Once somebody has mended the file, work goes on.
  fs.writeFileSync(tasksPath, sound);
  await change("PATCH", `/${task.id}`, { title: "Новая" });
});

test("of two changes built on one revision, one is made and the other refused as stale", async (context) => {
  const { call, state } = await startTaskApi(context);
  const answers = await Promise.all(
    ["Первая", "Вторая"].map((title) => call("POST", "/", { title, expectedRevision: 1 })),
  );
  assert.deepEqual(answers.map(({ status }) => status).sort(), [201, 409]);
  const { revision, tasks } = await state();
  assert.deepEqual([revision, tasks.length], [2, 1]);
});

test("an attachment on a computer that does not answer holds up nothing but its own request", async (context) => {
  let answerOfShare = () => {};
  const answered = new Promise<void>((resolve) => {
    answerOfShare = resolve;
  });
  const { call, change } = await startTaskApi(context, {
    attachmentService: createTaskAttachmentService({
      stat: () => answered.then(() => ({ isFile: () => true, isDirectory: () => false })),
    }),
  });
  const attachments = [{ type: "local_file", target: "\\\\server\\share\\план.txt" }];
  const waiting = call("POST", "/", { title: "Со вложением", attachments, expectedRevision: 2 });
  await change("POST", "/", { title: "Без вложения" });
  answerOfShare();
  assert.equal((await waiting).status, 201);
});
