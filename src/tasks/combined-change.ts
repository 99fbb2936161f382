/** The change of "config.json" and "tasks.json" together, under a journal: both change or neither. */

import { errorCode, errorMessage } from "../../model/coded-error.ts";
import type { DashboardConfig } from "../../model/dashboard.ts";
import { RECOVERY_GATE_STATES } from "../../model/health.ts";
import { cloneJson, isPlainObject, isSameJson, type JsonObject } from "../../model/json.ts";
import type { TaskState } from "../../model/tasks/state.ts";
import { normalizeAndValidateTasksState } from "../../model/tasks/validate.ts";
import { normalizeAndValidateCompleteConfig } from "../dashboard/complete-config.ts";
import { validateConfigTasksPairTexts } from "../dashboard/pair-check.ts";
import { isChecksum } from "../storage/checksum.ts";
import { serializeDocument } from "../storage/stored-text.ts";
import { type CoordinatedTransactionOptions, runConfigTasksTransaction } from "../storage/transaction.ts";
import { TaskStoreError } from "./store-error.ts";
import {
  assertExpectedRevision,
  assertSameRevision,
  judgeStoredPair,
  type StoreParts,
  type TakenSnapshot,
  takeSnapshot,
} from "./store-parts.ts";
import { copyState, type StoredPair } from "./stored-pair.ts";
import { serializeTasksState } from "./tasks-text.ts";

export interface CoordinatedMutationOptions {
  /** The task revision that the change was built on. */
  expectedRevision?: number;
  /** True for a change that holds whatever the tasks are. */
  allowAnyTaskRevision?: boolean;
  /** The checksum of the "config.json" that the change was built on. */
  expectedConfigChecksum: string;
  transactionType?: CoordinatedTransactionOptions["type"];
  /** Names the change for the gate, in its snapshot and in the storage status. */
  reason?: string;
  protectedSnapshot?: boolean;
  /** Joins the store's own facts in the journal. */
  metadata?: JsonObject;
  preflight?: (context: CoordinatedMutationContext) => unknown;
  /** Edits the working copies, or returns others. Like `preflight`, it must finish within the call. */
  mutate?: (configDraft: DashboardConfig, stateDraft: TaskState, context: CoordinatedMutationContext) => unknown;
  /** Is told the transaction's phases too. */
  onPhase?: (phase: string, info?: unknown) => void;
  /** Raising stops the change at that point. */
  assertAllowedInsideQueue?: (point: "queued" | "before_backup" | "before_transaction") => void;
  /** False leaves a failed change to the next start; until then nothing else may change the files. */
  rollbackOnError?: boolean;
}

export interface CoordinatedMutationContext {
  currentConfig: DashboardConfig;
  currentState: TaskState;
  configChecksum: string;
  tasksChecksum: string;
  currentConfigText: string;
  currentTasksText: string;
}

export interface CoordinatedMutationResult {
  config: DashboardConfig;
  state: TaskState;
  revision: number;
  previousRevision: number;
  configChecksum: string;
  previousConfigChecksum: string;
  tasksChecksum: string;
  previousTasksChecksum: string;
  configChanged: boolean;
  tasksChanged: boolean;
  /** "reconciled_committed": something failed on the way, but both files hold the change. */
  commitOutcome: "verified" | "reconciled_committed";
  snapshot: TakenSnapshot;
  transactionId: string;
}

/** Runs inside the write queue, from its first read to its end without a pause. */
export function changeConfigAndTasks(
  parts: StoreParts,
  options: CoordinatedMutationOptions,
): CoordinatedMutationResult {
  const { onPhase = () => {}, assertAllowedInsideQueue: assertAllowed = () => {} } = options;
  parts.status.assertReady();
  const anyRevision = options.allowAnyTaskRevision === true;
  if (!anyRevision) assertExpectedRevision(options.expectedRevision);
  assertChecksumForm(options.expectedConfigChecksum);
  onPhase("queued");
  assertAllowed("queued");

  const previous = parts.files.read();
  if (!anyRevision) assertSameRevision(options.expectedRevision, previous.state.revision);
  assertSameConfig(options.expectedConfigChecksum, previous.configText.checksum);
  const next = createNextPair(previous, options, onPhase);
  const changes = {
    configChanged: next.configText.checksum !== previous.configText.checksum,
    tasksChanged: next.tasksText !== previous.tasksText,
  };
  if (!changes.configChanged && !changes.tasksChanged) {
    const message = "Coordinated mutation не содержит изменений.";
    throw new TaskStoreError("COORDINATED_MUTATION_NO_CHANGES", message, null, 409);
  }
  onPhase("candidate_validated", { ...changes, nextRevision: next.state.revision });

  assertAllowed("before_backup");
  const reason = (options.reason || "project_lifecycle").trim();
  const snapshot = protect(parts, previous, { reason, protected: options.protectedSnapshot });
  onPhase("backup_created", snapshot);
  assertAllowed("before_transaction");

  const metadata = { ...describe(previous, next), ...changes, snapshotId: snapshot.manifest.id, reason };
  const transaction = commit(parts, previous, next, { ...options, metadata: { ...metadata, ...options.metadata } });
  parts.status.markReady(next.state, {
    lastSnapshotPath: snapshot.directoryPath,
    lastMutationReason: reason,
    lastCoordinatedTransactionId: transaction.transactionId,
  });
  return {
    config: cloneJson(next.config),
    state: copyState(next.state),
    revision: next.state.revision,
    previousRevision: previous.state.revision,
    configChecksum: next.configText.checksum,
    previousConfigChecksum: previous.configText.checksum,
    tasksChecksum: next.tasksText.checksum,
    previousTasksChecksum: previous.tasksText.checksum,
    ...changes,
    ...transaction,
    snapshot,
  };
}

function createNextPair(
  previous: StoredPair,
  { preflight, mutate }: CoordinatedMutationOptions,
  onPhase: (phase: string) => void,
): StoredPair {
  const context = createContext(previous);
  const checked = preflight?.(context);
  if (isPending(checked)) {
    const message = "Coordinated preflight должна быть синхронной.";
    throw refusePending(checked, "COORDINATED_PREFLIGHT_ASYNC_UNSUPPORTED", message);
  }
  onPhase("preflight_validated");

  const configDraft = cloneJson(previous.config);
  const stateDraft = copyState(previous.state);
  const returned = mutate?.(configDraft, stateDraft, context);
  if (isPending(returned)) {
    const message = "Coordinated mutation должна быть синхронной.";
    throw refusePending(returned, "COORDINATED_MUTATION_ASYNC_UNSUPPORTED", message);
  }
  if (returned !== undefined && !isPlainObject(returned)) {
    throw invalidResult("Coordinated mutation вернула некорректный результат.");
  }
  const { config: nextConfig = configDraft, state: nextState = stateDraft } = returned ?? {};
  if (!isPlainObject(nextConfig) || !isPlainObject(nextState)) {
    throw invalidResult("Coordinated mutation должна вернуть config/state или изменить drafts.");
  }

  const config = normalizeAndValidateCompleteConfig(nextConfig);
  const configText = serializeDocument(config, "workspaces");
  const { revision } = previous.state;
  const state = normalizeAndValidateTasksState({ ...nextState, revision }, { config, previous: previous.state });
  if (isSameJson(state, previous.state)) return { ...previous, config, configText };
  state.revision = revision + 1;
  return { config, configText, state, tasksText: serializeTasksState(state) };
}

function createContext({ config, configText, state, tasksText }: StoredPair): CoordinatedMutationContext {
  return {
    currentConfig: cloneJson(config),
    currentState: copyState(state),
    configChecksum: configText.checksum,
    tasksChecksum: tasksText.checksum,
    currentConfigText: configText.text,
    currentTasksText: tasksText.text,
  };
}

/** What the journal tells of the change. */
function describe(previous: StoredPair, next: StoredPair) {
  return {
    expectedRevision: previous.state.revision,
    nextRevision: next.state.revision,
    expectedConfigChecksum: previous.configText.checksum,
    expectedTasksChecksum: previous.tasksText.checksum,
    nextConfigChecksum: next.configText.checksum,
    nextTasksChecksum: next.tasksText.checksum,
  };
}

/** Returns once both files hold the new texts. */
function commit(
  parts: StoreParts,
  previous: StoredPair,
  next: StoredPair,
  { transactionType = "project_lifecycle", metadata, onPhase, rollbackOnError }: CoordinatedMutationOptions,
): ReturnType<typeof runConfigTasksTransaction> {
  try {
    const outcome = runConfigTasksTransaction({
      dataFolder: parts.dataFolder,
      type: transactionType,
      previousConfigText: previous.configText.text,
      nextConfigText: next.configText.text,
      previousTasksText: previous.tasksText.text,
      nextTasksText: next.tasksText.text,
      writeTasks: next.tasksText !== previous.tasksText,
      validatePair: validateConfigTasksPairTexts,
      onPhase,
      rollbackOnError,
      metadata,
    });
    parts.files.remember(next);
    return outcome;
  } catch (error) {
    if (error instanceof Error && "rollbackError" in error) stopAllChanges(parts, error);
    else judgeStoredPair(parts);
    throw error;
  }
}

/**
 * Neither pair is whole, and only the journal knows how to mend that. Anything written before the next start, a
 * dashboard save too, would leave that start with files that it can't judge: so the whole program stops changing data.
 */
function stopAllChanges({ status, gate }: StoreParts, error: Error & { rollbackError?: unknown }): void {
  const details = "details" in error && isPlainObject(error.details) ? error.details : {};
  const blocking = new TaskStoreError(
    "COORDINATED_TRANSACTION_ROLLBACK_INCOMPLETE",
    "Coordinated transaction rollback не завершён. Требуется startup recovery.",
    {
      transactionId: details.transactionId,
      operationError: error.message,
      rollbackError: errorMessage(error.rollbackError),
    },
    503,
  );
  status.markBlocked(blocking);
  gate?.enterRecovery({
    primaryState: RECOVERY_GATE_STATES.TRANSACTION_RECOVERY_REQUIRED,
    blockingIssues: [{ code: "TRANSACTION_RECOVERY_REQUIRED", message: blocking.message, sourceCode: blocking.code }],
    authoritativeState: { ...gate.getSnapshot().authoritativeState, transactions: { status: "blocked" } },
  });
}

function protect(parts: StoreParts, pair: StoredPair, options: { reason: string; protected?: boolean }): TakenSnapshot {
  try {
    return takeSnapshot(parts, pair, options);
  } catch (error) {
    const message = "Не удалось создать unified snapshot перед coordinated mutation.";
    throw new TaskStoreError("COORDINATED_SNAPSHOT_FAILED", message, { causeCode: errorCode(error) }, 500, error);
  }
}

function assertChecksumForm(expectedConfigChecksum: unknown): void {
  if (isChecksum(expectedConfigChecksum)) return;
  const message = "Для coordinated mutation нужен expectedConfigChecksum SHA-256.";
  throw new TaskStoreError("CONFIG_EXPECTED_CHECKSUM_INVALID", message, { expectedConfigChecksum }, 400);
}

function assertSameConfig(expectedConfigChecksum: string, actualConfigChecksum: string): void {
  if (expectedConfigChecksum === actualConfigChecksum) return;
  const message = "Dashboard config изменился. Требуется загрузить актуальный config.";
  const details = { expectedConfigChecksum, actualConfigChecksum };
  throw new TaskStoreError("CONFIG_CHECKSUM_CONFLICT", message, details, 409);
}

function isPending(value: unknown): value is PromiseLike<unknown> {
  return typeof (value as { then?: unknown } | null | undefined)?.then === "function";
}

/** Nobody waits for the hook any more. If it fails later, that must not end the process. */
function refusePending(pending: PromiseLike<unknown>, code: string, message: string): TaskStoreError {
  Promise.resolve(pending).catch(() => {});
  return new TaskStoreError(code, message);
}

function invalidResult(message: string): TaskStoreError {
  return new TaskStoreError("COORDINATED_MUTATION_RESULT_INVALID", message);
}
