import assert from "node:assert/strict";
import { test } from "node:test";
import type {
  LifecycleApplyResult,
  LifecycleOperation,
  LifecyclePreview,
  ProjectResolutions,
  TaskChanged,
} from "../../../model/tasks/api.ts";
import { cardId, startTaskApi } from "./task-api.ts";

type Api = Awaited<ReturnType<typeof startTaskApi>>;

const [first, second, archived] = [cardId("a"), cardId("b"), cardId("d")];
const setKind = (id: string, nextKind: "project" | "collection"): LifecycleOperation => ({
  type: "set_card_kind",
  cardId: id,
  nextKind,
});
const deleteOld: LifecycleOperation = { type: "delete_archived_workspace", workspaceId: "old" };

async function previewOf({ call }: Api, operation: LifecycleOperation) {
  const { body } = await call<LifecyclePreview>("POST", "/project-lifecycle/preview", { operation });
  const { expectedRevision, expectedConfigChecksum, previewToken } = body.data;
  return { preview: body.data, seen: { operation, expectedRevision, expectedConfigChecksum, previewToken } };
}

async function apply(api: Api, operation: LifecycleOperation, resolutions: ProjectResolutions) {
  const { seen } = await previewOf(api, operation);
  return api.call<LifecycleApplyResult>("POST", "/project-lifecycle/apply", { ...seen, resolutions });
}

const createTask = async ({ change }: Api, projectIds: string[]) =>
  (await change<TaskChanged>("POST", "/", { title: "Задача", projectIds })).task;

test("tasks follow what was decided for a project that leaves the dashboard", async (context) => {
  const cases: [resolution: ProjectResolutions[string], projectIds: string[], isChanged: boolean][] = [
    [{ action: "keep" }, [first, second, archived], false],
    [{ action: "unlink" }, [first, archived], true],
    [{ action: "replace", replacementProjectId: archived }, [first, archived], true],
  ];
  for (const [resolution, projectIds, isChanged] of cases) {
    const api = await startTaskApi(context);
    const task = await createTask(api, [first, second, archived]);
    const { status, body } = await apply(api, setKind(second, "collection"), { [second]: resolution });
    assert.equal(status, 200, JSON.stringify(body.error));
    assert.deepEqual(body.data.state.tasks[0]?.projectIds, projectIds);
    assert.deepEqual(body.data.lifecycle.updatedTaskIds, isChanged ? [task.id] : []);
    assert.equal(body.data.config.workspaces[0]?.blocks[1]?.kind, "collection");
    assert.deepEqual(await api.state(), body.data.state);
  }
});

test("a kept project stays with its tasks, goes to no others, and returns with its card", async (context) => {
  const api = await startTaskApi(context);
  const task = await createTask(api, [second]);
  const other = await createTask(api, []);
  await api.change("PATCH", `/projects/${second}/appearance`, { color: "pink" });
  await apply(api, setKind(second, "collection"), { [second]: { action: "keep" } });

  const findProject = async () => (await api.state()).projects.find(({ id }) => id === second);
  const gone = {
    id: second,
    title: "Второй",
    icon: "📦",
    workspaceId: null,
    archived: false,
    detached: true,
    color: "pink",
  };
  assert.deepEqual(await findProject(), gone);
  await api.change("PATCH", `/${task.id}`, { projectIds: [second, first] });
  const { revision: expectedRevision } = await api.state();
  const refusal = await api.call("PATCH", `/${other.id}`, { projectIds: [second], expectedRevision });
  assert.equal(refusal.body.error?.code, "PROJECT_NOT_FOUND");

  const returned = await apply(api, setKind(second, "project"), {});
  assert.deepEqual(returned.body.data.lifecycle.appearedProjectIds, [second]);
  assert.deepEqual(await findProject(), { ...gone, workspaceId: "main", detached: false });
});

test("an archived workspace is deleted with a decision for each of its projects", async (context) => {
  const api = await startTaskApi(context);
  const { preview } = await previewOf(api, deleteOld);
  assert.deepEqual(
    preview.projectChanges.disappearing.map(({ id, relatedTaskCount }) => [id, relatedTaskCount]),
    [[archived, 0]],
  );
  const { body } = await apply(api, deleteOld, { [archived]: { action: "unlink" } });
  assert.deepEqual(
    body.data.config.workspaces.map(({ id }) => id),
    ["main"],
  );
});

test("an apply is refused when anything that its preview showed has changed", async (context) => {
  const api = await startTaskApi(context);
  const keep: ProjectResolutions[string] = { action: "keep" };
  const { seen } = await previewOf(api, deleteOld);
  const resolutions = { [archived]: keep };
  const digits = "0".repeat(64);
  const cases: [change: object, status: number, code: string][] = [
    [{ note: 1 }, 400, "PROJECT_LIFECYCLE_APPLY_FIELD_FORBIDDEN"],
    [{ expectedRevision: 0 }, 400, "TASKS_EXPECTED_REVISION_INVALID"],
    [{ previewToken: "x" }, 400, "PROJECT_LIFECYCLE_PREVIEW_TOKEN_INVALID"],
    [{ expectedRevision: 2, expectedConfigChecksum: digits }, 409, "TASKS_REVISION_CONFLICT"],
    [{ expectedConfigChecksum: digits, previewToken: digits }, 409, "CONFIG_CHECKSUM_CONFLICT"],
    [{ previewToken: digits, resolutions: {} }, 409, "PROJECT_LIFECYCLE_PREVIEW_STALE"],
    [{ resolutions: undefined }, 400, "PROJECT_LIFECYCLE_RESOLUTIONS_INVALID"],
    [{ resolutions: {} }, 422, "PROJECT_LIFECYCLE_RESOLUTION_MISSING"],
    [{ resolutions: { ...resolutions, [first]: keep } }, 422, "PROJECT_LIFECYCLE_RESOLUTION_PROJECT_UNEXPECTED"],
    [
      { resolutions: { [archived]: { action: "keep", replacementProjectId: null } } },
      422,
      "PROJECT_LIFECYCLE_REPLACEMENT_FORBIDDEN",
    ],
    [
      { resolutions: { [archived]: { action: "replace", replacementProjectId: archived } } },
      422,
      "PROJECT_LIFECYCLE_REPLACEMENT_INVALID",
    ],
    [
      { operation: { type: "delete_archived_workspace", workspaceId: "main" } },
      409,
      "PROJECT_LIFECYCLE_WORKSPACE_NOT_ARCHIVED",
    ],
    [{ operation: setKind(first, "project") }, 409, "PROJECT_LIFECYCLE_NO_CHANGE"],
  ];
  for (const [difference, status, code] of cases) {
    const answer = await api.call("POST", "/project-lifecycle/apply", { ...seen, resolutions, ...difference });
    assert.deepEqual([answer.status, answer.body.error?.code], [status, code]);
  }
  const token = { previewToken: seen.previewToken.toUpperCase() };
  const answer = await api.call("POST", "/project-lifecycle/apply", { ...seen, resolutions, ...token });
  assert.equal(answer.status, 200);
});
