/** The task store: the only way to "tasks.json". It starts from the files at every read and every change. */

import path from "node:path";
import type { DashboardConfig } from "../../model/dashboard.ts";
import { RECOVERY_GATE_MODES, type TaskStorageStatus } from "../../model/health.ts";
import { cloneJson } from "../../model/json.ts";
import { createInitialTasksState } from "../../model/tasks/defaults.ts";
import type { TaskRecord, TaskState } from "../../model/tasks/state.ts";
import { normalizeAndValidateTasksState } from "../../model/tasks/validate.ts";
import { recoveryGate as processGate } from "../gate/gate.ts";
import { ensureFolder, verifyJsonFile, writeTextAtomic } from "../storage/atomic-json.ts";
import { disk } from "../storage/disk.ts";
import { DATA_FOLDER } from "../storage/paths.ts";
import { findUnifiedSnapshot, INITIAL_TASKS_SNAPSHOT_REASON } from "../storage/snapshots.ts";
import { cleanupStaleFileTempFiles } from "../storage/temporary-files.ts";
import { type DataWriteQueue, getDataWriteQueue } from "../storage/write-queue.ts";
import {
  type CoordinatedMutationOptions,
  type CoordinatedMutationResult,
  changeConfigAndTasks,
} from "./combined-change.ts";
import { TaskStoreError } from "./store-error.ts";
import { readUsablePair, type StoreGate, type StoreParts, takeSnapshot } from "./store-parts.ts";
import { createStorageStatus } from "./store-status.ts";
import { copyState, createStoredPairReader, type StoredPair } from "./stored-pair.ts";
import { changeTasks, type StoreMutationOptions, type StoreMutationResult } from "./task-change.ts";
import { serializeTasksState } from "./tasks-text.ts";

export interface TasksStoreOptions {
  dataFolder?: string;
  /** The process's own gate for its own data folder, none for another one. */
  recoveryGate?: StoreGate | null;
  dataWriteQueue?: Pick<DataWriteQueue, "enqueue">;
}

/** Copies of both documents as the disk holds them. */
export interface TasksContext {
  config: DashboardConfig;
  /** Of the exact text of "config.json". */
  configChecksum: string;
  state: TaskState;
}

export type TasksStore = ReturnType<typeof createTasksStore>;

export function createTasksStore(options: TasksStoreOptions = {}) {
  const { dataFolder = DATA_FOLDER } = options;
  const isDefaultFolder = path.resolve(dataFolder) === path.resolve(DATA_FOLDER);
  const { recoveryGate: gate = isDefaultFolder ? processGate : null } = options;
  const { dataWriteQueue = getDataWriteQueue(dataFolder) } = options;
  const files = createStoredPairReader(dataFolder);
  const status = createStorageStatus(files.tasksPath);
  const parts: StoreParts = { dataFolder, gate, files, status };

  /** The step of the program's start. Bad files block the store and are told in its status, not raised. */
  function initializeTasksStorage({ allowCreateMissingTasks = !isDefaultFolder } = {}): TaskStorageStatus {
    assertStarting(gate);
    ensureFolder(dataFolder);
    const removedTempFiles = cleanupStaleFileTempFiles(dataFolder, "tasks.json");
    let created = false;
    try {
      const { config } = files.readConfig();
      if (!disk.stat(files.tasksPath)) {
        createTasksFile(files.tasksPath, config, allowCreateMissingTasks);
        created = true;
      }
      const pair = files.read();
      const snapshot = ensureInitialSnapshot(parts, pair);
      status.markReady(pair.state, { created, removedTempFiles, ...snapshot });
    } catch (error) {
      status.markBlocked(error, { created, removedTempFiles, initialSnapshotCreated: false });
    }
    return status.get();
  }

  /** The way back from "blocked", after somebody has mended the files. */
  function reloadTasksStorage(): TaskStorageStatus {
    const facts = { reloadedAt: new Date().toISOString(), created: false };
    try {
      ensureFolder(dataFolder);
      status.markReady(files.read().state, facts);
    } catch (error) {
      status.markBlocked(error, facts);
    }
    return status.get();
  }

  function readTasksContext(): TasksContext {
    status.assertReady();
    const { config, configText, state } = readUsablePair(parts);
    return { config: cloneJson(config), configChecksum: configText.checksum, state: copyState(state) };
  }

  /** One task as a change would find it now. Like the change itself, a look at damaged files leaves the status alone. */
  function findTaskToChange(taskId: string): TaskRecord | null {
    status.assertReady();
    return cloneJson(files.read().state.tasks.find(({ id }) => id === taskId) ?? null);
  }

  /** Like its counterpart for both files, it raises at once what the gate or the queue refuses. */
  function mutateTasksState(change: StoreMutationOptions): Promise<StoreMutationResult> {
    gate?.assertNormalMutationAllowed(change.reason || "task_store_mutation");
    return dataWriteQueue.enqueue(() => changeTasks(parts, change), { type: "task_store_mutation" });
  }

  function mutateConfigAndTasks(change: CoordinatedMutationOptions): Promise<CoordinatedMutationResult> {
    gate?.assertNormalMutationAllowed(change.reason || "coordinated_config_tasks_mutation");
    return dataWriteQueue.enqueue(() => changeConfigAndTasks(parts, change), { type: "task_store_mutation" });
  }

  return {
    findTaskToChange,
    getTasksStorageStatus: status.get,
    initializeTasksStorage,
    mutateConfigAndTasks,
    mutateTasksState,
    reloadTasksStorage,
    readTasksContext,
    readTasksState: () => readTasksContext().state,
  };
}

export const defaultTasksStore = createTasksStore();
export const { findTaskToChange, getTasksStorageStatus, mutateConfigAndTasks, mutateTasksState, readTasksContext } =
  defaultTasksStore;

function assertStarting(gate: StoreGate | null): void {
  const snapshot = gate?.getSnapshot();
  if (!snapshot || snapshot.mode === RECOVERY_GATE_MODES.STARTING) return;
  const { mode, primaryState } = snapshot;
  const message = "Task Store initialization доступна только через startup orchestration.";
  throw new TaskStoreError("TASKS_INITIALIZATION_REQUIRES_STARTUP", message, { mode, primaryState }, 503);
}

/** A missing file is only replaced by an empty one where there never was one: it may have held years of work. */
function createTasksFile(tasksPath: string, config: DashboardConfig, isAllowed: boolean): void {
  if (isAllowed !== true) {
    const message = "tasks.json отсутствует, но обнаружена история ранее существовавшего Task Store.";
    throw new TaskStoreError("TASKS_FILE_MISSING", message, { safeBootstrapAllowed: false }, 503);
  }
  const text = serializeTasksState(normalizeAndValidateTasksState(createInitialTasksState(), { config }));
  writeTextAtomic(tasksPath, text.bytes, { transactionId: "tasks_storage_initialization" });
  verifyJsonFile(tasksPath, text.bytes);
}

function ensureInitialSnapshot(parts: StoreParts, pair: StoredPair) {
  const reason = INITIAL_TASKS_SNAPSHOT_REASON;
  const existing = findUnifiedSnapshot({ dataFolder: parts.dataFolder, reason });
  const { directoryPath } = existing ?? takeSnapshot(parts, pair, { reason });
  return { initialSnapshotCreated: !existing, initialSnapshotPath: directoryPath };
}
