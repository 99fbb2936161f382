/** Whether the stored data may be trusted for normal work. It only judges: the start and the restore tell the gate. */

import { errorCode } from "../../model/coded-error.ts";
import type { AuthoritativeState, BlockingIssue, TaskStorageStatus, WriteQueueFacts } from "../../model/health.ts";
import { validateTasksState } from "../../model/tasks/validate.ts";
import { validateConfigTasksPairTexts } from "../dashboard/pair-check.ts";
import { createBaseAuthoritativeState } from "../gate/gate-states.ts";
import { cleanupStaleTransactionTempFiles } from "../storage/temporary-files.ts";
import { recoverIncompleteTransactions } from "../storage/transaction-recovery.ts";
import type { DataWriteQueue } from "../storage/write-queue.ts";
import type { StoredPair } from "../tasks/stored-pair.ts";
import { AuthoritativeStateError, type CheckStage, classifyFailure, stageOf } from "./failed-check.ts";
import { readStructurallyValidatedTasks, readValidatedConfig, verifyFilesystemAccess } from "./stored-data.ts";

export interface AuthoritativeStateServiceOptions {
  dataFolder: string;
  dataWriteQueue: Pick<DataWriteQueue, "getStatus">;
  reloadTaskStorage?: () => TaskStorageStatus;
}

export interface ValidationOptions {
  /** The verdicts that the caller has already. Of the disk and the transactions they stand. */
  authoritativeState?: AuthoritativeState;
  /** Whether this start has made the file. */
  configBootstrapCreated?: boolean;
  expectedConfigChecksum?: string;
  expectedTasksChecksum?: string;
  expectedRevision?: number;
  /** Without it the task store reads its files anew. */
  taskStorage?: TaskStorageStatus;
  /** The exclusive operation that asks, if one does: it alone may be at work. */
  operationId?: string;
}

type QueueVerdict = { status: "ready" } & WriteQueueFacts;

interface Verdict {
  blockingIssues: BlockingIssue[];
  authoritativeState: AuthoritativeState;
}

export interface ValidationSuccess extends Verdict {
  ok: true;
  primaryState: "healthy";
  pair: StoredPair;
  taskStorage: TaskStorageStatus;
}

export interface ValidationFailure extends Verdict {
  ok: false;
  primaryState: string;
  /** Unless the files themselves were at fault. */
  pair?: StoredPair;
}

export type AuthoritativeValidationResult = ValidationSuccess | ValidationFailure;
export type AuthoritativeStateService = ReturnType<typeof createAuthoritativeStateService>;
type Areas = Required<AuthoritativeState>;

/** What a failed check leaves of its area, and what the failure counts as unless the error names it. */
const FAILED_CHECKS: {
  [Area in keyof Areas]: { stage: CheckStage; status: Areas[Area]["status"]; code?: string };
} = {
  filesystem: { stage: "filesystem", status: "unavailable" },
  transactions: { stage: "transactions", status: "blocked" },
  config: { stage: "config", status: "invalid" },
  tasks: { stage: "tasks", status: "invalid" },
  semanticPair: { stage: "semantic", status: "invalid" },
  taskStore: { stage: "task_store", status: "blocked", code: "TASK_STORE_BLOCKED" },
  dataWriteQueue: { stage: "queue", status: "unavailable", code: "WRITE_QUEUE_UNAVAILABLE" },
};

export function createAuthoritativeStateService({
  dataFolder,
  dataWriteQueue,
  reloadTaskStorage,
}: AuthoritativeStateServiceOptions) {
  const verifyFilesystem = () => verifyFilesystemAccess(dataFolder);
  const verifyQueue = (operationId?: string) => verifyQueueStatus(dataWriteQueue, operationId);

  /** Finishes or undoes what a stopped program left half done, and clears its temporary files away. */
  function recoverTransactions() {
    const recoveryResults = recoverIncompleteTransactions({ dataFolder, validatePair: validateConfigTasksPairTexts });
    const removedTempFiles = cleanupStaleTransactionTempFiles({ dataFolder });
    return { status: "clear" as const, recovered: recoveryResults.length, removedTempFiles, recoveryResults };
  }

  function reloadTasks(): TaskStorageStatus {
    if (reloadTaskStorage) return reloadTaskStorage();
    const message = "Task Store reload provider недоступен.";
    throw new AuthoritativeStateError("RECOVERY_RELOAD_UNAVAILABLE", message, null, "reload");
  }

  /** Takes one area after the other and stops at the first failure. */
  function validate(options: ValidationOptions = {}): AuthoritativeValidationResult {
    const areas = createBaseAuthoritativeState(options.authoritativeState);
    let stage: CheckStage = "authoritative";
    let pair: StoredPair | undefined;

    function check<Result>(area: keyof Areas, run: () => Result): Result {
      try {
        return run();
      } catch (error) {
        const { stage: usualStage, status, code } = FAILED_CHECKS[area];
        const verdict = code ? { status, code: errorCode(error) ?? code } : { status };
        Object.assign(areas, { [area]: verdict });
        stage = stageOf(error, usualStage);
        throw error;
      }
    }

    try {
      if (areas.filesystem.status === "unchecked") areas.filesystem = check("filesystem", verifyFilesystem);
      if (areas.transactions.status === "unchecked") areas.transactions = check("transactions", recoverTransactions);

      const { config, configText } = check("config", () => readValidatedConfig(dataFolder));
      const configCreated = options.configBootstrapCreated === true;
      areas.config = { status: "ready", checksum: configText.checksum, bootstrapCreated: configCreated };

      const { state, tasksText } = check("tasks", () => readStructurallyValidatedTasks(dataFolder));
      const { revision, nextTaskNumber } = state;
      const tasksFacts = { revision, nextTaskNumber, bootstrapCreated: options.taskStorage?.created === true };
      areas.tasks = { status: "ready", checksum: tasksText.checksum, ...tasksFacts };

      check("semanticPair", () => validateTasksState(state, { config }));
      areas.semanticPair = { status: "ready" };
      pair = { config, configText, state, tasksText };
      assertExpected(pair, options);

      const taskStorage = check("taskStore", () => {
        const status = options.taskStorage ?? reloadTasks();
        assertTaskStoreReady(status, revision, options.taskStorage ? "task_store" : "reload");
        return status;
      });
      areas.taskStore = { status: "ready", revision };

      areas.dataWriteQueue = check("dataWriteQueue", () => verifyQueue(options.operationId));
      return { ok: true, primaryState: "healthy", blockingIssues: [], authoritativeState: areas, pair, taskStorage };
    } catch (error) {
      return { ok: false, ...classifyFailure(error, stage), authoritativeState: areas, pair };
    }
  }

  return { recoverTransactions, validate, verifyFilesystem, verifyQueue };
}

/** The task store must have taken over exactly the tasks that lie on the disk. */
function assertTaskStoreReady(taskStorage: TaskStorageStatus, expectedRevision: number, stage: CheckStage): void {
  const { status, code = null, revision = null } = taskStorage;
  if (status !== "ready") {
    const message = "Task Store не перешёл в ready state.";
    const details = { taskStorage: { status, code, revision } };
    throw new AuthoritativeStateError(code ?? "TASK_STORE_BLOCKED", message, details, stage);
  }
  if (revision !== expectedRevision) {
    const message = "Task Store revision не совпадает с authoritative Tasks revision.";
    const details = { expectedRevision, actualRevision: revision };
    throw new AuthoritativeStateError("AUTHORITATIVE_TASK_STORE_REVISION_MISMATCH", message, details, "reload");
  }
}

/** After a restore the disk must hold just what was written. */
function assertExpected(pair: StoredPair, options: ValidationOptions): void {
  const { expectedConfigChecksum, expectedTasksChecksum, expectedRevision } = options;
  if (expectedConfigChecksum && expectedConfigChecksum !== pair.configText.checksum) {
    throw new AuthoritativeStateError(
      "AUTHORITATIVE_CONFIG_CHECKSUM_MISMATCH",
      "Authoritative Config checksum не совпадает с ожидаемым target.",
      { expectedChecksum: expectedConfigChecksum, actualChecksum: pair.configText.checksum },
    );
  }
  if (expectedTasksChecksum && expectedTasksChecksum !== pair.tasksText.checksum) {
    throw new AuthoritativeStateError(
      "AUTHORITATIVE_TASKS_CHECKSUM_MISMATCH",
      "Authoritative Tasks checksum не совпадает с ожидаемым target.",
      { expectedChecksum: expectedTasksChecksum, actualChecksum: pair.tasksText.checksum },
    );
  }
  if (expectedRevision !== undefined && expectedRevision !== pair.state.revision) {
    throw new AuthoritativeStateError(
      "AUTHORITATIVE_REVISION_MISMATCH",
      "Authoritative Tasks revision не совпадает с ожидаемой.",
      { expectedRevision, actualRevision: pair.state.revision },
    );
  }
}

/** Raises unless nothing runs or waits, or nothing but the given exclusive operation. */
function verifyQueueStatus(queue: Pick<DataWriteQueue, "getStatus">, operationId: string | null = null): QueueVerdict {
  const { pendingCount, activeOperation: active, exclusiveOperation: exclusive } = queue.getStatus();
  const facts: WriteQueueFacts = {
    profile: operationId === null ? "idle" : "exclusive",
    pendingCount,
    activeOperation: active && { id: active.id, type: active.type, exclusive: active.exclusive },
    exclusiveOperation: exclusive && { id: exclusive.id, type: exclusive.type, state: exclusive.state },
  };
  const isExpected = (active?.id ?? null) === operationId && (exclusive?.id ?? null) === operationId;
  if (isExpected && pendingCount === 0) return { status: "ready", ...facts };

  const message =
    operationId === null
      ? "Shared data-write queue не находится в idle state."
      : "Shared data-write queue не подтверждает текущую exclusive operation.";
  throw new AuthoritativeStateError("WRITE_QUEUE_STATE_INVALID", message, { ...facts, operationId }, "queue");
}
