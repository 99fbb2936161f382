import path from "node:path";
import { CodedError, errorCode, errorMessage } from "../../model/coded-error.ts";
import type { RecoveryGateSnapshot, TaskStorageStatus } from "../../model/health.ts";
import { type CardIdMigrationResult, initializeStableCardIds } from "../dashboard/card-id-startup.ts";
import { rotateLegacyConfigHistory } from "../dashboard/history.ts";
import { recoveryGate as processGate, type RecoveryGate } from "../gate/gate.ts";
import { createBaseAuthoritativeState, type RecoveryTransition } from "../gate/gate-states.ts";
import { disk } from "../storage/disk.ts";
import { DATA_FOLDER, LEGACY_CONFIG_PATH } from "../storage/paths.ts";
import { rotateOperationalProtectedSnapshots } from "../storage/snapshot-pruning.ts";
import { getDataWriteQueue } from "../storage/write-queue.ts";
import { defaultTasksStore, type TasksStore } from "../tasks/store.ts";
import { createAuthoritativeStateService } from "./authoritative-state.ts";
import { rotateRecoveryDiagnosticBundles } from "./diagnostics.ts";
import { classifyFailure } from "./failed-check.ts";
import { inspectConfigHistoryEvidence, inspectTaskHistoryEvidence } from "./history-evidence.ts";

export interface StartupOptions {
  dataFolder?: string;
  legacyConfigPath?: string;
  recoveryGate?: Pick<RecoveryGate, "beginStartup" | "enterNormal" | "enterRecovery">;
  tasksStore?: Pick<TasksStore, "getTasksStorageStatus" | "initializeTasksStorage">;
}

export interface StartupResult {
  /** Whether normal work is open. */
  ok: boolean;
  gate: RecoveryGateSnapshot;
  /** Null when the start ended before that step. */
  migrationResult: CardIdMigrationResult | null;
  storageStatus: TaskStorageStatus | null;
  /** Only after a start that ended well. */
  backupRetention?: ReturnType<typeof runBackupRetentionMaintenance>;
}

/**
 * What happens once before the server listens: the data folder is brought into a known state and judged, and the gate
 * opens for normal work or says what is wrong. Nowhere else does a missing document get replaced by a fresh one.
 */
export function createStartupService(options: StartupOptions = {}) {
  const { dataFolder = DATA_FOLDER, recoveryGate: gate = processGate, tasksStore = defaultTasksStore } = options;
  const isOwnFolder = path.resolve(dataFolder) === path.resolve(DATA_FOLDER);
  const legacyConfigPath = options.legacyConfigPath ?? (isOwnFolder ? LEGACY_CONFIG_PATH : undefined);
  const dataWriteQueue = getDataWriteQueue(dataFolder);
  const storedData = createAuthoritativeStateService({ dataFolder, dataWriteQueue });

  function runStartup(): StartupResult {
    gate.beginStartup();
    const areas = createBaseAuthoritativeState();
    let migrationResult: CardIdMigrationResult | null = null;
    let storageStatus: TaskStorageStatus | null = null;
    const stayClosed = (failure: RecoveryTransition): StartupResult => {
      return { ok: false, gate: gate.enterRecovery(failure), migrationResult, storageStatus };
    };

    try {
      areas.filesystem = storedData.verifyFilesystem();
    } catch (error) {
      areas.filesystem = { status: "unavailable" };
      return stayClosed({ ...classifyFailure(error, "filesystem"), authoritativeState: areas });
    }

    try {
      // First of all: a journal may bring back the very file whose absence would mean a loss.
      const { status, recovered, removedTempFiles } = storedData.recoverTransactions();
      areas.transactions = { status, recovered, removedTempFiles };
      const evidence = findConfigEvidence();
      migrationResult = initializeStableCardIds({
        dataFolder,
        legacyConfigPath,
        allowInitialConfig: evidence.length === 0,
        allowReplaceEmptyConfig: false,
      });
      if (migrationResult.status === "no_config") throw createConfigLostError(evidence);
    } catch (error) {
      const failure = classifyFailure(error, "config");
      if (failure.primaryState === "transaction_recovery_required") areas.transactions = { status: "blocked" };
      if (areas.transactions.status === "unchecked") areas.transactions = { status: "unknown" };
      areas.config = { status: "invalid" };
      return stayClosed({ ...failure, authoritativeState: areas });
    }

    let mayCreateTasks: boolean;
    try {
      mayCreateTasks = !exists("tasks.json") && inspectTaskHistoryEvidence({ dataFolder }).length === 0;
    } catch (error) {
      return stayClosed({ ...classifyFailure(error, "filesystem"), authoritativeState: areas });
    }
    storageStatus = startTasksStore(mayCreateTasks);

    const verdict = storedData.validate({
      authoritativeState: areas,
      taskStorage: storageStatus,
      configBootstrapCreated: migrationResult.status === "initialized",
    });
    if (!verdict.ok) return stayClosed(verdict);
    const backupRetention = runBackupRetentionMaintenance({ dataFolder });
    const { authoritativeState } = verdict;
    return {
      ok: true,
      gate: gate.enterNormal({ authoritativeState }),
      migrationResult,
      storageStatus,
      backupRetention,
    };
  }

  const exists = (name: string) => disk.stat(path.join(dataFolder, name)) !== null;

  function findConfigEvidence(): string[] {
    return exists("config.json") ? ["current_config"] : inspectConfigHistoryEvidence({ dataFolder, legacyConfigPath });
  }

  /** The files are judged next, so a store that can't even start only leaves word of it. */
  function startTasksStore(allowCreateMissingTasks: boolean): TaskStorageStatus {
    try {
      return tasksStore.initializeTasksStorage({ allowCreateMissingTasks });
    } catch (error) {
      const code = errorCode(error) ?? "TASKS_STORAGE_BLOCKED";
      return { ...tasksStore.getTasksStorageStatus(), status: "blocked", code, message: errorMessage(error) };
    }
  }

  return { runStartup };
}

export const { runStartup: runApplicationStartup } = createStartupService();

function createConfigLostError(evidence: string[]): CodedError {
  const message = "config.json отсутствует, но обнаружена история ранее существовавших данных.";
  return new CodedError("CONFIG_MISSING", message, { evidence }, 503);
}

/** Removes the oldest earlier copies of each kind beyond its limit. What can't be removed waits for the next start. */
function runBackupRetentionMaintenance({ dataFolder }: { dataFolder: string }) {
  const errors: { area: string; code: string | null; message: string }[] = [];
  const attempt = <Removed>(area: string, rotate: (options: { dataFolder: string }) => Removed): Removed | null => {
    try {
      return rotate({ dataFolder });
    } catch (error) {
      errors.push({ area, code: errorCode(error), message: errorMessage(error) });
      return null;
    }
  };
  const removed = {
    legacyConfigHistory: attempt("legacyConfigHistory", rotateLegacyConfigHistory),
    operationalProtectedSnapshots: attempt("operationalProtectedSnapshots", rotateOperationalProtectedSnapshots),
    recoveryDiagnostics: attempt("recoveryDiagnostics", rotateRecoveryDiagnosticBundles),
  };
  return { status: errors.length === 0 ? "completed" : "partial", ...removed, errors };
}
