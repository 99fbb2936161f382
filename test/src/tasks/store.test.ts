import assert from "node:assert/strict";
import path from "node:path";
import { afterEach, beforeEach, test } from "node:test";
import { cloneJson } from "../../../model/json.ts";
import { normalizeTask } from "../../../model/tasks/normalize.ts";
import type { TaskRecord, TaskState } from "../../../model/tasks/state.ts";
import { createInitialConfig } from "../../../src/dashboard/complete-config.ts";
import { validateConfigTasksPairTexts } from "../../../src/dashboard/pair-check.ts";
import { createRecoveryGate } from "../../../src/gate/gate.ts";
import { readTextIfExists, serializeJson, writeTextAtomic } from "../../../src/storage/atomic-json.ts";
import { checksumText } from "../../../src/storage/checksum.ts";
import { type Disk, disk, replaceDisk } from "../../../src/storage/disk.ts";
import { listUnifiedSnapshots } from "../../../src/storage/snapshots.ts";
import { recoverIncompleteTransactions } from "../../../src/storage/transaction-recovery.ts";
import { createDataWriteQueue } from "../../../src/storage/write-queue.ts";
import type { CoordinatedMutationOptions } from "../../../src/tasks/combined-change.ts";
import { createTasksStore, type TasksStoreOptions } from "../../../src/tasks/store.ts";
import type { StoreMutationOptions } from "../../../src/tasks/task-change.ts";
import { createMemoryDisk } from "../storage/memory-disk.ts";

const dataFolder = path.normalize("/data");
const configPath = path.normalize("/data/config.json");
const tasksPath = path.normalize("/data/tasks.json");
const configText = serializeJson(createInitialConfig({}));
let restoreDisk: () => void;

beforeEach(() => {
  restoreDisk = replaceDisk(createMemoryDisk());
  writeTextAtomic(configPath, configText);
});
afterEach(() => restoreDisk());

test("the first start makes the task file and one snapshot; the next ones keep both", () => {
  const store = createTasksStore({ dataFolder });
  assert.throws(() => store.readTasksContext(), {
    code: "TASKS_STORAGE_BLOCKED",
    details: { storageCode: null, storageMessage: null },
  });
  const { initializedAt, initialSnapshotPath, ...status } = store.initializeTasksStorage();
  assert.ok(initializedAt && initialSnapshotPath);
  assert.deepEqual(status, {
    ...{ status: "ready", code: null, message: null, details: null, fileExists: true },
    ...{ revision: 1, lastKnownRevision: 1, lastKnownNextTaskNumber: 1 },
    ...{ created: true, removedTempFiles: 0, initialSnapshotCreated: true },
  });

  for (const name of ["tasks.json.tmp-1", "tasks.json.tmp-2"]) disk.writeNew(`/data/${name}`, "");
  disk.makeFolder("/data/tasks.json.tmp-folder");
  const next = createTasksStore({ dataFolder }).initializeTasksStorage();
  assert.deepEqual(
    [next.created, next.removedTempFiles, next.initialSnapshotCreated, next.initialSnapshotPath],
    [false, 2, false, initialSnapshotPath],
  );
});

test("a task file that has gone missing is not replaced by an empty one", () => {
  const status = createTasksStore({ dataFolder }).initializeTasksStorage({ allowCreateMissingTasks: false });
  assert.deepEqual([status.status, status.code, status.fileExists], ["blocked", "TASKS_FILE_MISSING", false]);
  assert.equal(disk.stat(tasksPath), null);
});

test("after the start the storage can't be set up again", () => {
  const gate = createRecoveryGate();
  const store = createTasksStore({ dataFolder, recoveryGate: gate, dataWriteQueue: createDataWriteQueue() });
  gate.enterNormal();
  assert.throws(() => store.initializeTasksStorage(), { code: "TASKS_INITIALIZATION_REQUIRES_STARTUP" });
  assert.equal(store.getTasksStorageStatus().status, "uninitialized");
  gate.enterRecovery();
  assert.throws(() => store.mutateTasksState({ expectedRevision: 1 }), { code: "RECOVERY_GATE_BLOCKED" });
});

test("a damaged file blocks the store until it is reloaded, one that can't be read refuses a single request", () => {
  const store = startStore();
  for (const code of ["EBUSY", "EIO"]) {
    onDisk(
      () => ({ read: () => fail(code), holds: () => fail(code) }),
      () => assert.throws(() => store.readTasksContext(), { code }),
    );
  }
  const text = readTextIfExists(tasksPath) ?? "";
  assert.equal(store.readTasksState().revision, 1);

  writeTextAtomic(tasksPath, "{");
  assert.throws(() => store.readTasksContext(), { code: "INVALID_JSON" });
  writeTextAtomic(tasksPath, text);
  assert.throws(() => store.readTasksContext(), { code: "TASKS_STORAGE_BLOCKED" });
  assert.equal(store.reloadTasksStorage().status, "ready");
  assert.deepEqual(store.readTasksContext().configChecksum, checksumText(configText));
});

test("a task change goes through its phases and leaves the text that belongs to its state", async () => {
  const store = startStore();
  const previousText = readTextIfExists(tasksPath);
  const steps: string[] = [];
  let draft: TaskState | undefined;
  const { state, revision, commitOutcome, snapshot } = await store.mutateTasksState({
    expectedRevision: 1,
    reason: "task_create",
    preflight: ({ currentTasksText }) => assert.equal(currentTasksText, previousText),
    mutate(state) {
      draft = state;
      Object.assign(state, { revision: 100, own: { tasks: [], text: '\n  "tasks": []' } });
      state.tasks = [createTask(1), createTask(2)];
      state.nextTaskNumber = 3;
    },
    onPhase: (phase) => steps.push(phase),
    assertAllowedInsideQueue: (point) => steps.push(`? ${point}`),
  });
  assert.deepEqual(
    steps.join(", "),
    "queued, ? queued, preflight_validated, candidate_validated, ? before_backup, backup_created, ? before_write, " +
      "write_started, committed",
  );
  assert.deepEqual([state.revision, revision, commitOutcome], [2, 2, "verified"]);
  assert.equal(readTextIfExists(`${snapshot.directoryPath}/tasks.json`), previousText);
  assert.equal(store.getTasksStorageStatus().lastMutationReason, "task_create");

  // Whoever keeps the draft can't reach what the store knows.
  Object.assign(draft?.own as object, { text: "changed" });
  await store.mutateTasksState({ expectedRevision: 2, mutate: (next) => void next.tasks.reverse() });
  const expected = { ...cloneJson(state), revision: 3, tasks: state.tasks.toReversed() };
  assert.equal(readTextIfExists(tasksPath), serializeJson(expected));
  assert.deepEqual(startStore().readTasksState(), expected);
});

test("the first thing wrong with a change decides its refusal, and nothing is written", async () => {
  const store = startStore();
  const stored = readTextIfExists(tasksPath);
  const refusals: [code: string, statusCode: number, options: Partial<StoreMutationOptions>][] = [
    ["TASKS_EXPECTED_REVISION_INVALID", 400, { expectedRevision: 1.5 }],
    ["TASKS_REVISION_CONFLICT", 409, { expectedRevision: 2, mutate: () => fail("LATER") }],
    ["EARLIER", 500, { preflight: () => fail("EARLIER"), mutate: () => null }],
    ["TASKS_MUTATION_RESULT_INVALID", 500, { mutate: () => null }],
    ["TASK_TITLE_INVALID", 500, { mutate: (state) => ({ ...state, tasks: [{ ...createTask(1), title: "" }] }) }],
    ["STOPPED", 500, { assertAllowedInsideQueue: (point) => point === "before_backup" && fail("STOPPED") }],
  ];
  for (const [code, statusCode, options] of refusals) {
    await assert.rejects(store.mutateTasksState({ expectedRevision: 1, ...options }), { code, statusCode });
  }
  assert.equal(readTextIfExists(tasksPath), stored);
  assert.equal(listUnifiedSnapshots({ dataFolder }).length, 1);

  const [first, second] = await Promise.allSettled([1, 1].map((expectedRevision) => change(store, expectedRevision)));
  assert.equal(first?.status, "fulfilled");
  assert.deepEqual(second?.status === "rejected" && second.reason.details, { expectedRevision: 1, actualRevision: 2 });
});

test("a failed write that must be certain is settled by what the file holds", async () => {
  const outcomes: [phase: string, code: string | null, fault: (real: Disk) => Partial<Disk>][] = [
    ["reconciled_committed", null, failingFlush],
    ["not_committed", "TASKS_ATOMIC_WRITE_FAILED", ({ rename }) => renameOr(rename, () => fail("ENOSPC"))],
    ["rolled_back", "TASKS_ATOMIC_WRITE_FAILED", (real) => renameOr(real.rename, damage(real), 1)],
    ["ambiguous", "TASKS_COMMIT_STATE_AMBIGUOUS", (real) => failingFlush(real, Number.POSITIVE_INFINITY)],
    ["ambiguous", "TASKS_COMMIT_STATE_AMBIGUOUS", (real) => renameOr(real.rename, damage(real))],
  ];
  for (const [outcome, code, fault] of outcomes) {
    const store = startStore();
    const { revision } = store.readTasksState();
    const phases: string[] = [];
    const restore = replaceDisk((real) => ({ ...real, ...fault(real) }));
    const result = await store
      .mutateTasksState({
        expectedRevision: revision,
        commitPolicy: "verified_or_fail_closed",
        onPhase: (phase) => phases.push(phase),
      })
      .catch((error) => error);
    restore();
    assert.equal(phases.at(-1), outcome);
    assert.equal(result.code ?? null, code, outcome);
    assert.equal(store.getTasksStorageStatus().status, outcome === "ambiguous" ? "blocked" : "ready");
    if (outcome !== "ambiguous") assert.equal(store.readTasksState().revision, code ? revision : revision + 1);
  }
});

test("after an ordinary failed write the store goes on if the file is sound", async () => {
  const store = startStore();
  const full = replaceDisk((real) => ({ ...real, ...renameOr(real.rename, () => fail("ENOSPC")) }));
  await assert.rejects(change(store, 1), { code: "ENOSPC" });
  full();
  await change(store, 1);
  const broken = replaceDisk((real) => ({ ...real, ...renameOr(real.rename, damage(real)) }));
  await assert.rejects(change(store, 2), { code: "INVALID_JSON" });
  broken();
  assert.equal(store.getTasksStorageStatus().code, "INVALID_JSON");
});

test("a combined change writes only what it changed", async () => {
  const store = startStore();
  const tasksText = readTextIfExists(tasksPath);
  const title = (appTitle: string): Partial<CoordinatedMutationOptions> => ({
    mutate: (config) => void Object.assign(config, { appTitle }),
  });
  const phases: string[] = [];
  const renamed = await changeBoth(store, { ...title("Стол"), onPhase: (phase) => phases.push(phase) });
  assert.deepEqual([renamed.configChanged, renamed.tasksChanged, renamed.revision], [true, false, 1]);
  assert.equal(readTextIfExists(tasksPath), tasksText);
  assert.deepEqual(phases.slice(2, 6), ["candidate_validated", "backup_created", "prepared", "config_committed"]);
  await assert.rejects(changeBoth(store, title("Стол")), { code: "COORDINATED_MUTATION_NO_CHANGES", statusCode: 409 });

  const both = await changeBoth(store, {
    mutate: (config, state) => ({ config: { ...config, appTitle: "Дом" }, state: { ...state, nextTaskNumber: 5 } }),
  });
  assert.deepEqual([both.previousRevision, both.revision, both.config.appTitle], [1, 2, "Дом"]);
  assert.equal(both.tasksChecksum, checksumText(readTextIfExists(tasksPath) ?? ""));
  assert.equal(both.configChecksum, store.readTasksContext().configChecksum);
  assert.deepEqual(disk.list("/data/transactions"), []);
});

test("a combined change is refused at the first thing wrong with it", async () => {
  const store = startStore();
  const refusals: [code: string, options: Partial<CoordinatedMutationOptions>][] = [
    ["TASKS_EXPECTED_REVISION_INVALID", { expectedRevision: undefined, expectedConfigChecksum: "" }],
    ["CONFIG_EXPECTED_CHECKSUM_INVALID", { expectedRevision: 9, expectedConfigChecksum: "" }],
    ["TASKS_REVISION_CONFLICT", { expectedRevision: 9, expectedConfigChecksum: "0".repeat(64) }],
    ["CONFIG_CHECKSUM_CONFLICT", { expectedConfigChecksum: checksumText(configText).toUpperCase() }],
    ["COORDINATED_PREFLIGHT_ASYNC_UNSUPPORTED", { preflight: async () => fail("LATE") }],
    ["COORDINATED_MUTATION_ASYNC_UNSUPPORTED", { mutate: async () => fail("LATE") }],
    ["COORDINATED_MUTATION_RESULT_INVALID", { mutate: () => null }],
    ["COORDINATED_MUTATION_RESULT_INVALID", { mutate: () => ({ state: [] }) }],
    ["CONFIG_STRUCTURE_INVALID", { mutate: () => ({ config: { workspaces: 1 } }) }],
    ["COORDINATED_MUTATION_NO_CHANGES", { expectedRevision: undefined, allowAnyTaskRevision: true }],
  ];
  for (const [code, options] of refusals) await assert.rejects(changeBoth(store, options), { code });
  assert.equal(listUnifiedSnapshots({ dataFolder }).length, 1);
});

test("a combined change that fails midway is undone, or left to the next start if the caller wants that", async () => {
  const store = startStore();
  for (const [rollbackOnError, appTitle, openTransactions] of [
    [undefined, store.readTasksContext().config.appTitle, 0],
    [false, "Стол", 1],
  ] as const) {
    const failing = changeBoth(store, {
      rollbackOnError,
      mutate: (config) => void Object.assign(config, { appTitle: "Стол" }),
      onPhase: (phase) => phase === "config_committed" && fail("STOPPED"),
    });
    await assert.rejects(failing, { code: "STOPPED" });
    assert.equal(store.readTasksContext().config.appTitle, appTitle);
    assert.equal(disk.list("/data/transactions").length, openTransactions);
  }
});

test("a combined change that can't be undone stops every change at once", async () => {
  const recoveryGate = createRecoveryGate();
  const store = startStore({ recoveryGate });
  recoveryGate.enterNormal();
  const fault = ({ rename }: Disk) => ({
    rename(from: string, to: string) {
      if (to === tasksPath || readTextIfExists(configPath)?.includes("Стол")) fail("EIO");
      rename(from, to);
    },
  });
  const restore = replaceDisk((real) => ({ ...real, ...fault(real) }));
  await assert.rejects(
    changeBoth(store, {
      mutate: (config, state) => ({ config: { ...config, appTitle: "Стол" }, state: { ...state, nextTaskNumber: 5 } }),
    }),
    { code: "EIO" },
  );
  restore();
  assert.equal(store.getTasksStorageStatus().code, "COORDINATED_TRANSACTION_ROLLBACK_INCOMPLETE");
  const { mode, primaryState, blockingIssues } = recoveryGate.getSnapshot();
  assert.deepEqual([mode, primaryState], ["recovery", "transaction_recovery_required"]);
  assert.equal(blockingIssues[0]?.sourceCode, "COORDINATED_TRANSACTION_ROLLBACK_INCOMPLETE");
});

test("a combined change that is made is told so although its journal can't be closed, and stays", async () => {
  const store = startStore();
  const isMade = () => readTextIfExists(tasksPath)?.includes('"nextTaskNumber": 5');
  const restore = replaceDisk((real) => ({
    ...real,
    rename(from, to) {
      if (isMade()) fail("ENOSPC");
      real.rename(from, to);
    },
  }));
  const { commitOutcome, revision } = await changeBoth(store, {
    mutate: (config, state) => ({ config: { ...config, appTitle: "Стол" }, state: { ...state, nextTaskNumber: 5 } }),
  });
  restore();
  assert.deepEqual([commitOutcome, revision], ["reconciled_committed", 2]);
  await changeBoth(store, { mutate: (config) => void Object.assign(config, { appTitle: "Дом" }) });
  recoverIncompleteTransactions({ dataFolder, validatePair: validateConfigTasksPairTexts });
  assert.equal(startStore().readTasksContext().config.appTitle, "Дом");
});

test("a combined change that has been proved is no failure because its files can't be read right after it", async () => {
  const store = startStore();
  let isProved = false;
  const restore = replaceDisk((real) => ({
    ...real,
    read: (file) => (isProved ? fail("EIO") : real.read(file)),
    holds: (file, contents) => (isProved ? fail("EIO") : real.holds(file, contents)),
  }));
  const { revision } = await changeBoth(store, {
    mutate: (_config, state) => void Object.assign(state, { nextTaskNumber: 5 }),
    onPhase(phase) {
      isProved = phase === "completed";
    },
  });
  restore();
  assert.equal(revision, 2);
  assert.equal(store.readTasksContext().state.nextTaskNumber, 5);
});

type Store = ReturnType<typeof createTasksStore>;

function startStore(options: TasksStoreOptions = {}): Store {
  const store = createTasksStore({ dataFolder, ...options });
  assert.equal(store.initializeTasksStorage().status, "ready");
  return store;
}

function change(store: Store, expectedRevision: number) {
  return store.mutateTasksState({ expectedRevision });
}

function changeBoth(store: Store, options: Partial<CoordinatedMutationOptions>) {
  const { configChecksum: expectedConfigChecksum, state } = store.readTasksContext();
  return store.mutateConfigAndTasks({ expectedConfigChecksum, expectedRevision: state.revision, ...options });
}

/** Fails to flush the data folder, once or more often. */
function failingFlush({ flushFolder }: Disk, times = 1): Partial<Disk> {
  let failures = times;
  return {
    flushFolder(folder) {
      if (folder === dataFolder && failures-- > 0) fail("EIO");
      flushFolder(folder);
    },
  };
}

/** Something else happens, always or a few times, where "tasks.json" would be put in its place. */
function renameOr(rename: Disk["rename"], happen: (from: string) => void, times = Number.POSITIVE_INFINITY) {
  let left = times;
  return {
    rename(from: string, to: string) {
      if (to === tasksPath && left-- > 0) happen(from);
      else rename(from, to);
    },
  };
}

function damage({ remove, writeNew }: Disk): (from: string) => void {
  return (from) => {
    remove(from);
    remove(tasksPath);
    writeNew(tasksPath, "{");
  };
}

function onDisk(change: (real: Disk) => Partial<Disk>, action: () => void): void {
  const restore = replaceDisk((real) => ({ ...real, ...change(real) }));
  try {
    action();
  } finally {
    restore();
  }
}

function fail(code: string): never {
  throw Object.assign(new Error(code), { code, statusCode: 500 });
}

function createTask(number: number): TaskRecord {
  const time = "2025-03-01T10:00:00.000Z";
  return normalizeTask({
    ...{ id: `task_${String(number).repeat(32)}`, number, title: `Задача\n${number}`, statusId: "status_backlog" },
    ...{ rank: number * 1000, createdAt: time, updatedAt: time, statusChangedAt: time },
  });
}
