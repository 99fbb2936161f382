import assert from "node:assert/strict";
import { test } from "node:test";
import { listRecoveryDiagnosticBundles } from "../../../src/recovery/diagnostics.ts";
import { readTextIfExists, writeTextAtomic } from "../../../src/storage/atomic-json.ts";
import { createUnifiedSnapshot, listUnifiedSnapshots } from "../../../src/storage/snapshots.ts";
import { checkPowerCuts } from "../storage/power-cut.ts";
import { createPair, dataFolder, readPair, startRecovery, writePair } from "./set-up.ts";

const present = createPair({ title: "Сейчас", revision: 7 });
const earlier = createPair({ title: "Раньше", revision: 4 });
const restored = { config: earlier.config, tasks: earlier.tasks.replace('"revision": 4', '"revision": 8') };

for (const [state, before] of Object.entries({ sound: present, damaged: { ...present, config: "{" } })) {
  test(`a power cut in a restore over ${state} files leaves the old pair or the new one, and a start tells which`, () => {
    let program: ReturnType<typeof startRecovery>;
    let sourceId: string;
    return checkPowerCuts<typeof restored>({
      prepare() {
        const texts = { configText: earlier.config, tasksText: earlier.tasks };
        sourceId = `snapshot:${createUnifiedSnapshot({ dataFolder, ...texts }).manifest.id}`;
        writePair(present);
        startRecovery();
        writeTextAtomic("/data/config.json", before.config);
        program = startRecovery();
      },
      async change(confirm) {
        const { previewToken } = await program.preview(sourceId);
        await program.apply({ sourceId, previewToken });
        confirm(restored);
      },
      start() {
        program = startRecovery();
      },
      check(confirmed) {
        const pair = readPair();
        const isRestored = pair.config === restored.config;
        assert.deepEqual(pair, isRestored ? restored : before);
        if (confirmed) assert.ok(isRestored);
        assert.equal(program.ok, isRestored || state === "sound");
        if (isRestored) assert.deepEqual(readReplacedPair(), before);
      },
    });
  });
}

/** What the restore has put aside: in a diagnostic bundle when it was damaged, else as a snapshot. */
function readReplacedPair() {
  const bundle = listRecoveryDiagnosticBundles({ dataFolder }).find(({ diagnostic }) => diagnostic)?.directoryPath;
  if (bundle) {
    return {
      config: readTextIfExists(`${bundle}/config.current.raw`),
      tasks: readTextIfExists(`${bundle}/tasks.current.raw`),
    };
  }
  const snapshot = listUnifiedSnapshots({ dataFolder }).find(
    ({ manifest }) => manifest.reason === "pre_unified_restore",
  );
  return {
    config: readTextIfExists(snapshot?.configPath ?? ""),
    tasks: readTextIfExists(snapshot?.tasksPath ?? ""),
  };
}
