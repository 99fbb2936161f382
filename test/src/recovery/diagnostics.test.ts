import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { afterEach, beforeEach, test } from "node:test";
import {
  createRecoveryDiagnosticBundle,
  listRecoveryDiagnosticBundles,
  rotateRecoveryDiagnosticBundles,
} from "../../../src/recovery/diagnostics.ts";
import { ensureFolder, writeTextAtomic } from "../../../src/storage/atomic-json.ts";
import { disk, replaceDisk } from "../../../src/storage/disk.ts";
import { createMemoryDisk } from "../storage/memory-disk.ts";

const dataFolder = "/data";
const broken = Buffer.from([0x7b, 0xff, 0x00, 0xc3, 0x0a]);
let restoreDisk: () => void;

beforeEach(() => {
  restoreDisk = replaceDisk(createMemoryDisk());
  writeTextAtomic("/data/config.json", broken);
});
afterEach(() => restoreDisk());

const createOn = (day: number, maxBundles?: number) =>
  createRecoveryDiagnosticBundle({ dataFolder, maxBundles, now: () => new Date(Date.UTC(2025, 0, day)) });

test("a bundle keeps the damaged bytes and tells of a missing file", () => {
  const currentState = { config: { status: "invalid" } };
  const created = createRecoveryDiagnosticBundle({ dataFolder, sourceId: "snapshot:1", currentState });
  assert.deepEqual(disk.read(`${created.directoryPath}/config.current.raw`), broken);
  const [bundle] = listRecoveryDiagnosticBundles({ dataFolder });
  assert.deepEqual(bundle?.diagnostic, created.diagnostic);
  const { sourceId, files, ...rest } = created.diagnostic;
  assert.deepEqual([sourceId, rest.currentState, rest.runtimeTaskStorage], ["snapshot:1", currentState, null]);
  const checksum = createHash("sha256").update(broken).digest("hex");
  assert.deepEqual(files, {
    "config.json": { exists: true, checksum, sizeBytes: 5, diagnosticCopy: "config.current.raw" },
    "tasks.json": { exists: false, checksum: null, sizeBytes: 0, diagnosticCopy: null },
  });
});

test("the oldest bundles make room, but never the new one nor what can't be read", () => {
  ensureFolder("/data/recovery-diagnostics/unreadable");
  const [first, second] = [1, 2, 3, 4, 5].map((day) => createOn(day).directoryPath);
  assert.deepEqual(createOn(6).removedBundles, [first]);
  const afterClockWasSetBack = createOn(1);
  assert.deepEqual(afterClockWasSetBack.removedBundles, [second]);
  assert.equal(rotateRecoveryDiagnosticBundles({ dataFolder, maxBundles: 0 }).length, 4);
  assert.ok(disk.stat("/data/recovery-diagnostics/unreadable"));
});

test("a copy that arrives changed leaves no bundle, and the restore learns of it", () => {
  const restore = replaceDisk((real) => ({
    ...real,
    writeNew: (file, contents) => real.writeNew(file, file.includes(".raw") ? "" : contents),
  }));
  assert.throws(() => createOn(1), { code: "RECOVERY_DIAGNOSTIC_VERIFICATION_FAILED", statusCode: 503 });
  restore();
  assert.deepEqual(disk.list("/data/recovery-diagnostics"), []);
});
