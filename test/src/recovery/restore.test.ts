import assert from "node:assert/strict";
import { afterEach, beforeEach, test } from "node:test";
import { readTextIfExists, serializeJson, writeTextAtomic } from "../../../src/storage/atomic-json.ts";
import { checksumText } from "../../../src/storage/checksum.ts";
import { type Disk, disk, replaceDisk } from "../../../src/storage/disk.ts";
import { createUnifiedSnapshot, listUnifiedSnapshots } from "../../../src/storage/snapshots.ts";
import { createMemoryDisk } from "../storage/memory-disk.ts";
import { cardId, createPair, dataFolder, readPair, startRecovery, writePair } from "./set-up.ts";

type Program = ReturnType<typeof startRecovery>;

const present = createPair({ title: "Сейчас", taskCount: 3, revision: 7 });
const earlier = createPair({ title: "Раньше", taskCount: 2, revision: 4 });
/** Not even text. */
const damaged = Buffer.from([0x7b, 0xff, 0xfe]);

let restoreDisk: () => void;
let sourceId: string;
beforeEach(() => {
  restoreDisk = replaceDisk(createMemoryDisk());
  writePair(present);
  const { manifest } = createUnifiedSnapshot({ dataFolder, configText: earlier.config, tasksText: earlier.tasks });
  sourceId = `snapshot:${manifest.id}`;
});
afterEach(() => restoreDisk());

async function restore({ preview, apply }: Program, id = sourceId) {
  const { previewToken } = await preview(id);
  return apply({ sourceId: id, previewToken });
}

const withRevision = (tasks: string, revision: number) => tasks.replace(/"revision": \d+/, `"revision": ${revision}`);

function withProject(tasks: string, letter: string): string {
  const appearance = { color: "blue", lastKnownTitle: letter, lastKnownIcon: "📦", detached: false };
  return serializeJson({ ...JSON.parse(tasks), projectAppearance: { [cardId(letter)]: appearance } });
}

test("a restore there and back returns the same bytes", async () => {
  const program = startRecovery();
  const there = await restore(program);
  const nextTaskNumber = `"nextTaskNumber": ${there.nextTaskNumber}`;
  const restored = withRevision(earlier.tasks, 8).replace(/"nextTaskNumber": \d+/, nextTaskNumber);
  assert.deepEqual(readPair(), { config: earlier.config, tasks: restored });
  assert.deepEqual([there.revision, there.nextTaskNumber], [8, 4]);
  assert.equal(there.authoritativeResult.primaryState, "healthy");
  assert.equal(program.tasksStore.readTasksState().revision, 8);

  assert.ok(there.protection.type === "protected_unified_snapshot");
  await restore(program, `snapshot:${there.protection.snapshotId}`);
  assert.deepEqual(readPair(), { config: present.config, tasks: withRevision(present.tasks, 9) });
  assert.deepEqual(disk.list("/data/transactions"), []);
});

test("what protects the present state holds it byte for byte", async () => {
  const compact = { config: JSON.stringify(JSON.parse(present.config)), tasks: ` ${present.tasks}` };
  writePair(compact);
  const { protection } = await restore(startRecovery());
  const kept = listUnifiedSnapshots({ dataFolder }).find(({ manifest }) => manifest.reason === "pre_unified_restore");
  assert.equal("snapshotId" in protection && protection.snapshotId, kept?.manifest.id);
  assert.equal(readTextIfExists(kept?.configPath ?? ""), compact.config);
  assert.equal(readTextIfExists(kept?.tasksPath ?? ""), compact.tasks);

  writeTextAtomic("/data/config.json", damaged);
  const program = startRecovery();
  assert.equal(program.recoveryGate.getSnapshot().primaryState, "config_invalid");
  const mended = await restore(program);
  assert.equal(mended.protection.type, "diagnostic_bundle");
  assert.equal(mended.authoritativeResult.mode, "normal");
  assert.equal(readPair().config, earlier.config);
  const [bundle] = disk.list("/data/recovery-diagnostics");
  assert.deepEqual(disk.read(`/data/recovery-diagnostics/${bundle?.name}/config.current.raw`), damaged);
});

test("a sound dashboard stays on offer after a restore that damaged tasks called for", async () => {
  writeTextAtomic("/data/tasks.json", damaged);
  const program = startRecovery();
  await restore(program);
  assert.notEqual(readPair().config, present.config);
  const { sources } = await program.getCatalog();
  const kept = sources.find(({ checksums }) => checksums?.config === checksumText(present.config));
  await restore(program, kept?.id);
  assert.equal(readPair().config, present.config);
});

test("sound tasks stay on offer after a restore that a damaged dashboard called for, whatever its projects", async () => {
  const tasks = withProject(present.tasks, "b");
  writePair({ config: "{", tasks });
  const program = startRecovery();
  await restore(program);
  assert.notEqual(readPair().tasks, tasks);
  const { sources } = await program.getCatalog();
  await restore(program, sources.find(({ reason }) => reason === "pre_unified_restore")?.id);
  const fitting = tasks.replace('"detached": false', '"detached": true');
  assert.deepEqual(readPair(), { config: earlier.config, tasks: withRevision(fitting, 9) });
});

test("the copy that is being restored outlasts the pruning that the restore brings", async () => {
  const reason = "pre_unified_restore";
  for (let count = 0; count < 10; count += 1) createUnifiedSnapshot({ dataFolder, reason, protected: true });
  const listIds = () =>
    listUnifiedSnapshots({ dataFolder }).flatMap(({ manifest }) => (manifest.reason === reason ? manifest.id : []));
  const [oldest, next, ...others] = listIds();
  const { protection } = await restore(startRecovery(), `snapshot:${oldest}`);
  assert.notEqual(next, undefined);
  assert.deepEqual(listIds(), [oldest, ...others, "snapshotId" in protection && protection.snapshotId]);

  // So does an ordinary one where somebody has put old copies back beside the present ones.
  const program = startRecovery();
  for (let count = 0; count < 50; count += 1) createUnifiedSnapshot({ dataFolder, maxAutomaticSnapshots: 100 });
  await restore(program);
  assert.ok(listUnifiedSnapshots({ dataFolder }).some(({ manifest }) => sourceId.endsWith(manifest.id)));
});

test("a dashboard without tasks leaves the present tasks in place", async () => {
  writeTextAtomic("/data/config.backup.json", earlier.config);
  const { restoreMode } = await restore(startRecovery(), "legacy:latest-config");
  assert.equal(restoreMode, "legacy_config_reconciled");
  assert.deepEqual(readPair(), { config: earlier.config, tasks: withRevision(present.tasks, 8) });
});

test("sound tasks are not lost with a dashboard that they don't fit", async () => {
  const tasks = withProject(present.tasks, "a");
  writePair({ config: createPair({ projects: "b" }).config, tasks });
  writeTextAtomic("/data/config.backup.json", present.config);
  const program = startRecovery();
  assert.equal(program.recoveryGate.getSnapshot().primaryState, "semantic_pair_invalid");
  assert.equal((await program.preview(sourceId)).changes.tasks?.tasks.removedCount, 1);
  const { protection } = await restore(program, "legacy:latest-config");
  assert.equal(protection.type, "diagnostic_bundle");
  assert.deepEqual(readPair(), { config: present.config, tasks: withRevision(tasks, 8) });
});

test("nothing is written once anything has changed since the preview", async () => {
  let now = new Date();
  const sourceFolder = listUnifiedSnapshots({ dataFolder })[0]?.directoryPath;
  const changes: [reasons: string, change: (program: Program) => unknown][] = [
    ["config_changed", () => writeTextAtomic("/data/config.json", present.config.replace("Сейчас", "Потом"))],
    [
      "tasks_changed revision_changed target_tasks_changed",
      () => writeTextAtomic("/data/tasks.json", withRevision(present.tasks, 9)),
    ],
    ["gate_state_changed", ({ recoveryGate }) => recoveryGate.enterNormal()],
    [
      "token_expired_or_unknown",
      () => {
        now = new Date(now.getTime() + 10 * 60 * 1000);
      },
    ],
    ["source_changed", () => writeTextAtomic(`${sourceFolder}/tasks.json`, present.tasks)],
  ];
  for (const [reasons, change] of changes) {
    writePair(present);
    const program = startRecovery(() => now);
    const { previewToken } = await program.preview(sourceId);
    change(program);
    const before = readPair();
    await assert.rejects(program.apply({ sourceId, previewToken }), ({ code, statusCode, details }) => {
      assert.deepEqual([code, statusCode, details.reasons.join(" ")], ["RECOVERY_PREVIEW_STALE", 409, reasons]);
      return true;
    });
    assert.deepEqual(readPair(), before);
    assert.equal(program.recoveryGate.getSnapshot().mode, "normal");
  }
});

test("one restore runs at a time, and each needs a preview of its own", async () => {
  const program = startRecovery();
  const { previewToken } = await program.preview(sourceId);
  const request = { sourceId, previewToken };
  const first = program.apply(request);
  await assert.rejects(program.apply(request), { code: "RECOVERY_OPERATION_CONFLICT", statusCode: 409 });
  assert.throws(() => program.recoveryGate.assertNormalMutationAllowed(), { code: "RECOVERY_GATE_BLOCKED" });
  await first;
  await assert.rejects(program.apply(request), { code: "RECOVERY_PREVIEW_STALE" });
});

interface Failure {
  what: string;
  /** What the disk refuses, once or always. */
  refuse: { action: "rename" | "remove" | "makeFolder"; target: RegExp; times?: number };
  damagedFile?: "config.json" | "tasks.json";
  /** None when the restore goes through all the same. */
  code?: string;
  primaryState: string;
  left: "present" | "earlier" | "either";
}

const failures: Failure[] = [
  {
    what: "no room for the protecting snapshot",
    refuse: { action: "makeFolder", target: /backups/ },
    code: "RECOVERY_PROTECTED_SNAPSHOT_FAILED",
    primaryState: "protection_unavailable",
    left: "present",
  },
  {
    what: "no room for the copies of damaged files",
    refuse: { action: "makeFolder", target: /recovery-diagnostics/ },
    damagedFile: "config.json",
    code: "RECOVERY_DIAGNOSTIC_BUNDLE_FAILED",
    primaryState: "protection_unavailable",
    left: "present",
  },
  {
    what: "no room for the copy of a sound dashboard",
    refuse: { action: "rename", target: /backups.*\.backup\.json$/ },
    damagedFile: "tasks.json",
    primaryState: "healthy",
    left: "earlier",
  },
  {
    what: "no room for the journal",
    refuse: { action: "rename", target: /next\.json$/ },
    code: "RECOVERY_APPLY_FAILED",
    primaryState: "healthy",
    left: "present",
  },
  {
    what: "a write that fails halfway",
    refuse: { action: "rename", target: /data[\\/]tasks\.json$/, times: 1 },
    code: "RECOVERY_APPLY_FAILED",
    primaryState: "healthy",
    left: "present",
  },
  {
    what: "a write over damaged files that fails halfway and is made good",
    refuse: { action: "rename", target: /data[\\/]tasks\.json$/, times: 1 },
    damagedFile: "config.json",
    primaryState: "healthy",
    left: "earlier",
  },
  {
    what: "a write that fails again and again",
    refuse: { action: "rename", target: /data[\\/]tasks\.json$/ },
    code: "RECOVERY_APPLY_FAILED",
    primaryState: "healthy",
    left: "present",
  },
  {
    what: "a write over damaged files that can neither be finished nor undone",
    refuse: { action: "rename", target: /data[\\/]tasks\.json$/ },
    damagedFile: "config.json",
    code: "RECOVERY_ROLLBACK_INCOMPLETE",
    primaryState: "transaction_recovery_required",
    left: "either",
  },
  {
    what: "a finished journal that can't be removed",
    refuse: { action: "remove", target: /transaction\.json$/ },
    primaryState: "healthy",
    left: "earlier",
  },
  {
    what: "the rest of a finished journal that can't be removed",
    refuse: { action: "remove", target: /next\.json$/ },
    primaryState: "healthy",
    left: "earlier",
  },
];

for (const { what, refuse, damagedFile, code, primaryState, left } of failures) {
  test(`${what}: ${code ?? "the restore goes through"}`, async () => {
    if (damagedFile) writeTextAtomic(`/data/${damagedFile}`, "{");
    const program = startRecovery();
    const before = readPair();
    const { previewToken } = await program.preview(sourceId);
    const restoreAction = refuseOnDisk(refuse);
    const result = program.apply({ sourceId, previewToken });
    if (code) {
      const failure = await result.then(
        () => assert.fail(),
        (error) => error,
      );
      const commitState = code === "RECOVERY_APPLY_FAILED" ? "rolled_back" : undefined;
      assert.deepEqual([failure.code, failure.details?.commitState], [code, commitState]);
    } else {
      await result;
    }
    assert.equal(program.recoveryGate.getSnapshot().primaryState, primaryState);
    const isEarlier = readPair().config === earlier.config;
    if (left !== "either") assert.equal(isEarlier, left === "earlier");
    if (left === "present") assert.deepEqual(readPair(), before);

    // A restore that needs no restart of the program first can be followed by another, with the trouble going on.
    if (primaryState === "healthy" && !refuse.times && !code) await restore(program);
    restoreAction();
    const restarted = startRecovery();
    assert.equal(restarted.ok, !damagedFile || isEarlier);
    await restore(restarted);
    assert.deepEqual(disk.list("/data/transactions"), []);
  });
}

function refuseOnDisk({ action, target: refused, times = Number.POSITIVE_INFINITY }: Failure["refuse"]): () => void {
  let left = times;
  return replaceDisk((real: Disk) => ({
    ...real,
    [action](from: string, to: string) {
      if (refused.test(to ?? from) && left-- > 0)
        throw Object.assign(new Error("refused by the test"), { code: "EIO" });
      real[action](from, to);
    },
  }));
}
