import assert from "node:assert/strict";
import { test } from "node:test";
import type { HealthReport } from "../../model/health.ts";
import { catchUp } from "../../public/dashboard/catch-up.ts";
import { getActiveWorkspace } from "../../public/dashboard/document.ts";
import { saveAndRender } from "../../public/dashboard/saving.ts";
import { startDashboard } from "../../public/dashboard/start.ts";
import { dashboard } from "../../public/dashboard/state.ts";
import * as workspaces from "../../public/dashboard/workspaces/workspaces.ts";
import { page, publish } from "../../public/global.ts";
import { createRuntime } from "../../public/runtime/runtime.ts";
import { createTaskStore } from "../../public/tasks/store.ts";
import { createFakeServer } from "./fake-server.ts";

const card = (title: string, kind = "collection") => ({ title, kind, icon: "📦", links: [] });
const { server, requests } = createFakeServer({
  activeWorkspaceId: "work",
  workspaces: [
    { id: "work", title: "Работа", blocks: [card("A")] },
    { id: "home", title: "Дом", blocks: [card("B")] },
    { id: "old", title: "Старое", archived: true, blocks: [card("C", "project")] },
  ],
});

let gateVersion = 1;
let revision = 1;
let answersToQuestions = true;
/** What the user sees happen. */
const seen: string[] = [];
const taskLoads: number[] = [];

const getHealth = async () =>
  ({
    mode: "normal",
    primaryState: "healthy",
    startedAt: "today",
    gateVersion,
    capabilities: { dashboard: true, taskBoard: true, normalMutations: true },
    taskStorage: { revision },
  }) as HealthReport;
const store = createTaskStore({
  async getState() {
    taskLoads.push(revision);
    return { revision, settings: {}, statuses: [], projects: [], tasks: [] } as never;
  },
});
publish("TamselTasks", { api: { getHealth } as never, store });
publish(
  "TamselRuntime",
  createRuntime({ getHealth, showPanel() {}, markMutationsDisabled() {}, wait: async () => {} }),
);

const shown = () => `${getActiveWorkspace()?.title} of ${dashboard.currentConfig?.workspaces.length}`;
const nothing = () => {};

test.before(() =>
  startDashboard({
    ...requests,
    setUpHeader: nothing,
    updateHeaderControls: nothing,
    drawHeader: nothing,
    drawSettings: nothing,
    drawGrid: () => seen.push(shown()),
    cancelDrags: nothing,
    showDashboardScreen: nothing,
    playEntryAnimation: nothing,
    announceDashboard: nothing,
    onVisibleAgain: nothing,
    hasOpenDialog: () => false,
    whenReleased: async () => {},
    showStatus: nothing,
    showNotification: ({ title }) => seen.push(title ?? ""),
    showConfirmDialog: async () => answersToQuestions,
  }),
);

test.beforeEach(() => {
  seen.length = 0;
  taskLoads.length = 0;
});

test("a workspace is switched at once, and back when that can't be saved", async () => {
  await workspaces.switchActiveWorkspace("home");
  assert.equal(server.config.activeWorkspaceId, "home");
  assert.equal(seen[0], "Дом of 3");

  server.failure = "CONFIG_SAVE_FAILED";
  await assert.rejects(workspaces.switchActiveWorkspace("work"));
  assert.equal(seen.at(-1), "Дом of 3");
  await workspaces.switchActiveWorkspace("work");
  assert.equal(server.config.activeWorkspaceId, "work");
});

test("a workspace is created once, however often the button is pressed", async () => {
  dashboard.isEditMode = true;
  dashboard.isWorkspaceAddOpen = true;
  server.failure = "CONFIG_SAVE_FAILED";
  await assert.rejects(workspaces.createWorkspace("дом", ""));
  assert.deepEqual([shown(), dashboard.isWorkspaceAddOpen], ["Работа of 3", true]);

  await Promise.all([workspaces.createWorkspace("дом", " "), workspaces.createWorkspace("дом", " ")]);
  const created = server.config.workspaces.at(-1);
  assert.deepEqual(
    [created?.id, created?.title, created?.icon, created?.blocks.length, server.config.workspaces.length],
    ["дом-1", "дом 1", "🌙", 3, 4],
  );
  assert.deepEqual([shown(), dashboard.isWorkspaceAddOpen], ["дом 1 of 4", false]);
});

test("archiving, restoring and deleting keep a workspace to work in", async () => {
  answersToQuestions = false;
  await workspaces.archiveWorkspace("дом-1");
  assert.equal(getActiveWorkspace()?.id, "дом-1");
  answersToQuestions = true;
  await workspaces.archiveWorkspace("дом-1");
  assert.equal(getActiveWorkspace()?.id, "work");
  await workspaces.restoreArchivedWorkspace("дом-1");
  assert.equal(getActiveWorkspace()?.id, "дом-1");

  assert.equal(await workspaces.deleteArchivedWorkspace("дом-1"), false);
  assert.equal(seen.at(-1), "Workspace ещё не в архиве");
  await workspaces.archiveWorkspace("дом-1");
  server.failure = "CONFIG_SAVE_FAILED";
  await assert.rejects(workspaces.deleteArchivedWorkspace("дом-1"));
  assert.deepEqual(
    dashboard.currentConfig?.workspaces.map(({ id }) => id),
    ["work", "home", "old", "дом-1"],
  );
  assert.equal(await workspaces.deleteArchivedWorkspace("дом-1"), true);

  await workspaces.archiveWorkspace("home");
  await workspaces.archiveWorkspace("work");
  assert.equal(seen.at(-1), "Нельзя убрать последний workspace");
  await workspaces.restoreArchivedWorkspace("home");
});

test("a workspace with projects is deleted together with their place in the tasks", async () => {
  await assert.rejects(workspaces.deleteArchivedWorkspace("old"), /не инициализирован/);
  const operations: unknown[] = [];
  publish("TamselTasks", {
    projectLifecycle: {
      async run(operation) {
        operations.push(operation);
        if (operations.length === 1) return { status: "cancelled", preview: null, result: null };
        server.change((config) => {
          config.workspaces = config.workspaces.filter(({ id }) => id !== "old");
        });
        const { body, etag } = await requests.loadConfig();
        return { status: "applied", preview: null, result: { config: body, configChecksum: etag?.slice(1, -1) } };
      },
    },
  });
  assert.equal(await workspaces.deleteArchivedWorkspace("old"), false);
  assert.equal(await workspaces.deleteArchivedWorkspace("old"), true);
  assert.deepEqual(operations[0], { type: "delete_archived_workspace", workspaceId: "old" });
  await workspaces.saveWorkspaceMeta("home", "РАБОТА", "🚀"); // builds on the version that the deletion made
  assert.deepEqual(
    server.config.workspaces.map(({ title, icon }) => `${icon} ${title}`),
    ["🌙 Работа", "🚀 РАБОТА 1"],
  );
});

test("a tab that is looked at again shows what another one changed, unless something is being edited", async () => {
  server.change((config) => {
    config.activeWorkspaceId = "work";
  });
  dashboard.activeAddBlockIndex = 0;
  await catchUp();
  assert.deepEqual(seen, []);
  dashboard.activeAddBlockIndex = null;
  await catchUp();
  assert.deepEqual([seen, taskLoads], [["Работа of 2"], []]);
  revision = 2;
  await catchUp();
  assert.deepEqual([seen.length, taskLoads], [1, [2]]);
});

test("after a restore both documents are loaded again, also when it was made elsewhere", async () => {
  const rename = (title: string) => server.change((config) => Object.assign(config, { appTitle: title }));
  rename("restored elsewhere");
  await page.TamselRuntime?.refreshHealth?.();
  assert.deepEqual([dashboard.currentConfig?.appTitle === "restored elsewhere", taskLoads], [false, []]);
  gateVersion += 1;
  await page.TamselRuntime?.refreshHealth?.();
  assert.deepEqual([dashboard.currentConfig?.appTitle, taskLoads], ["restored elsewhere", [2]]);

  gateVersion += 1;
  revision = 7;
  rename("restored here");
  const { body, etag } = await requests.loadConfig();
  await page.TamselRuntime?.handleRecoveryApplyResult?.({
    authoritativeResult: { ok: true, mode: "normal", primaryState: "healthy" },
    config: body,
    configChecksum: etag?.slice(1, -1) ?? "",
    tasks: { revision, statuses: [], tasks: [] },
  });
  assert.equal(store.getState().snapshot.revision, 7);
  await saveAndRender("", (draft) => {
    draft.appTitle += "!";
  });
  assert.equal(server.config.appTitle, "restored here!");
});
