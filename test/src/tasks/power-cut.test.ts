import assert from "node:assert/strict";
import { test } from "node:test";
import { createInitialConfig } from "../../../src/dashboard/complete-config.ts";
import { validateConfigTasksPairTexts } from "../../../src/dashboard/pair-check.ts";
import { readTextIfExists, serializeJson, writeTextAtomic } from "../../../src/storage/atomic-json.ts";
import { findUnifiedSnapshot } from "../../../src/storage/snapshots.ts";
import { recoverIncompleteTransactions } from "../../../src/storage/transaction-recovery.ts";
import { createTasksStore } from "../../../src/tasks/store.ts";
import { checkPowerCuts, type PowerCutTrial } from "../storage/power-cut.ts";

const dataFolder = "/data";

/** How far the changes have come. */
interface Progress {
  revision: number;
  appTitle: string;
}

const trial: Omit<PowerCutTrial<Progress>, "change"> = {
  prepare() {
    writeTextAtomic("/data/config.json", serializeJson(createInitialConfig({ appTitle: "0" })));
    startStore();
  },
  start() {
    recoverIncompleteTransactions({ dataFolder, validatePair: validateConfigTasksPairTexts });
    startStore();
  },
  check(confirmed) {
    const { config, state } = startStore().readTasksContext();
    assert.ok(state.revision >= (confirmed?.revision ?? 1));
    assert.ok(config.appTitle >= (confirmed?.appTitle ?? "0"));
    // Whatever has changed, its earlier text is still there.
    if (state.revision === 1) return;
    const snapshot = findUnifiedSnapshot({ dataFolder, reason: `after ${state.revision - 1}` });
    assert.equal(JSON.parse(readTextIfExists(snapshot?.tasksPath ?? "") ?? "{}").revision, state.revision - 1);
  },
};

test("task changes and their snapshots lose nothing that was confirmed", () =>
  checkPowerCuts<Progress>({
    ...trial,
    async change(confirm) {
      const store = startStore();
      for (const expectedRevision of [1, 2]) {
        const { revision } = await store.mutateTasksState({ expectedRevision, reason: `after ${expectedRevision}` });
        confirm({ revision, appTitle: "0" });
      }
    },
  }));

test("a change of dashboard and tasks is made on both or on neither", () =>
  checkPowerCuts<Progress>({
    ...trial,
    async change(confirm) {
      const store = startStore();
      const { configChecksum } = store.readTasksContext();
      const { revision, config } = await store.mutateConfigAndTasks({
        expectedRevision: 1,
        expectedConfigChecksum: configChecksum,
        reason: "after 1",
        mutate(configDraft, state) {
          configDraft.appTitle = "1";
          state.nextTaskNumber += 1;
        },
      });
      confirm({ revision, appTitle: config.appTitle });
    },
    check(confirmed) {
      trial.check(confirmed);
      const { config, state } = startStore().readTasksContext();
      assert.equal(config.appTitle, String(state.revision - 1));
    },
  }));

function startStore() {
  const store = createTasksStore({ dataFolder });
  const { status, message } = store.initializeTasksStorage();
  assert.equal(status, "ready", String(message));
  return store;
}
