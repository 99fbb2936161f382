import assert from "node:assert/strict";
import path from "node:path";
import { beforeEach, test } from "node:test";
import { readTextIfExists, writeTextAtomic } from "../../../src/storage/atomic-json.ts";
import { checksumText } from "../../../src/storage/checksum.ts";
import { runConfigTransaction } from "../../../src/storage/config-transaction.ts";
import { type Disk, disk, replaceDisk } from "../../../src/storage/disk.ts";
import { type CoordinatedTransactionOptions, runConfigTasksTransaction } from "../../../src/storage/transaction.ts";
import { createMemoryDisk } from "./memory-disk.ts";

const dataFolder = "/data";
const configPath = path.normalize("/data/config.json");
const tasksPath = path.normalize("/data/tasks.json");

beforeEach(() => {
  replaceDisk(createMemoryDisk());
  writeTextAtomic(configPath, '"old config"');
  writeTextAtomic(tasksPath, '"old tasks"');
});

test("a configuration-only transaction keeps its journal until it is through", () => {
  const phases: string[] = [];
  const result = runConfigTransaction({
    dataFolder,
    type: "card_id_migration",
    previousText: '"old config"',
    nextText: '"new config"',
    metadata: { assignedCardIds: 3 },
    onPhase(phase, { transactionFolder, transactionId, journal }) {
      phases.push(phase);
      assert.match(transactionId, /^txn_[0-9a-f]{32}$/);
      assert.deepEqual(JSON.parse(readTextIfExists(path.join(transactionFolder, "transaction.json")) ?? ""), journal);
      if (phase !== "completed") return;
      const { id, createdAt, updatedAt, completedAt, ...rest } = journal;
      assert.equal(id, transactionId);
      assert.ok(createdAt <= updatedAt && completedAt);
      assert.deepEqual(rest, {
        transactionVersion: 1,
        type: "card_id_migration",
        phase: "completed",
        targetFile: "config.json",
        files: {
          previous: { name: "config.previous.json", checksum: checksumText('"old config"') },
          next: { name: "config.next.json", checksum: checksumText('"new config"') },
        },
        metadata: { assignedCardIds: 3 },
      });
    },
  });
  assert.equal(result, "new config");
  assert.deepEqual(phases, ["prepared", "config_committed", "verified", "completed"]);
  assert.deepEqual(disk.list("/data/transactions"), []);
});

test("a coordinated transaction replaces both files and leaves unchanged tasks alone", () => {
  const { inode } = disk.stat(tasksPath) ?? {};
  changePair({ writeTasks: false, nextTasksText: '"old tasks"' });
  assert.deepEqual(readPair(), ['"new config"', '"old tasks"']);
  assert.equal(disk.stat(tasksPath)?.inode, inode);

  changePair({ previousConfigText: '"new config"' });
  assert.deepEqual(readPair(), ['"new config"', '"new tasks"']);
  assert.deepEqual(disk.list("/data/transactions"), []);
});

test("what can't be a transaction is refused before anything is written", () => {
  const refusals: [Partial<CoordinatedTransactionOptions>, object][] = [
    [{ type: "other" as "project_lifecycle" }, { message: "Неподдерживаемый тип coordinated transaction: other" }],
    [{ nextTasksText: "{" }, { code: "INVALID_JSON" }],
    [{ validatePair: ({ label }) => assert.notEqual(label, "next", "unfit") }, { message: "unfit" }],
  ];
  for (const [options, error] of refusals) {
    assert.throws(() => changePair(options), error);
    assert.equal(disk.stat("/data/transactions"), null);
  }
});

test("a failure on the way brings both files back; a transaction of the same name is left alone", () => {
  const failures: [string, Partial<CoordinatedTransactionOptions>][] = [
    ["a hook", { onPhase: (phase) => assert.notEqual(phase, "prepared", "a hook") }],
    ["the check", { validatePair: ({ label }) => assert.notEqual(label, "verified_next", "the check") }],
  ];
  for (const [message, options] of failures) {
    assert.throws(() => changePair(options), { message });
    assert.deepEqual(readPair(), ['"old config"', '"old tasks"']);
    assert.deepEqual(disk.list("/data/transactions"), []);
  }

  const restoreDisk = replaceDisk((real) => refuseRename(real, (file) => file === tasksPath, 1));
  assert.throws(() => changePair({}), { code: "ENOSPC" });
  restoreDisk();
  assert.deepEqual(readPair(), ['"old config"', '"old tasks"']);

  const options = { transactionId: "txn_same", rollbackOnError: false, onPhase: () => assert.fail("stop") };
  assert.throws(() => changePair(options), { message: "stop" });
  const journal = readTextIfExists("/data/transactions/txn_same/transaction.json");
  assert.equal(JSON.parse(journal ?? "").phase, "prepared");
  assert.throws(() => changePair(options), { message: "Transaction уже существует: txn_same" });
  assert.equal(readTextIfExists("/data/transactions/txn_same/transaction.json"), journal);
});

test("a rollback that fails too is told with the first failure, and its journal stays", () => {
  const hasChanged = () => readPair()[0] === '"new config"';
  const isRefused = (file: string) => file === tasksPath || (file === configPath && hasChanged());
  const restoreDisk = replaceDisk((real) => refuseRename(real, isRefused, 2));
  assert.throws(
    () => changePair({ transactionId: "txn_stuck" }),
    (error: Error & { code?: string; rollbackError?: Error; details?: unknown }) => {
      assert.equal(error.code, "ENOSPC");
      assert.equal(error.rollbackError?.message, "refused 2");
      assert.deepEqual(error.details, { transactionId: "txn_stuck", rollbackError: "refused 2" });
      return true;
    },
  );
  restoreDisk();
  const journal = JSON.parse(readTextIfExists("/data/transactions/txn_stuck/transaction.json") ?? "");
  assert.deepEqual([journal.phase, journal.rollbackReason], ["rollback_started", "ENOSPC"]);
});

test("a failure that leaves a change for the next start to make is told as unsettled", () => {
  const refuse = (action: (target: string) => void) => (target: string) => {
    if (disk.stat("/data/transactions/txn_dead/transaction.json")) throw Object.assign(new Error(), { code: "EIO" });
    action(target);
  };
  const restoreDisk = replaceDisk((real) => {
    return { ...real, flushFolder: refuse(real.flushFolder), remove: refuse(real.remove) };
  });
  assert.throws(
    () => changePair({ transactionId: "txn_dead" }),
    (error: object) => "rollbackError" in error,
  );
  restoreDisk();
});

test("a disk that fills up leaves something to settle only while one file has changed and the other has not", () => {
  for (let room = 0; ; room += 1) {
    replaceDisk(createMemoryDisk());
    writeTextAtomic(configPath, '"old config"');
    writeTextAtomic(tasksPath, '"old tasks"');
    const restoreDisk = replaceDisk((real) => fillAfter(real, room));
    let failure: object | null = null;
    try {
      changePair({});
    } catch (error) {
      failure = error as object;
    }
    restoreDisk();
    if (!failure) break;
    const [config, tasks] = readPair();
    const isHalfway = config === '"new config"' && tasks === '"old tasks"';
    assert.equal("rollbackError" in failure, isHalfway, `room for ${room} files`);
    assert.equal(disk.list("/data/transactions").length, isHalfway ? 1 : 0, `room for ${room} files`);
  }
});

function changePair(options: Partial<CoordinatedTransactionOptions>) {
  return runConfigTasksTransaction({
    dataFolder,
    type: "project_lifecycle",
    previousConfigText: '"old config"',
    nextConfigText: '"new config"',
    previousTasksText: '"old tasks"',
    nextTasksText: '"new tasks"',
    ...options,
  });
}

function readPair() {
  return [readTextIfExists(configPath), readTextIfExists(tasksPath)];
}

/** A disk that refuses to put a new text in place of the file, that many times. */
function refuseRename(real: Disk, isRefused: (target: string) => boolean, times: number): Disk {
  let count = 0;
  return {
    ...real,
    rename(from, to) {
      if (isRefused(to) && count < times) {
        count += 1;
        throw Object.assign(new Error(`refused ${count}`), { code: "ENOSPC" });
      }
      real.rename(from, to);
    },
  };
}

/** A disk that takes so many more files. */
function fillAfter(real: Disk, room: number): Disk {
  let left = room;
  return {
    ...real,
    writeNew(file, contents) {
      if (left === 0) throw Object.assign(new Error("full"), { code: "ENOSPC" });
      left -= 1;
      real.writeNew(file, contents);
    },
  };
}
