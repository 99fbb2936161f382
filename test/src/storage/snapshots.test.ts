import assert from "node:assert/strict";
import path from "node:path";
import { afterEach, beforeEach, test } from "node:test";
import { readTextIfExists, writeTextAtomic } from "../../../src/storage/atomic-json.ts";
import { checksumText } from "../../../src/storage/checksum.ts";
import { type Disk, disk, replaceDisk } from "../../../src/storage/disk.ts";
import { rotateOperationalProtectedSnapshots } from "../../../src/storage/snapshot-pruning.ts";
import {
  type CreateSnapshotOptions,
  createProtectedMigrationSnapshot,
  createUnifiedSnapshot,
  findProtectedMigrationSnapshot,
  findUnifiedSnapshot,
  listUnifiedSnapshots,
} from "../../../src/storage/snapshots.ts";
import { applyStep, createMemoryDisk, type MemoryDisk } from "./memory-disk.ts";

const dataFolder = "/data";
const operational = { reason: "pre_unified_restore", protected: true };
let restoreDisk: () => void;

beforeEach(() => {
  restoreDisk = replaceDisk(createMemoryDisk());
  writeTextAtomic("/data/config.json", '{"ё": 1}');
  writeTextAtomic("/data/tasks.json", "[ 2 ]");
});
afterEach(() => restoreDisk());

test("a snapshot holds the exact texts under a manifest that proves them", () => {
  const { directoryPath, manifest } = createUnifiedSnapshot({ dataFolder, reason: " task_create " });
  const { id, createdAt, ...rest } = manifest;
  assert.match(path.basename(directoryPath), /^\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z_backup_[0-9a-f]{32}$/);
  assert.ok(directoryPath.endsWith(`_${id}`) && !Number.isNaN(Date.parse(createdAt)));
  assert.deepEqual(rest, {
    backupVersion: 1,
    reason: "task_create",
    protected: false,
    files: {
      "config.json": { included: true, checksum: checksumText('{"ё": 1}') },
      "tasks.json": { included: true, checksum: checksumText("[ 2 ]") },
    },
  });
  assert.equal(readTextIfExists(path.join(directoryPath, "tasks.json")), "[ 2 ]");
  assert.deepEqual(JSON.parse(readTextIfExists(path.join(directoryPath, "manifest.json")) ?? ""), manifest);
});

test("a snapshot that can't be finished leaves nothing behind", () => {
  assert.throws(() => createUnifiedSnapshot({ dataFolder, tasksText: "{" }), { code: "INVALID_JSON" });
  const fillUp = ({ rename }: Disk) => ({
    rename: (from: string, to: string) => (to.endsWith("tasks.json") ? fail("ENOSPC") : rename(from, to)),
  });
  const breakDown = ({ holds }: Disk) => ({
    holds: (file: string, text: Buffer) => (file.endsWith("manifest.json") ? fail("EIO") : holds(file, text)),
  });
  onDisk(fillUp, () => assert.throws(() => createUnifiedSnapshot({ dataFolder }), { code: "ENOSPC" }));
  onDisk(breakDown, () => assert.throws(() => createUnifiedSnapshot({ dataFolder }), { code: "EIO" }));
  assert.deepEqual(disk.stat("/data/backups") ? disk.list("/data/backups") : [], []);
});

test("the oldest unprotected snapshots make room, and damaged ones neither count nor go", () => {
  const limit = { maxAutomaticSnapshots: 3 };
  const [damaged, oldest] = [1, 2, 3].map((day) => createOn(day)) as [string, string];
  createOn(4, operational);
  createOn(5, { reason: "kept", protected: true });
  assert.equal(listUnifiedSnapshots({ dataFolder }).length, 5);
  replaceInPlace(path.join(damaged, "tasks.json"), "[ 3 ]");
  assert.equal(listUnifiedSnapshots({ dataFolder }).length, 4);
  assert.deepEqual(createUnifiedSnapshot({ dataFolder, ...limit }).removedSnapshots, []);
  assert.deepEqual(createUnifiedSnapshot({ dataFolder, ...limit }).removedSnapshots, [oldest]);
  assert.ok(!disk.stat(oldest) && disk.stat(damaged));
  assert.equal(listUnifiedSnapshots({ dataFolder }).length, 5);
});

test("protected snapshots of routine operations make room, but not the one being restored", () => {
  const [restored, next] = [1, 2, 3].map((day) => createOn(day, operational)) as [string, string];
  const kept = createOn(1, { reason: "kept", protected: true });
  const restoredId = restored.slice(restored.indexOf("backup_"));
  const options = { dataFolder, maxProtectedSnapshots: 3 };

  assert.deepEqual(createUnifiedSnapshot(options).removedProtectedSnapshots, []);
  const preserving = { ...options, ...operational, preserveSnapshotIds: [restoredId] };
  assert.deepEqual(createUnifiedSnapshot(preserving).removedProtectedSnapshots, [next]);
  const catalogId = `snapshot:${restoredId}`;
  const removed = rotateOperationalProtectedSnapshots({
    dataFolder,
    maxProtectedSnapshots: 2,
    preserveSnapshotIds: [catalogId],
  });
  assert.deepEqual(removed, [restored]);
  assert.ok(disk.stat(kept));
});

test("a pruning that fails is logged, and the new snapshot counts", (t) => {
  const log = t.mock.method(console, "error", () => {});
  const old = createOn(1);
  const holdOld = ({ remove }: Disk) => ({
    remove: (target: string) => (target.startsWith(old) ? fail("EIO") : remove(target)),
  });
  const created = onDisk(holdOld, () => createUnifiedSnapshot({ dataFolder, maxAutomaticSnapshots: 1 }));
  assert.ok(disk.stat(created.directoryPath) && disk.stat(old));
  assert.equal(log.mock.callCount(), 1);
});

test("a snapshot that can't be removed makes no other stay, and is not tried again", (t) => {
  t.mock.method(console, "error", () => {});
  const [stuck, ...others] = [1, 2, 3].map((day) => createOn(day)) as [string, string, string];
  let attempts = 0;
  const closeOldest = ({ remove }: Disk) => ({
    remove(target: string) {
      if (!target.startsWith(stuck)) return remove(target);
      attempts += 1;
      return fail("EPERM");
    },
  });
  const create = () => createUnifiedSnapshot({ dataFolder, maxAutomaticSnapshots: 1 }).removedSnapshots;
  assert.deepEqual(onDisk(closeOldest, create), others);
  const attemptsBefore = attempts;
  assert.equal(onDisk(closeOldest, create).length, 1);
  assert.ok(attempts > 0 && attempts === attemptsBefore);
});

test("copies that the user has made of a snapshot neither count nor go", () => {
  const own = createOn(1);
  const copies = ["перед ремонтом", `${path.basename(own)} (копия)`].map((name) => `/data/backups/${name}`);
  for (const copy of copies) {
    for (const { name } of disk.list(own)) writeTextAtomic(`${copy}/${name}`, readTextIfExists(`${own}/${name}`) ?? "");
  }
  assert.equal(listUnifiedSnapshots({ dataFolder }).length, 3);
  assert.deepEqual(createUnifiedSnapshot({ dataFolder, maxAutomaticSnapshots: 2 }).removedSnapshots, []);
  assert.deepEqual(createUnifiedSnapshot({ dataFolder, maxAutomaticSnapshots: 2 }).removedSnapshots, [own]);
  assert.equal(listUnifiedSnapshots({ dataFolder }).length, 4);
});

test("what is left of a snapshot whose making or removal was interrupted counts nowhere", () => {
  createOn(1);
  const { files, steps } = disk as MemoryDisk;
  const before = new Map(files);
  steps.length = 0;
  createUnifiedSnapshot({ dataFolder, maxAutomaticSnapshots: 1 });
  for (let stepCount = 0; stepCount <= steps.length; stepCount += 1) {
    const left = new Map(before);
    for (const step of steps.slice(0, stepCount)) applyStep(left, step);
    const restore = replaceDisk(createMemoryDisk(left));
    const whole = listUnifiedSnapshots({ dataFolder }).length;
    const { removedSnapshots } = createUnifiedSnapshot({ dataFolder, maxAutomaticSnapshots: 1 });
    restore();
    assert.ok(whole > 0, `killed after ${stepCount} steps`);
    assert.equal(removedSnapshots.length, whole, `killed after ${stepCount} steps`);
  }
});

test("no pruning takes the new snapshot, though the clock has been set back by an hour", () => {
  writeManifest(createOn(1), { createdAt: new Date(Date.now() + 3_600_000).toISOString() });
  const { directoryPath } = createUnifiedSnapshot({ dataFolder, maxAutomaticSnapshots: 1 });
  assert.deepEqual(
    listUnifiedSnapshots({ dataFolder }).map((entry) => entry.directoryPath),
    [directoryPath],
  );
});

test("snapshots from before the clock was set right make room first", () => {
  const ahead = [1, 2].map((day) => createOn(day));
  const [inTwoDays, inAYear] = [48, 8760].map((hours) => new Date(Date.now() + hours * 3_600_000).toISOString());
  writeManifest(ahead[0] as string, { createdAt: inTwoDays });
  writeManifest(ahead[1] as string, { createdAt: inAYear });
  const removed = [1, 2].flatMap(
    () => createUnifiedSnapshot({ dataFolder, maxAutomaticSnapshots: 2 }).removedSnapshots,
  );
  assert.deepEqual(removed, ahead.toSorted());
});

test("nobody waits for a snapshot that another program holds", () => {
  const held = createOn(1);
  let attempts = 0;
  const holdSnapshot = ({ read }: Disk) => ({
    read(file: string) {
      if (!file.startsWith(held)) return read(file);
      attempts += 1;
      return fail("EBUSY");
    },
  });
  assert.deepEqual(
    onDisk(holdSnapshot, () => listUnifiedSnapshots({ dataFolder })),
    [],
  );
  assert.equal(attempts, 1);
});

test("a snapshot that may not be looked into hides no other", () => {
  const [closed, open] = [1, 2].map((day) => createOn(day)) as [string, string];
  const close = ({ stat, read }: Disk) => ({
    stat: (target: string) => (target.startsWith(closed + path.sep) ? fail("EACCES") : stat(target)),
    read: (file: string) => (file.startsWith(closed) ? fail("EACCES") : read(file)),
  });
  const listed = onDisk(close, () => listUnifiedSnapshots({ dataFolder }));
  assert.deepEqual(
    listed.map(({ directoryPath }) => directoryPath),
    [open],
  );
});

test("the newest intact snapshot of a reason is found", () => {
  createOn(1, { reason: "task_create" });
  const wanted = createOn(2, { reason: "task_create" });
  const damaged = createOn(3, { reason: "task_create" });
  createOn(4, { reason: "task_move" });
  disk.remove(path.join(damaged, "config.json"));
  assert.equal(findUnifiedSnapshot({ dataFolder, reason: "task_create", protected: false })?.directoryPath, wanted);
  assert.equal(findUnifiedSnapshot({ dataFolder, reason: "task_create", protected: true }), null);
});

test("the configuration from before the first migration is kept once and for ever", () => {
  const first = createProtectedMigrationSnapshot('"first"', { dataFolder });
  assert.equal(first.created, true);
  assert.deepEqual(first.manifest.files["tasks.json"], { included: false });
  const again = createProtectedMigrationSnapshot('"second"', { dataFolder });
  assert.deepEqual(again, { ...first, created: false });
  assert.deepEqual(listUnifiedSnapshots({ dataFolder }), []);

  replaceInPlace(path.join(first.directoryPath, "config.json"), '"other"');
  assert.equal(findProtectedMigrationSnapshot({ dataFolder }), null);
});

/** Makes a snapshot that was taken on that day of January. */
function createOn(day: number, options: Omit<CreateSnapshotOptions, "dataFolder"> = {}): string {
  const { directoryPath } = createUnifiedSnapshot({ dataFolder, ...options });
  writeManifest(directoryPath, { createdAt: `2025-01-0${day}T00:00:00.000Z` });
  return directoryPath;
}

function writeManifest(directoryPath: string, changes: object): void {
  const file = path.join(directoryPath, "manifest.json");
  writeTextAtomic(file, JSON.stringify({ ...JSON.parse(readTextIfExists(file) ?? ""), ...changes }));
}

function replaceInPlace(file: string, text: string): void {
  disk.remove(file);
  disk.writeNew(file, text);
}

function onDisk<Result>(change: (real: Disk) => Partial<Disk>, action: () => Result): Result {
  const restore = replaceDisk((real) => ({ ...real, ...change(real) }));
  try {
    return action();
  } finally {
    restore();
  }
}

function fail(code: string): never {
  throw Object.assign(new Error(code), { code });
}
