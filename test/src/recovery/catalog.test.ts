import assert from "node:assert/strict";
import path from "node:path";
import { afterEach, beforeEach, test } from "node:test";
import type { RecoverySourceDescriptor } from "../../../model/recovery.ts";
import { parseRecoveryManifestText } from "../../../src/recovery/snapshot-manifest.ts";
import { readTextIfExists, writeTextAtomic } from "../../../src/storage/atomic-json.ts";
import { checksumText } from "../../../src/storage/checksum.ts";
import { type Disk, disk, replaceDisk } from "../../../src/storage/disk.ts";
import { DEFAULT_AUTOMATIC_SNAPSHOT_LIMIT } from "../../../src/storage/snapshot-pruning.ts";
import { createUnifiedSnapshot } from "../../../src/storage/snapshots.ts";
import { StoredText } from "../../../src/storage/stored-text.ts";
import { createMemoryDisk } from "../storage/memory-disk.ts";
import { createPair, dataFolder, startRecovery, writePair } from "./set-up.ts";

let restoreDisk: () => void;
beforeEach(() => {
  restoreDisk = replaceDisk(createMemoryDisk());
});
afterEach(() => restoreDisk());

const { config, tasks } = createPair();
const backupId = `backup_${"1".repeat(32)}`;

function createManifest(changes: object = {}, files: object = {}) {
  return {
    backupVersion: 1,
    id: backupId,
    createdAt: "2025-03-01T10:00:00.000Z",
    reason: " task_create ",
    protected: false,
    files: {
      "config.json": { included: true, checksum: checksumText(config) },
      "tasks.json": { included: true, checksum: checksumText(tasks) },
      ...files,
    },
    ...changes,
  };
}

test("a manifest is refused by the first rule that it breaks", () => {
  const refusals: [manifest: unknown, rule: string][] = [
    [[], "ROOT_INVALID"],
    [createManifest({ backupVersion: "1" }), "VERSION_INVALID"],
    [createManifest({ backupVersion: 2 }), "VERSION_UNSUPPORTED"],
    [createManifest({ id: "../../etc" }), "ID_INVALID"],
    [createManifest({ createdAt: "вчера" }), "CREATED_AT_INVALID"],
    [createManifest({ reason: " " }), "REASON_INVALID"],
    [createManifest({ protected: 1 }), "PROTECTED_INVALID"],
    [createManifest({ files: null }), "FILES_INVALID"],
    [createManifest({}, { "tasks.json": null }), "FILE_ENTRY_INVALID"],
    [createManifest({}, { "tasks.json": {} }), "INCLUDED_INVALID"],
    [createManifest({}, { "tasks.json": { included: true, checksum: "A".repeat(64) } }), "CHECKSUM_INVALID"],
    [createManifest({}, { "tasks.json": { included: false, checksum: "" } }), "EXCLUDED_CHECKSUM_PRESENT"],
    [createManifest({}, { "config.json": { included: false } }), "CONFIG_REQUIRED"],
  ];
  for (const [manifest, rule] of refusals) {
    const read = () => parseRecoveryManifestText(JSON.stringify(manifest));
    assert.throws(read, { code: `RECOVERY_MANIFEST_${rule}`, statusCode: 422 });
  }
  assert.throws(() => parseRecoveryManifestText("{"), { code: "RECOVERY_MANIFEST_JSON_INVALID" });
});

test("every copy is listed with its verdict, the newest first", async () => {
  const withoutIds = config.replace(/"id": "card_a+",/, "");
  const files: Record<string, string> = {
    [`backups/1_${backupId}/manifest.json`]: JSON.stringify(createManifest()),
    [`backups/1_${backupId}/config.json`]: config,
    [`backups/1_${backupId}/tasks.json`]: tasks,
    "backups/renamed/manifest.json": JSON.stringify(
      createManifest(
        { id: `backup_${"2".repeat(32)}`, createdAt: "2025-02-01", protected: true },
        {
          "config.json": { included: true, checksum: checksumText(withoutIds) },
          "tasks.json": { included: false },
        },
      ),
    ),
    "backups/renamed/config.json": withoutIds,
    "backups/edited/manifest.json": JSON.stringify(createManifest({ createdAt: "2025-01-01" })),
    "backups/edited/config.json": `${config} `,
    "backups/half-written/tasks.json": tasks,
    "backups/config.2024-05-01T10-20-30-456Z.backup.json": config,
    "backups/config.2024-04-01.backup.json": "{",
    "backups/config.json.tmp-1": config,
    "config.backup.json": config,
  };
  for (const [name, text] of Object.entries(files)) writeTextAtomic(`/data/${name}`, text);

  const { counts, sources } = await startRecovery().getCatalog();
  const describe = ({ id, sourceType, createdAt, status, warnings, duplicateGroup }: RecoverySourceDescriptor) => [
    id.replace(/[0-9a-f]{20,}$/, "…"),
    sourceType,
    createdAt?.slice(0, 10),
    status.code,
    [...warnings.map(({ code }) => code), duplicateGroup?.count].join(" ").trim(),
  ];
  // Its time is that of the file.
  assert.equal(sources[0]?.id, "legacy:latest-config");
  assert.deepEqual(sources.slice(1).map(describe), [
    ["snapshot:backup_…", "unified_snapshot", "2025-03-01", "RECOVERY_SOURCE_READY", "3"],
    [
      "snapshot:backup_…",
      "protected_config_snapshot",
      "2025-02-01",
      "RECOVERY_LEGACY_MIGRATION_REQUIRED",
      "RECOVERY_SNAPSHOT_FOLDER_ID_MISMATCH RECOVERY_LEGACY_CARD_IDS_MISSING",
    ],
    ["snapshot:backup_…", "unified_snapshot", "2025-01-01", "RECOVERY_SOURCE_CHECKSUM_MISMATCH", ""],
    ["legacy:history:…", "legacy_config_history", "2024-05-01", "RECOVERY_LEGACY_MIGRATION_REQUIRED", "3"],
    ["legacy:history:…", "legacy_config_history", "2024-04-01", "RECOVERY_SOURCE_JSON_INVALID", ""],
    ["snapshot-folder:…", "snapshot", undefined, "RECOVERY_MANIFEST_MISSING", ""],
  ]);
  assert.deepEqual(counts, {
    total: 7,
    valid: 4,
    invalid: 3,
    unified: 2,
    protectedConfigSnapshots: 1,
    legacyLatest: 1,
    legacyHistory: 2,
    duplicateGroups: 1,
  });
});

test("what isn't UTF-8 counts as damaged and stays as it is, the data as well as their copies", async () => {
  writePair({ config, tasks });
  const inOtherLetters = Buffer.from(tasks.replace("Задача", "Tâche"), "latin1");
  const { directoryPath } = createUnifiedSnapshot({ dataFolder, tasksText: new StoredText(inOtherLetters) });
  writeTextAtomic("/data/config.backup.json", Buffer.from(config.replace("Стол", "Büro"), "latin1"));
  writeTextAtomic("/data/tasks.json", inOtherLetters);

  const { ok, recoveryGate, getCatalog } = startRecovery();
  assert.deepEqual([ok, recoveryGate.getSnapshot().primaryState], [false, "tasks_invalid"]);
  const { sources } = await getCatalog();
  assert.deepEqual(
    sources.map(({ status }) => status.code),
    ["RECOVERY_SOURCE_JSON_INVALID", "RECOVERY_SOURCE_JSON_INVALID"],
  );
  for (const file of ["/data/tasks.json", `${directoryPath}/tasks.json`]) {
    assert.ok(disk.read(file).equals(inOtherLetters));
  }
});

test("a verdict is remembered only while the copy stays as it is", async (context) => {
  writePair({ config, tasks });
  const { directoryPath } = createUnifiedSnapshot({ dataFolder, reason: "tasks_storage_initialized" });
  const { getCatalog } = startRecovery();
  const judge = async () => (await getCatalog()).sources[0]?.status.code;
  let readCount = 0;
  const refusals = new Set<string>();
  const restore = replaceDisk((real: Disk) => ({
    ...real,
    read(file) {
      if (refusals.has(file)) throw Object.assign(new Error("refused by the test"), { code: "EIO" });
      readCount += 1;
      return real.read(file);
    },
  }));
  context.after(restore);

  const tasksPath = path.join(directoryPath, "tasks.json");
  refusals.add(tasksPath);
  assert.equal(await judge(), "EIO");
  refusals.clear();
  assert.equal(await judge(), "RECOVERY_SOURCE_READY");
  readCount = 0;
  assert.equal(await judge(), "RECOVERY_SOURCE_READY");
  assert.equal(readCount, 0);
  writeTextAtomic(tasksPath, tasks.replace("Задача", "Забота"));
  assert.equal(await judge(), "RECOVERY_SOURCE_CHECKSUM_MISMATCH");
});

test("the user's own copy of a snapshot can be restored where the snapshot itself is damaged", async () => {
  writePair({ config, tasks });
  const { directoryPath, manifest } = createUnifiedSnapshot({ dataFolder });
  for (const { name } of disk.list(directoryPath)) {
    writeTextAtomic(`/data/backups/перед ремонтом/${name}`, disk.read(path.join(directoryPath, name)));
  }
  writeTextAtomic(path.join(directoryPath, "tasks.json"), "{");
  const { source } = await startRecovery().preview(`snapshot:${manifest.id}`);
  assert.equal(source.status.validity, "valid");
});

test("a start reads no earlier copy that it doesn't remove, though the very first one is gone", (context) => {
  writePair({ config, tasks });
  for (let n = 0; n <= DEFAULT_AUTOMATIC_SNAPSHOT_LIMIT; n += 1) {
    const manifestPath = `${createUnifiedSnapshot({ dataFolder, maxAutomaticSnapshots: 100 }).directoryPath}/manifest.json`;
    // What this process knows of the snapshot no longer holds.
    writeTextAtomic(manifestPath, readTextIfExists(manifestPath) ?? "");
  }
  const readCopies: string[] = [];
  const restore = replaceDisk((real: Disk) => ({
    ...real,
    read(file) {
      if (/backups.*(config|tasks)\.json$/.test(file)) readCopies.push(file);
      return real.read(file);
    },
  }));
  context.after(restore);
  assert.equal(startRecovery().ok, true);
  assert.deepEqual(
    readCopies.filter((file) => disk.stat(file)),
    [],
  );
});

test("copies that another program holds are not waited for", async (context) => {
  writePair({ config, tasks });
  for (let n = 0; n < 3; n += 1) createUnifiedSnapshot({ dataFolder });
  const { getCatalog } = startRecovery();
  let attempts = 0;
  const restore = replaceDisk((real: Disk) => ({
    ...real,
    read() {
      attempts += 1;
      throw Object.assign(new Error("held by the test"), { code: "EBUSY" });
    },
  }));
  context.after(restore);
  const { invalid, total } = (await getCatalog()).counts;
  assert.equal(invalid, total);
  assert.equal(attempts, total);
});
