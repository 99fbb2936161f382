import assert from "node:assert/strict";
import { test } from "node:test";
import { createRecoveryGate } from "../../../src/gate/gate.ts";
import { createStartupService } from "../../../src/recovery/startup.ts";
import { readTextIfExists, writeTextAtomic } from "../../../src/storage/atomic-json.ts";
import { findProtectedMigrationSnapshot } from "../../../src/storage/snapshots.ts";
import { createTasksStore } from "../../../src/tasks/store.ts";
import { checkPowerCuts, type PowerCutTrial } from "../storage/power-cut.ts";

const dataFolder = "/data";
const legacyConfigPath = "/old/config.json";

/** As a new process does it. Whatever the power cut has left, normal work must open. */
function start(): void {
  const { runStartup } = createStartupService({
    dataFolder,
    legacyConfigPath,
    recoveryGate: createRecoveryGate(),
    tasksStore: createTasksStore({ dataFolder }),
  });
  const { ok, gate } = runStartup();
  assert.ok(ok, JSON.stringify(gate.blockingIssues));
}

const readConfig = () => readTextIfExists("/data/config.json") ?? "";

const firstStart: Omit<PowerCutTrial<string>, "prepare"> = {
  change(confirm) {
    start();
    confirm(readConfig());
  },
  start,
  check(confirmed) {
    assert.equal(readConfig().match(/"id": "card_/g)?.length, 3);
    if (confirmed !== null) assert.equal(readConfig(), confirmed);
  },
  cutsAgain: false,
};

test("a power cut in the first start never keeps the program from opening", () =>
  checkPowerCuts<string>({ ...firstStart, prepare: () => {} }));

test("nor does one in the first start on an older version's data, which are kept as they were", () => {
  const older = '{"blocks": [{"title": "Сайт"}, {}]}';
  return checkPowerCuts<string>({
    ...firstStart,
    prepare: () => void writeTextAtomic(legacyConfigPath, older),
    check(confirmed) {
      firstStart.check(confirmed);
      assert.match(readConfig(), /"Сайт"/);
      const snapshot = findProtectedMigrationSnapshot({ dataFolder });
      assert.equal(readTextIfExists(`${snapshot?.directoryPath}/config.json`), older);
    },
  });
});
