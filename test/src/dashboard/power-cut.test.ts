import assert from "node:assert/strict";
import path from "node:path";
import { test } from "node:test";
import { initializeStableCardIds } from "../../../src/dashboard/card-id-startup.ts";
import { listLegacyConfigHistory } from "../../../src/dashboard/history.ts";
import { executeSaveConfig } from "../../../src/dashboard/store.ts";
import { readJsonFile, readTextIfExists, writeTextAtomic } from "../../../src/storage/atomic-json.ts";
import { findProtectedMigrationSnapshot } from "../../../src/storage/snapshots.ts";
import { recoverIncompleteTransactions } from "../../../src/storage/transaction-recovery.ts";
import { checkPowerCuts } from "../storage/power-cut.ts";

const dataFolder = "/data";
const configPath = path.normalize("/data/config.json");
const readConfig = () => readJsonFile(configPath).value as { appTitle: number };

test("a cut power keeps every confirmed save, and a copy of what each one replaced", async () => {
  const save = (appTitle: number) => executeSaveConfig({ ...readConfig(), appTitle }, { dataFolder });
  await checkPowerCuts<number>({
    prepare() {
      initializeStableCardIds({ dataFolder, allowInitialConfig: true });
      save(1);
    },
    change(confirm) {
      for (const title of [2, 3]) {
        save(title);
        confirm(title);
      }
    },
    start: () => assert.equal(initializeStableCardIds({ dataFolder }).status, "already_migrated"),
    check(confirmed) {
      const { appTitle } = readConfig();
      assert.ok(appTitle >= (confirmed ?? 1));
      const kept = listLegacyConfigHistory({ dataFolder }).filter((copy) => copy.valid);
      const titles = new Set(kept.map((copy) => (readJsonFile(copy.filePath).value as { appTitle: number }).appTitle));
      for (let earlier = 1; earlier < appTitle; earlier += 1) assert.ok(titles.has(earlier));
    },
  });
});

test("a cut power never leaves cards half identified, nor changes an identifier that was given", async () => {
  const older = '{"blocks": [{"title": "Сайт"}, {}]}';
  await checkPowerCuts<string>({
    prepare: () => void writeTextAtomic("/old.json", older),
    change(confirm) {
      initializeStableCardIds({ dataFolder, legacyConfigPath: "/old.json" });
      confirm(readTextIfExists(configPath) ?? "");
    },
    start() {
      recoverIncompleteTransactions({ dataFolder });
      initializeStableCardIds({ dataFolder, legacyConfigPath: "/old.json" });
    },
    check(confirmed) {
      const text = readTextIfExists(configPath) ?? "";
      assert.equal(text.match(/"id": "card_/g)?.length, 3);
      if (confirmed !== null) assert.equal(text, confirmed);
      const snapshot = findProtectedMigrationSnapshot({ dataFolder });
      assert.equal(readTextIfExists(`${snapshot?.directoryPath}/config.json`), older);
    },
  });
});
