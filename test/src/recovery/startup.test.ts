import assert from "node:assert/strict";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import test, { type TestContext } from "node:test";
import { createHealthReport } from "../../../src/health.ts";
import { type Disk, replaceDisk } from "../../../src/storage/disk.ts";
import { getDataWriteQueue } from "../../../src/storage/write-queue.ts";

// The stores fix their folder when they load.
const parent = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-quillet-startup-"));
const dataFolder = path.join(parent, "data");
process.env.TAMSEL_QUILLET_DATA_DIR = dataFolder;
process.env.TAMSEL_QUILLET_LEGACY_CONFIG_PATH = path.join(parent, "old-config.json");
const { createStartupService, runApplicationStartup } = await import("../../../src/recovery/startup.ts");
const { createPreparedConfigTransaction } = await import("../../../src/storage/config-transaction.ts");
const { createTasksStore } = await import("../../../src/tasks/store.ts");
test.after(() => fs.rmSync(parent, { recursive: true, force: true }));

/** Every file by its name in the data folder; a folder where the text is null. */
type Files = Record<string, string | null>;

runApplicationStartup();
const config = fs.readFileSync(path.join(dataFolder, "config.json"), "utf8");
const tasks = fs.readFileSync(path.join(dataFolder, "tasks.json"), "utf8");
const sound: Files = { "config.json": config, "tasks.json": tasks };
const onlyConfig: Files = { "config.json": config };
const manifest = (included: unknown) => JSON.stringify({ files: { "tasks.json": { included } } });

const lostProject = { color: "blue", lastKnownTitle: "Сайт", lastKnownIcon: "★", detached: false };
const foreignTasks = { ...JSON.parse(tasks), projectAppearance: { [`card_${"a".repeat(32)}`]: lostProject } };

interface DamagedFolder {
  files: Files;
  /** What the disk refuses, or anything else that a start can meet. */
  arrange?: (context: TestContext) => void;
  primaryState: string;
  issue: [code: string, sourceCode: string, message?: string];
  /** The verdicts on configuration, tasks, pair, task store, transactions, write queue and disk. */
  areas: string;
}

const damagedFolders: Record<string, DamagedFolder> = {
  "a lost configuration": {
    files: { "tasks.json": tasks },
    primaryState: "config_invalid",
    issue: [
      "CONFIG_MISSING",
      "CONFIG_MISSING",
      "config.json отсутствует, но обнаружена история ранее существовавших данных.",
    ],
    areas: "invalid, unchecked, unchecked, unchecked, clear, unchecked, ready",
  },
  "a lost configuration of which only an icon tells": {
    files: { "favicons/example.com.png": "" },
    primaryState: "config_invalid",
    issue: ["CONFIG_MISSING", "CONFIG_MISSING"],
    areas: "invalid, unchecked, unchecked, unchecked, clear, unchecked, ready",
  },
  "a blank configuration": {
    files: { ...sound, "config.json": " \n" },
    primaryState: "config_invalid",
    issue: [
      "CONFIG_INVALID",
      "CONFIG_EMPTY",
      "config.json пуст и требует явного recovery вместо автоматической замены.",
    ],
    areas: "invalid, unchecked, unchecked, unchecked, clear, unchecked, ready",
  },
  "two broken files": {
    files: { "config.json": config.slice(1), "tasks.json": "" },
    primaryState: "config_invalid",
    issue: ["CONFIG_INVALID", "INVALID_JSON"],
    areas: "invalid, unchecked, unchecked, unchecked, clear, unchecked, ready",
  },
  "a configuration with a damaged identifier": {
    files: { ...sound, "config.json": config.replace(/card_./, "card_-") },
    primaryState: "config_invalid",
    issue: ["CONFIG_INVALID", "CARD_ID_INVALID"],
    areas: "invalid, unchecked, unchecked, unchecked, clear, unchecked, ready",
  },
  "an empty task file": {
    files: { ...sound, "tasks.json": "" },
    primaryState: "tasks_invalid",
    issue: ["TASKS_INVALID", "INVALID_JSON"],
    areas: "ready, invalid, unchecked, unchecked, clear, unchecked, ready",
  },
  "lost tasks of which a snapshot tells": {
    files: { ...onlyConfig, "backups/1/tasks.json": tasks, "backups/1/manifest.json": manifest(false) },
    primaryState: "tasks_invalid",
    issue: ["TASKS_MISSING", "TASKS_FILE_MISSING", "tasks.json отсутствует."],
    areas: "ready, invalid, unchecked, unchecked, clear, unchecked, ready",
  },
  "lost tasks of which a snapshot's manifest tells": {
    files: { ...onlyConfig, "backups/1/manifest.json": manifest(false), "backups/2/manifest.json": manifest(true) },
    primaryState: "tasks_invalid",
    issue: ["TASKS_MISSING", "TASKS_FILE_MISSING"],
    areas: "ready, invalid, unchecked, unchecked, clear, unchecked, ready",
  },
  "missing tasks beside a snapshot that doesn't tell": {
    files: { ...onlyConfig, "backups/1/manifest.json": "{}" },
    primaryState: "tasks_invalid",
    issue: ["TASKS_MISSING", "TASKS_FILE_MISSING"],
    areas: "ready, invalid, unchecked, unchecked, clear, unchecked, ready",
  },
  "missing tasks after an earlier restore": {
    files: { ...onlyConfig, "recovery-diagnostics/1": null },
    primaryState: "tasks_invalid",
    issue: ["TASKS_MISSING", "TASKS_FILE_MISSING"],
    areas: "ready, invalid, unchecked, unchecked, clear, unchecked, ready",
  },
  "tasks of another dashboard": {
    files: { ...sound, "tasks.json": JSON.stringify(foreignTasks) },
    primaryState: "semantic_pair_invalid",
    issue: ["SEMANTIC_PAIR_INVALID", "TASK_PROJECT_DETACHED_FLAG_INVALID"],
    areas: "ready, ready, invalid, unchecked, clear, unchecked, ready",
  },
  "a journal that can't be read beside a damaged file": {
    files: { ...sound, "tasks.json": "{", "transactions/txn_1/transaction.json": "{" },
    primaryState: "transaction_recovery_required",
    issue: ["TRANSACTION_RECOVERY_FAILED", "CARD_ID_MIGRATION_RECOVERY_REQUIRED", "Transaction recovery не завершён."],
    areas: "invalid, unchecked, unchecked, unchecked, blocked, unchecked, ready",
  },
  "a file in the folder's place": {
    files: {},
    arrange() {
      fs.rmdirSync(dataFolder);
      fs.writeFileSync(dataFolder, "");
    },
    primaryState: "filesystem_unavailable",
    issue: [
      "FILESYSTEM_UNAVAILABLE",
      "STARTUP_DATA_FOLDER_INVALID",
      "Filesystem недоступен для authoritative validation.",
    ],
    areas: "unchecked, unchecked, unchecked, unchecked, unchecked, unchecked, unavailable",
  },
  "a full disk": {
    files: sound,
    arrange: refuse("writeNew", "ENOSPC", ""),
    primaryState: "filesystem_unavailable",
    issue: ["FILESYSTEM_UNAVAILABLE", "ENOSPC"],
    areas: "unchecked, unchecked, unchecked, unchecked, unchecked, unchecked, unavailable",
  },
  "a configuration that may not be read": {
    files: sound,
    arrange: refuse("read", "EACCES", "config.json"),
    primaryState: "filesystem_unavailable",
    issue: ["FILESYSTEM_UNAVAILABLE", "EACCES"],
    areas: "invalid, unchecked, unchecked, unchecked, clear, unchecked, ready",
  },
  "missing tasks and unreadable backups": {
    files: { ...onlyConfig, "backups/1": null },
    arrange: refuse("list", "EIO", "backups"),
    primaryState: "filesystem_unavailable",
    issue: ["FILESYSTEM_UNAVAILABLE", "EIO"],
    areas: "unchecked, unchecked, unchecked, unchecked, clear, unchecked, ready",
  },
  "a task store that can't make its first snapshot": {
    files: sound,
    arrange: refuse("makeFolder", "EIO", "backups"),
    primaryState: "task_store_blocked",
    issue: ["TASK_STORE_BLOCKED", "EIO", "Task Store не перешёл в ready state."],
    areas: "ready, ready, ready, blocked, clear, unchecked, ready",
  },
  "a write that is still waiting": {
    files: sound,
    arrange: () => void getDataWriteQueue(dataFolder).enqueue(() => {}),
    primaryState: "write_queue_unavailable",
    issue: [
      "WRITE_QUEUE_UNAVAILABLE",
      "WRITE_QUEUE_STATE_INVALID",
      "Shared data-write queue не находится в idle state.",
    ],
    areas: "ready, ready, ready, ready, clear, unavailable, ready",
  },
};

for (const [what, { files, arrange, primaryState, issue, areas }] of Object.entries(damagedFolders)) {
  test(`${what}: ${primaryState}, and the files stay as they are`, (context) => {
    fill(files);
    arrange?.(context);
    const health = start();
    assert.deepEqual([health.mode, health.ready, health.primaryState], ["recovery", false, primaryState]);
    const issues = health.blockingIssues.map(({ code, sourceCode, message }) => [code, sourceCode, message]);
    assert.deepEqual(issues, [[...issue, issues[0]?.[2]].slice(0, 3)]);
    assert.equal(describeAreas(health), areas);
    for (const [name, text] of Object.entries(files)) {
      if (text !== null) assert.equal(fs.readFileSync(path.join(dataFolder, name), "utf8"), text);
    }
    for (const name of ["config.json", "tasks.json"]) {
      assert.equal(fs.existsSync(path.join(dataFolder, name)), name in files);
    }
  });
}

const openFolders: Record<
  string,
  { files: Files; arrange?: (context: TestContext) => void; created: [config: boolean, tasks: boolean] }
> = {
  "an empty folder": { files: {}, created: [true, true] },
  "a folder without tasks, whose snapshots never had any": {
    files: { ...onlyConfig, "backups/1/manifest.json": manifest(false) },
    created: [false, true],
  },
  "a configuration that only its journal still holds": {
    files: { "tasks.json": tasks },
    arrange() {
      const texts = { previousText: config, nextText: config };
      createPreparedConfigTransaction({ dataFolder, type: "config_backup_restore", ...texts });
    },
    created: [false, false],
  },
  "a folder where another program holds what a killed one has left": {
    files: { ...sound, "config.json.tmp-1": "{" },
    arrange: refuse("remove", "EBUSY", ".tmp-1"),
    created: [false, false],
  },
};

for (const [what, { files, arrange, created }] of Object.entries(openFolders)) {
  test(`${what} opens`, (context) => {
    fill(files);
    arrange?.(context);
    const health = start();
    assert.deepEqual([health.mode, health.primaryState, health.blockingIssues], ["normal", "healthy", []]);
    assert.equal(describeAreas(health), "ready, ready, ready, ready, clear, ready, ready");
    const { config, tasks } = health.authoritativeState;
    assert.deepEqual([config?.bootstrapCreated, tasks?.bootstrapCreated], created);
    assert.deepEqual(
      fs.readdirSync(dataFolder).filter((name) => name.startsWith(".")),
      [],
    );
  });
}

test("a folder that can't be made is told instead of being tried for ever", {
  skip: process.platform !== "linux",
}, () => {
  const { gate } = createStartupService({ dataFolder: "/proc/nope/data" }).runStartup();
  assert.equal(gate.primaryState, "filesystem_unavailable");
});

test("old copies that can't be removed don't keep the program from opening", (context) => {
  fill({ ...sound, "recovery-diagnostics/1": null });
  refuse("list", "EIO", "recovery-diagnostics")(context);
  const { ok, backupRetention } = runApplicationStartup();
  assert.deepEqual([ok, backupRetention?.status], [true, "partial"]);
  assert.deepEqual(
    backupRetention?.errors.map(({ area, code }) => [area, code]),
    [["recoveryDiagnostics", "EIO"]],
  );
});

/** As a new process does it. */
function start() {
  const tasksStore = createTasksStore();
  const { gate } = createStartupService({ tasksStore }).runStartup();
  return createHealthReport(gate, tasksStore.getTasksStorageStatus());
}

function describeAreas({ authoritativeState: areas }: ReturnType<typeof start>): string {
  const { config, tasks, semanticPair, taskStore, transactions, dataWriteQueue, filesystem } = areas;
  const verdicts = [config, tasks, semanticPair, taskStore, transactions, dataWriteQueue, filesystem];
  return verdicts.map((verdict) => verdict?.status).join(", ");
}

/** Leaves nothing in the data folder but these. */
function fill(files: Files): void {
  fs.rmSync(dataFolder, { recursive: true });
  fs.mkdirSync(dataFolder);
  for (const [name, text] of Object.entries(files)) {
    const file = path.join(dataFolder, name);
    fs.mkdirSync(text === null ? file : path.dirname(file), { recursive: true });
    if (text !== null) fs.writeFileSync(file, text);
  }
}

/** Has the disk refuse an action on everything whose path ends like that, until the test is over. */
function refuse(action: "read" | "list" | "writeNew" | "makeFolder" | "remove", code: string, ending: string) {
  return (context: TestContext) => {
    const restoreDisk = replaceDisk((real: Disk) => ({
      ...real,
      [action](target: string, contents: string) {
        if (target.endsWith(ending)) throw Object.assign(new Error("refused by the test"), { code });
        return action === "writeNew" ? real.writeNew(target, contents) : real[action](target);
      },
    }));
    context.after(restoreDisk);
  };
}
