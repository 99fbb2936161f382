/*
 * Runs the storage code on a disk in memory and lets `checkPowerCuts` stop it at each step of a
 * change, start again and judge what is left. A trial brings `prepare`, `change`, `start` and
 * `check`; the tests spread `pairTrial` and replace the parts in which they differ. `change` calls
 * `confirm` with a value once something counts as saved, and `check` gets the last value confirmed
 * before the cut. The `unsoundChanges` turn this round: they break a promise on purpose, and the
 * trial must fail.
 */
import assert from "node:assert/strict";
import path from "node:path";
import { test } from "node:test";
import { readTextIfExists, serializeJson, writeTextAtomic } from "../../../src/storage/atomic-json.ts";
import { runConfigTransaction } from "../../../src/storage/config-transaction.ts";
import { disk, replaceDisk } from "../../../src/storage/disk.ts";
import { cleanupStaleTransactionTempFiles } from "../../../src/storage/temporary-files.ts";
import { type CoordinatedTransactionOptions, runConfigTasksTransaction } from "../../../src/storage/transaction.ts";
import { recoverIncompleteTransactions } from "../../../src/storage/transaction-recovery.ts";
import { checkPowerCuts, type PowerCutTrial } from "./power-cut.ts";

const dataFolder = "/data";
const configPath = path.normalize("/data/config.json");
const tasksPath = path.normalize("/data/tasks.json");

/** Both files hold a version, and the two must agree after every start. */
const pairTrial: Omit<PowerCutTrial<number>, "change"> = {
  prepare() {
    writeTextAtomic(configPath, document(1));
    writeTextAtomic(tasksPath, document(1));
  },
  // Stands for a program start: unfinished transactions are settled, then temporary files are
  // cleared, which `check` expects to be gone.
  start() {
    recoverIncompleteTransactions({ dataFolder, validatePair });
    cleanupStaleTransactionTempFiles({ dataFolder });
  },
  check(confirmed) {
    assert.equal(readVersion(configPath), readVersion(tasksPath));
    // A newer version than the confirmed one is fine, as a change can reach the disk just before
    // it is confirmed. With nothing confirmed, version 1 must still be there.
    assert.ok(readVersion(configPath) >= (confirmed ?? 1));
    assert.deepEqual(
      disk.list(dataFolder).filter(({ name }) => name.includes(".tmp-")),
      [],
    );
  },
};

test("an atomic write leaves the old text or the new one, and what was confirmed", () =>
  checkPowerCuts<number>({
    ...pairTrial,
    change(confirm) {
      writeTextAtomic(configPath, document(2));
      confirm(2);
      // Both folders are missing, so their names have to last as well before 3 may be confirmed.
      writeTextAtomic("/data/new/folder/file.json", document(3));
      confirm(3);
    },
    // Replaces the check of the pair, since tasks.json stays at version 1 here.
    check(confirmed) {
      // 3 confirms the other file, not a version of this one, so the least that config.json must
      // hold is 2.
      assert.ok(readVersion(configPath) >= Math.min(confirmed ?? 1, 2));
      if (confirmed === 3) assert.equal(readVersion("/data/new/folder/file.json"), 3);
    },
  }));

test("configuration-only transactions lose nothing that was confirmed", () =>
  checkPowerCuts<number>({
    ...pairTrial,
    change(confirm) {
      // Two transactions in a row, 1 to 2 and 2 to 3, so that the second also meets whatever a cut
      // leaves of the first.
      for (const version of [2, 3]) {
        const texts = { previousText: document(version - 1), nextText: document(version) };
        runConfigTransaction({ dataFolder, type: "card_id_migration", ...texts });
        confirm(version);
      }
    },
    check: (confirmed) => assert.ok(readVersion(configPath) >= (confirmed ?? 1)),
  }));

test("coordinated transactions change both files or neither", () =>
  checkPowerCuts<number>({
    ...pairTrial,
    change(confirm) {
      for (const version of [2, 3]) {
        changePair(version - 1, version);
        confirm(version);
      }
    },
  }));

test("a transaction that was reported as failed stays undone, also where its journal comes back", (t) => {
  t.mock.method(console, "error", () => {});
  return checkPowerCuts<"failed">({
    ...pairTrial,
    change(confirm) {
      const onPhase: CoordinatedTransactionOptions["onPhase"] = (phase) => {
        // An error raised from `onPhase` makes the transaction fail at that point.
        if (phase === "verified") throw new Error("stopped by the test");
      };
      // The expected error is caught inside the action, so that `failFlushesAfterRemoval` gets to
      // restore the disk.
      failFlushesAfterRemoval(() => assert.throws(() => changePair(1, 2, { onPhase }), /stopped by the test/));
      confirm("failed");
    },
    check(confirmed) {
      // "failed" is no version, so the pair is checked as if nothing were confirmed: both files
      // agree, at 1 or above. Once the failure was reported, only version 1 will do.
      pairTrial.check(null);
      if (confirmed) assert.equal(readVersion(configPath), 1);
    },
  });
});

/**
 * Ways to finish the change from 1 to 2 and still leave its journal, at once or after a cut. Each
 * of them ends with both files at version 2.
 */
const leaveFinishedJournal: Record<string, () => void> = {
  "could not be removed": () => {
    const restoreDisk = replaceDisk((real) => ({
      ...real,
      remove(target) {
        if (path.basename(target) === "transaction.json") throw Object.assign(new Error("held"), { code: "EIO" });
        real.remove(target);
      },
    }));
    changePair(1, 2);
    restoreDisk();
  },
  "comes back after a failed flush": () => failFlushesAfterRemoval(() => changePair(1, 2)),
  "stays after a late failure": () => {
    // Raises in the last phase: the call fails although the change is complete, so version 2 has
    // to stay.
    const onPhase = (phase: string) => assert.notEqual(phase, "completed", "stopped by the test");
    assert.throws(() => changePair(1, 2, { onPhase }), /stopped by the test/);
  },
};

for (const [what, leaveJournal] of Object.entries(leaveFinishedJournal)) {
  test(`a finished journal that ${what} does not touch later changes`, async (t) => {
    t.mock.method(console, "error", () => {});
    await checkPowerCuts<number>({
      ...pairTrial,
      change(confirm) {
        leaveJournal();
        confirm(2);
        // Plain writes that keep version 2, so the pair also agrees when a cut falls between them.
        // A journal applied again would bring back the text without "edited".
        writeTextAtomic(tasksPath, document(2, "edited"));
        writeTextAtomic(configPath, document(2, "edited"));
        confirm(3);
      },
      check(confirmed) {
        // Here 3 stands for the edits, not for a version: 2 and 3 both ask for version 2, and null
        // stays null.
        pairTrial.check(confirmed && 2);
        if (confirmed === 3) assert.equal(readTextIfExists(configPath), document(2, "edited"));
      },
    });
  });
}

test("a finished journal that stays leaves it to a later one to settle its own change", (t) => {
  t.mock.method(console, "error", () => {});
  return checkPowerCuts<number>({
    ...pairTrial,
    change(confirm) {
      const restoreDisk = replaceDisk((real) => ({
        ...real,
        remove(target) {
          // Nothing that belongs to the first transaction can be removed, while the second cleans
          // up as usual. A start that went by the journal of txn_a could set the files back from 3
          // to 2.
          if (target.includes("txn_a")) throw Object.assign(new Error("held"), { code: "EIO" });
          real.remove(target);
        },
      }));
      changePair(1, 2, { transactionId: "txn_a" });
      confirm(2);
      changePair(2, 3, { transactionId: "txn_b" });
      confirm(3);
      restoreDisk();
    },
  });
});

test("a change that failed for good comes back beside no other", (t) => {
  t.mock.method(console, "error", () => {});
  return checkPowerCuts<number>({
    ...pairTrial,
    change(confirm) {
      let isPrepared = false;
      const restoreDisk = replaceDisk((real) => ({
        ...real,
        flushFolder(folder) {
          // Stays true once a flushed folder holds a journal. Up to then flushes work; afterwards
          // only that of the data folder does.
          isPrepared ||= real.stat(path.join(folder, "transaction.json")) !== null;
          if (isPrepared && folder !== dataFolder) throw Object.assign(new Error("failed"), { code: "EIO" });
          real.flushFolder(folder);
        },
      }));
      assert.throws(() => changePair(1, 2), { code: "EIO" });
      restoreDisk();
      // The same version with another tasks text, so the two attempts don't write the same thing.
      changePair(1, 2, { nextTasksText: document(2, "another") });
      confirm(2);
    },
  });
});

test("a write that failed comes back beside no later change", () =>
  checkPowerCuts<number>({
    ...pairTrial,
    prepare() {
      pairTrial.prepare();
      disk.makeFolder("/data/transactions");
    },
    change(confirm) {
      const restoreDisk = replaceDisk((real) => ({
        ...real,
        // The rename before the flush has happened by then, so a write raises although its text
        // can already be read, and the new name may still be lost.
        flushFolder() {
          throw Object.assign(new Error("failed"), { code: "EIO" });
        },
      }));
      // Both renames are left without a flush: a cut may lose the second, which restored the old
      // text, and keep the first. The transaction that follows must hold out against that.
      for (const text of [document(1, "failed"), document(1)]) {
        assert.throws(() => writeTextAtomic(tasksPath, text), { code: "EIO" });
      }
      restoreDisk();
      changePair(1, 2);
      confirm(2);
    },
  }));

/**
 * Each entry breaks one promise: the new name isn't flushed, the file is missing or half written
 * for a while, or nothing is written before the confirmation.
 */
const unsoundChanges: Record<string, () => void> = {
  "confirms a name that is not on the disk yet": () => writeTextAtomic(configPath, document(2), { lasting: false }),
  "writes the file in place": () => {
    disk.remove(configPath);
    disk.writeNew(configPath, document(2));
    disk.flushFolder(dataFolder);
  },
  "confirms before it writes": () => {},
};

for (const [fault, writeConfig] of Object.entries(unsoundChanges)) {
  test(`a power cut shows a change that ${fault}`, () =>
    assert.rejects(
      checkPowerCuts<number>({
        ...pairTrial,
        change(confirm) {
          writeConfig();
          confirm(2);
          // Gives the last entry a step on the disk, which `checkPowerCuts` demands; otherwise it
          // would raise another error than the expected one.
          writeTextAtomic(configPath, document(2));
        },
        check: (confirmed) => assert.ok(readVersion(configPath) >= (confirmed ?? 1)),
      }),
      /^Error: (Killed|Power cut) after/,
    ));
}

/**
 * Lets removals happen but makes every folder flush after the first of them fail, so a cut can
 * bring the removed file back. The action itself must not raise, as the disk is restored after it.
 */
function failFlushesAfterRemoval(action: () => void): void {
  let isRemoved = false;
  const restoreDisk = replaceDisk((real) => ({
    ...real,
    remove(target) {
      real.remove(target);
      isRemoved = true;
    },
    flushFolder(folder) {
      if (isRemoved) throw Object.assign(new Error("failed"), { code: "EIO" });
      real.flushFolder(folder);
    },
  }));
  action();
  restoreDisk();
}

/**
 * Moves both files from one version to the next in one transaction; `options` come last and can
 * replace any of the texts.
 */
function changePair(from: number, to: number, options: Partial<CoordinatedTransactionOptions> = {}): void {
  runConfigTasksTransaction({
    dataFolder,
    type: "project_lifecycle",
    previousConfigText: document(from),
    nextConfigText: document(to),
    previousTasksText: document(from),
    nextTasksText: document(to),
    validatePair,
    ...options,
  });
}

/**
 * Compares versions alone, so texts with different notes still count as a pair.
 */
function validatePair({ configText, tasksText }: { configText: string; tasksText: string }): void {
  assert.equal(JSON.parse(configText).version, JSON.parse(tasksText).version);
}

function document(version: number, note = ""): string {
  return serializeJson({ version, note });
}

/**
 * Halved or zeroed contents aren't JSON, so torn files fail here and need no check of their own.
 */
function readVersion(file: string): number {
  return JSON.parse(readTextIfExists(file) ?? "").version;
}
