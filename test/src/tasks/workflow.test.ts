/*
 * Checks over HTTP how changes to the workflow carry along what depends on it: positions, tasks,
 * the default status and the control statuses of dates. Each test starts an API with its own data,
 * brings it into the awkward state by ordinary changes, and compares the answer or the state read
 * afterwards. Expected refusals go through the plain call, because the helper for changes throws
 * on them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type {
  StatusChanged,
  StatusCreated,
  StatusDeleted,
  TaskChanged,
  WorkflowReset,
} from "../../../model/tasks/api.ts";
import { startTaskApi } from "./task-api.ts";

test("new statuses go before Done, and all are spaced anew when no place is left", async (context) => {
  const { change } = await startTaskApi(context);
  const positions: number[] = [];
  let workflow: StatusCreated["workflow"] | null = null;
  for (let count = 0; count < 8; count += 1) {
    const created = await change<StatusCreated>("POST", "/statuses", { label: "Новый" });
    positions.push(created.status.position);
    workflow = created.workflow;
  }
  // Each new position is the midpoint between the status before Done and Done, rounded down: 600
  // and 700 give 650, then 650 and 700 give 675, and so on to 699. Nothing fits between 699 and
  // 700, so the eighth creation first spaces all statuses by 100, which puts its neighbours at
  // 1300 and 1400 and itself at 1350.
  assert.deepEqual(positions, [650, 675, 687, 693, 696, 698, 699, 1350]);
  assert.deepEqual(
    workflow?.statuses.slice(-4).map(({ position }) => position),
    [1300, 1350, 1400, 1500],
  );
});

test("a status hands over its role and its tasks before it is switched off", async (context) => {
  const { change, call, state } = await startTaskApi(context);
  for (const statusId of ["status_to_do", "status_backlog", "status_backlog"]) {
    await change("POST", "/", { title: "Задача", statusId });
  }
  const switchOff = { enabled: false, workflowSettingsPatch: { defaultStatusId: "status_to_do" } };
  // The revision is written out because call adds none: three creations have brought it to 4. Two
  // of those tasks are in the backlog, and with no target for them the change is refused.
  const refusal = await call("PATCH", "/statuses/status_backlog", { ...switchOff, expectedRevision: 4 });
  assert.deepEqual(refusal.body.error?.details, { statusId: "status_backlog", taskCount: 2 });

  const { migratedTaskCount } = await change<StatusChanged>("PATCH", "/statuses/status_backlog", {
    ...switchOff,
    migrationTargetStatusId: "status_to_do",
  });
  assert.equal(migratedTaskCount, 2);
  const { tasks, settings } = await state();
  // The moved tasks line up behind the one already there: rank 1000 stays, and the two arrivals
  // get 2000 and 3000 in their old order.
  assert.deepEqual(
    tasks.map(({ number, statusId, rank }) => [number, statusId, rank]),
    [
      [1, "status_to_do", 1000],
      [2, "status_to_do", 2000],
      [3, "status_to_do", 3000],
    ],
  );
  assert.equal(settings.defaultStatusId, "status_to_do");
});

test("tasks in Trash find a way back when their status is deleted or the workflow is reset", async (context) => {
  const { change, state } = await startTaskApi(context);
  const createStatus = async () => (await change<StatusCreated>("POST", "/statuses", { label: "Свой" })).status.id;
  const createTask = async (statusId: string) =>
    (await change<TaskChanged>("POST", "/", { title: "Задача", statusId })).task.id;

  const deletedStatus = await createStatus();
  // One task of the status goes to Trash and a second stays in place. Deletion counts just the
  // second as migrated, yet the first must also stop pointing at the lost status.
  await change("POST", `/${await createTask(deletedStatus)}/trash`);
  await createTask(deletedStatus);
  const deletion = { targetStatusId: "status_release" };
  const { migratedTaskCount } = await change<StatusDeleted>("DELETE", `/statuses/${deletedStatus}`, deletion);
  assert.equal(migratedTaskCount, 1);

  const removedStatus = await createStatus();
  await change("POST", `/${await createTask(removedStatus)}/trash`);
  await createTask(removedStatus);
  // Both settings now point at the custom status, so the reset has to replace both. The
  // switched-off release date is expected to stay off.
  await change("PATCH", "/settings", {
    defaultStatusId: removedStatus,
    dateFields: { releaseDate: { enabled: false, milestoneStatusId: removedStatus } },
  });
  const reset = await change<WorkflowReset>("POST", "/workflow/reset");
  // The first custom status was deleted earlier, so one is left for the reset to remove.
  assert.deepEqual([reset.migratedTaskCount, reset.removedCustomStatusCount], [1, 1]);

  const { tasks, settings, statuses } = await state();
  assert.deepEqual(
    tasks.map(({ statusId, previousStatusId }) => [statusId, previousStatusId]),
    [
      ["status_trash", "status_release"],
      ["status_release", null],
      ["status_trash", "status_backlog"],
      ["status_backlog", null],
    ],
  );
  assert.equal(statuses.length, 8);
  assert.equal(settings.defaultStatusId, "status_backlog");
  assert.deepEqual(settings.dateFields.releaseDate, { enabled: false, milestoneStatusId: "status_release" });
});

test("only the dates in use ask for an order of their control statuses", async (context) => {
  const { change, call, state } = await startTaskApi(context);
  await change("PATCH", "/settings", { dateFields: { releaseDate: { enabled: false } } });
  const { statuses } = await state();
  const working = statuses.filter(({ terminalType }) => terminalType === null).map(({ id }) => id);
  const others = working.filter((id) => id !== "status_release");
  // With the release date off, its control status may move to the very front. The list holds the
  // working statuses alone, without those that have a terminal type.
  await change("POST", "/statuses/reorder", { orderedStatusIds: ["status_release", ...others] });

  await change("PATCH", "/settings", { dateFields: { startDate: { milestoneStatusId: "status_to_do" } } });
  const expectedRevision = (await state()).revision;
  const refusal = await call("PATCH", "/settings", {
    dateFields: { releaseDate: { enabled: true } },
    expectedRevision,
  });
  // Switching the release date on brings its control status back into the check, and it now stands
  // before that of the start date.
  assert.deepEqual([refusal.status, refusal.body.error?.code], [422, "INVALID_MILESTONE_ORDER"]);
});
