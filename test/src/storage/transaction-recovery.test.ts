import assert from "node:assert/strict";
import path from "node:path";
import { beforeEach, test } from "node:test";
import { errorMessage } from "../../../model/coded-error.ts";
import { parseJsonText, readTextIfExists, writeJsonAtomic, writeTextAtomic } from "../../../src/storage/atomic-json.ts";
import { checksumText } from "../../../src/storage/checksum.ts";
import { createPreparedConfigTransaction } from "../../../src/storage/config-transaction.ts";
import { disk, replaceDisk } from "../../../src/storage/disk.ts";
import { cleanupStaleTransactionTempFiles } from "../../../src/storage/temporary-files.ts";
import {
  type CoordinatedTransactionOptions,
  createPreparedConfigTasksTransaction,
} from "../../../src/storage/transaction.ts";
import { recoverIncompleteTransactions } from "../../../src/storage/transaction-recovery.ts";
import { createMemoryDisk, type MemoryDisk } from "./memory-disk.ts";

const dataFolder = "/data";
const journalPath = path.normalize("/data/transactions/txn_1/transaction.json");

/** What a file holds: one of the transaction's two texts, something else, or nothing (null). */
const texts = { previous: '"previous"', next: '"next"', newer: '"newer"', unfit: '"unfit"', broken: "{" };
type Content = keyof typeof texts | null;

beforeEach(() => {
  replaceDisk(createMemoryDisk());
});

const configCases: [phase: string, config: Content, result: string, left: Content, recoveryResult?: string][] = [
  ["prepared", "previous", "completed", "next", "completed_from_previous"],
  ["config_committed", "next", "completed", "next", "completed_existing_next"],
  ["prepared", null, "rolled_back", "previous", "rolled_back_missing_target"],
  ["config_committed", "broken", "rolled_back", "previous", "rolled_back_invalid_target"],
  ["completed", "broken", "discarded_stale_completed", "broken"],
  ["completed", "previous", "discarded_stale_completed", "previous"],
  ["config_committed", "newer", "discarded_unresolved", "newer"],
];

for (const [phase, config, result, left, recoveryResult] of configCases) {
  test(`a configuration-only transaction at "${phase}" with ${config ?? "no"} config.json ends as ${result}`, () => {
    prepareConfigTransaction();
    editJournal({ phase });
    put("config.json", config);
    put("tasks.json", "previous");
    const journals = recordJournals();
    assert.deepEqual(recover(), [{ transactionId: "txn_1", result }]);
    assert.equal(readTextIfExists("/data/config.json"), left && texts[left]);
    assert.deepEqual(disk.list("/data/transactions"), []);
    assert.equal(journals.at(-1)?.recoveryResult, recoveryResult);
  });
}

type PairCase = [
  phase: string,
  config: Content,
  tasks: Content,
  result: string,
  left: Content,
  recoveryResult?: string,
];
const pairCases: PairCase[] = [
  ["prepared", "previous", "previous", "completed", "next", "completed_coordinated_pair"],
  ["config_committed", "next", "previous", "completed", "next", "completed_coordinated_pair"],
  ["tasks_committed", "next", "next", "completed", "next", "completed_coordinated_pair"],
  ["tasks_committed", "next", null, "rolled_back", "previous", "rolled_back_incomplete_pair"],
  ["rollback_started", "previous", "next", "rolled_back", "previous", "rolled_back_incomplete_pair"],
  ["completed", "broken", "broken", "discarded_stale_completed", "broken"],
  ["rolled_back", "newer", "newer", "discarded_stale_rolled_back", "newer"],
  ["config_committed", "newer", "newer", "discarded_unresolved", "newer"],
];

for (const [phase, config, tasks, result, left, recoveryResult] of pairCases) {
  test(`a coordinated transaction at "${phase}" with ${config} config.json and ${tasks ?? "no"} tasks.json ends as ${result}`, () => {
    prepareCoordinatedTransaction();
    editJournal({ phase });
    put("config.json", config);
    put("tasks.json", tasks);
    const journals = recordJournals();
    assert.deepEqual(recover(), [{ transactionId: "txn_1", result }]);
    assert.equal(readTextIfExists("/data/config.json"), left && texts[left]);
    assert.equal(readTextIfExists("/data/tasks.json"), left && texts[left]);
    assert.deepEqual(disk.list("/data/transactions"), []);
    assert.equal(journals.at(-1)?.recoveryResult, recoveryResult);
  });
}

test("a next pair that does not fit is rolled back", () => {
  prepareCoordinatedTransaction({ nextTasksText: texts.unfit });
  put("config.json", "next");
  put("tasks.json", "unfit");
  assert.deepEqual(recover(), [{ transactionId: "txn_1", result: "rolled_back" }]);
  assert.equal(readTextIfExists("/data/tasks.json"), texts.previous);
});

const overtaken: Record<string, { phase: string; nextTasksText?: string; config: Content; tasks: Content }> = {
  "a change that had not begun": { phase: "prepared", config: "newer", tasks: "previous" },
  "a change that was made": { phase: "tasks_committed", config: "next", tasks: "newer" },
  "a change of the other file": { phase: "prepared", nextTasksText: texts.previous, config: "next", tasks: "newer" },
};

for (const [what, { phase, nextTasksText = texts.next, config, tasks }] of Object.entries(overtaken)) {
  test(`an open journal of ${what} gives way to a sound pair of which one file was edited since`, () => {
    prepareCoordinatedTransaction({ nextTasksText });
    editJournal({ phase });
    put("config.json", config);
    put("tasks.json", tasks);
    assert.deepEqual(recover(), [{ transactionId: "txn_1", result: "discarded_unresolved" }]);
    assert.equal(readTextIfExists("/data/config.json"), config && texts[config]);
    assert.equal(readTextIfExists("/data/tasks.json"), tasks && texts[tasks]);
  });
}

const damages: Record<string, () => void> = {
  "has lost a copy": () => disk.remove(`${transactionFolder}/tasks.next.json`),
  "can't be read": () => void writeTextAtomic(journalPath, texts.broken),
  "is of a later version": () => editJournal({ transactionVersion: 3 }),
};

for (const [what, damage] of Object.entries(damages)) {
  test(`an open journal that ${what} keeps nobody from a sound pair`, () => {
    prepareCoordinatedTransaction();
    put("config.json", "previous");
    put("tasks.json", "previous");
    damage();
    assert.deepEqual(recover(), [{ transactionId: "txn_1", result: "discarded_unresolved" }]);
    assert.equal(readTextIfExists("/data/config.json"), texts.previous);
  });
}

test("a restore goes on over the damaged file that it set out to replace, and over no other", () => {
  const currentConfigChecksum = checksumText(texts.unfit);
  const metadata = { damagedCurrentPair: true, currentConfigChecksum, currentTasksChecksum: null };
  prepareCoordinatedTransaction({ type: "unified_restore", metadata });
  put("config.json", "unfit");
  put("tasks.json", "newer");
  assert.throws(recover, { message: /ни с previous, ни с next/ });
  put("tasks.json", "previous");
  assert.deepEqual(recover(), [{ transactionId: "txn_1", result: "completed" }]);
  assert.equal(readTextIfExists("/data/config.json"), texts.next);
});

const transactionFolder = path.normalize("/data/transactions/txn_1");
const refusals: Record<string, { prepare: () => void; message: string; details: object }> = {
  "a changed configuration": {
    prepare() {
      prepareConfigTransaction();
      put("config.json", "newer");
    },
    message: "Текущий config.json не совпадает ни с previous, ни с next transaction state.",
    details: { transactionId: "txn_1", transactionType: "card_id_migration", transactionFolder },
  },
  "a changed pair that does not fit": {
    prepare() {
      prepareCoordinatedTransaction();
      put("config.json", "newer");
      put("tasks.json", "unfit");
    },
    message: "Текущая coordinated pair не совпадает ни с previous, ни с next transaction state.",
    details: {
      transactionId: "txn_1",
      transactionType: "project_lifecycle",
      transactionFolder,
      configState: "unknown",
      tasksState: "unknown",
    },
  },
  "a previous pair that does not fit": {
    prepare() {
      prepareCoordinatedTransaction({ previousTasksText: texts.unfit });
      put("config.json", "previous");
      put("tasks.json", "unfit");
    },
    message: "Previous coordinated transaction pair не прошла semantic validation.",
    details: { transactionId: "txn_1", transactionFolder, validationError: "unfit" },
  },
  "a missing copy": {
    prepare() {
      prepareConfigTransaction();
      disk.remove(`${transactionFolder}/config.next.json`);
    },
    message: "В transaction отсутствует config.next.json.",
    details: { transactionFolder, file: "config.next.json" },
  },
  "a changed copy": {
    prepare() {
      prepareConfigTransaction();
      writeTextAtomic(`${transactionFolder}/config.previous.json`, texts.newer);
    },
    message: "Контрольная сумма config.previous.json не совпадает.",
    details: { transactionFolder, file: "config.previous.json" },
  },
  "a journal of a later version": {
    prepare() {
      prepareConfigTransaction();
      editJournal({ transactionVersion: 3 });
    },
    message: "Неподдерживаемая версия transaction journal.",
    details: { transactionFolder, transactionVersion: 3 },
  },
  "a journal that names other files": {
    prepare() {
      prepareConfigTransaction();
      editJournal({ files: { previous: { name: "../../config.json", checksum: "" } } });
    },
    message: "Transaction journal не содержит корректное описание файлов.",
    details: { transactionFolder },
  },
  "a folder of unknown contents": {
    prepare: () => void writeTextAtomic(`${transactionFolder}/folder/notes.txt`, ""),
    message: "Найдена transaction без transaction.json.",
    details: { transactionFolder },
  },
  "an unreadable journal": {
    prepare: () => void writeTextAtomic(journalPath, texts.broken),
    message: "Startup transaction recovery не смог обработать journal.",
    details: { transactionId: "txn_1", sourceCode: "INVALID_JSON", sourceMessage: parseBroken() },
  },
};

for (const [what, { prepare, message, details }] of Object.entries(refusals)) {
  test(`${what} stops the start and stays as it is`, () => {
    prepare();
    const before = new Map((disk as MemoryDisk).files);
    assert.throws(recover, { code: "CARD_ID_MIGRATION_RECOVERY_REQUIRED", statusCode: 500, message, details });
    assert.deepEqual((disk as MemoryDisk).files, before);
  });
}

test("folders are taken in the order of their names, up to the first that can't be resolved", () => {
  writeTextAtomic("/data/transactions/a/config.previous.json.tmp-txn_a", "");
  writeTextAtomic("/data/transactions/b/unknown.json", "");
  writeTextAtomic("/data/transactions/c/config.next.json", "");
  writeTextAtomic("/data/transactions/stray.txt", "");
  assert.throws(recover, { details: { transactionFolder: path.normalize("/data/transactions/b") } });
  const names = disk.list("/data/transactions").map(({ name }) => name);
  assert.deepEqual(names.sort(), ["b", "c", "stray.txt"]);
});

test("only what interrupted writes of the documents and of the dashboard's copies have left is cleared away", () => {
  assert.equal(cleanupStaleTransactionTempFiles({ dataFolder }), 0);
  const leftovers = [
    "config.json.tmp-1",
    "tasks.json.tmp-",
    "config.backup.json.tmp-backup_1",
    "backups/config.2025.backup.json.tmp-history_1",
  ];
  const others = [
    "tasks.json",
    "other.json.tmp-1",
    "config.json.tmp-x/y",
    "backups/config.2025.backup.json",
    "backups/config.2025.backup.json.tmp-sync",
    "backups/snapshot/config.json.tmp-1",
  ];
  for (const name of [...leftovers, ...others]) writeTextAtomic(`/data/${name}`, "{}");
  assert.equal(cleanupStaleTransactionTempFiles({ dataFolder }), leftovers.length);
  const left = [...leftovers, ...others].filter((name) => disk.stat(`/data/${name}`));
  assert.deepEqual(left, others);
});

function recover() {
  return recoverIncompleteTransactions({
    dataFolder,
    validatePair({ configText, tasksText }) {
      if ([configText, tasksText].includes(texts.unfit)) throw new Error("unfit");
    },
  });
}

function prepareConfigTransaction(): void {
  createPreparedConfigTransaction({
    dataFolder,
    transactionId: "txn_1",
    type: "card_id_migration",
    previousText: texts.previous,
    nextText: texts.next,
  });
}

function prepareCoordinatedTransaction(options: Partial<CoordinatedTransactionOptions> = {}): void {
  createPreparedConfigTasksTransaction({
    dataFolder,
    transactionId: "txn_1",
    type: "project_lifecycle",
    previousConfigText: texts.previous,
    nextConfigText: texts.next,
    previousTasksText: texts.previous,
    nextTasksText: texts.next,
    ...options,
  });
}

/** What the parser says differs from one version of Node.js to the next. */
function parseBroken(): string {
  try {
    return String(parseJsonText(texts.broken, "transaction.json"));
  } catch (error) {
    return errorMessage(error);
  }
}

function editJournal(changes: object): void {
  writeJsonAtomic(journalPath, { ...JSON.parse(readTextIfExists(journalPath) ?? ""), ...changes });
}

function put(file: string, content: Content): void {
  if (content) writeTextAtomic(`/data/${file}`, texts[content]);
}

/** Every journal written from now on, in order. */
function recordJournals(): { recoveryResult?: string }[] {
  const journals: { recoveryResult?: string }[] = [];
  replaceDisk((real) => ({
    ...real,
    rename(from, to) {
      if (to === journalPath) journals.push(JSON.parse(real.read(from).toString()));
      real.rename(from, to);
    },
  }));
  return journals;
}
