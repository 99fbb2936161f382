/** Puts an earlier copy of the data in the place of the present ones. */

import { errorCode } from "../../model/coded-error.ts";
import type { RecoveryGateSnapshot } from "../../model/health.ts";
import type { PublicAuthoritativeResult, RecoveryApplyRequest, RecoveryApplyResult } from "../../model/recovery.ts";
import type { RecoveryGate } from "../gate/gate.ts";
import { createSafeErrorLog } from "../storage/public-error.ts";
import { DataWriteQueueError, getDataWriteQueue } from "../storage/write-queue.ts";
import type { StoredPair } from "../tasks/stored-pair.ts";
import {
  type AuthoritativeStateService,
  type AuthoritativeValidationResult,
  createAuthoritativeStateService,
  type ValidationFailure,
  type ValidationSuccess,
} from "./authoritative-state.ts";
import { openRecoverySource } from "./catalog.ts";
import { type CurrentState, inspectCurrentState } from "./current-state.ts";
import type { CopiedDocuments } from "./earlier-copy.ts";
import { classifyFailure } from "./failed-check.ts";
import type { RecoveryPreviewTokenPayload } from "./preview-tokens.ts";
import { createStalePreviewError, RecoveryError, UnsettledRestoreError } from "./recovery-error.ts";
import { replaceCurrentPair } from "./replace-pair.ts";
import { assertAsPreviewed, assertNothingUnresolved, assertSameGate, readApplyRequest } from "./restore-checks.ts";
import { createLegacyMigrationPreview, createRebasedTargetPair } from "./restore-target.ts";
import type { RecoveryParts } from "./service.ts";

const OPERATION_TYPE = "unified_restore";

interface AdmittedRestore extends RecoveryApplyRequest {
  operationId: string;
  preview: RecoveryPreviewTokenPayload;
}

/** The new documents are on the disk and have passed the checks. */
interface WrittenRestore extends Pick<RecoveryApplyResult, "source" | "protection" | "transactionId" | "appliedAt"> {
  verdict: ValidationSuccess;
}

/**
 * Writes what a preview has shown, provided that nothing has changed since. The gate is closed meanwhile, and opens for
 * normal work only once the new data have passed every check.
 */
export async function applyRestore(parts: RecoveryParts, request: unknown): Promise<RecoveryApplyResult> {
  const { dataFolder, gate, tokens, now } = parts;
  const { sourceId, previewToken } = readApplyRequest(request);
  const preview = tokens.read(previewToken);
  if (!preview) throw createStalePreviewError(["token_expired_or_unknown"], { sourceId });
  // Of two restores at once, the second shall hear of the first and not of a changed state.
  if (gate.getActiveRecoveryOperation()) gate.assertRecoveryApplyAllowed();
  assertSameGate(gate.getSnapshot(), preview);
  assertNothingUnresolved(dataFolder);

  const { id: operationId } = gate.beginRecoveryOperation({ type: OPERATION_TYPE });
  try {
    const dataWriteQueue = getDataWriteQueue(dataFolder);
    const { reloadTasksStorage: reloadTaskStorage } = parts.tasksStore;
    const storedData = createAuthoritativeStateService({ dataFolder, dataWriteQueue, reloadTaskStorage });
    const { source, protection, transactionId, appliedAt, ...written } = await dataWriteQueue.enqueueExclusive(
      () => writeRestore(parts, storedData, { sourceId, previewToken, operationId, preview }),
      { id: operationId, type: OPERATION_TYPE },
    );
    const verdict = confirmIdleQueue(storedData, written.verdict, transactionId, now);
    const gateState = gate.completeRecoveryOperation(operationId, { authoritativeResult: verdict });
    const { config, configText, state, tasksText } = verdict.pair;
    return {
      operationId,
      appliedAt,
      source,
      config,
      configChecksum: configText.checksum,
      tasks: state,
      tasksChecksum: tasksText.checksum,
      revision: state.revision,
      nextTaskNumber: state.nextTaskNumber,
      taskStorage: verdict.taskStorage,
      protection,
      transactionId,
      restoreMode: source.composition.tasks ? "unified_snapshot" : "legacy_config_reconciled",
      authoritativeResult: createPublicAuthoritativeResult(verdict, now(), gateState),
    };
  } catch (error) {
    endOperation(gate, operationId, error);
    throw isConflict(error) ? createConflictError(error) : error;
  }
}

/** Runs when everything queued before it is done, and nothing else is let in. */
async function writeRestore(
  { dataFolder, tasksStore, tokens, now }: RecoveryParts,
  storedData: AuthoritativeStateService,
  { sourceId, previewToken, operationId, preview }: AdmittedRestore,
): Promise<WrittenRestore> {
  assertNothingUnresolved(dataFolder);
  if (preview.sourceId !== sourceId) {
    const details = { expectedSourceId: preview.sourceId, actualSourceId: sourceId };
    throw createStalePreviewError(["source_id_changed"], details);
  }
  const copy = await openRecoverySource(dataFolder, sourceId);
  if (!copy) throw createStalePreviewError(["source_missing"], { sourceId });
  const { descriptor: source, documents } = copy;
  if (!documents) {
    throw createStalePreviewError(["source_changed"], { sourceId, sourceError: source.validationError });
  }
  const current = inspectCurrentState(dataFolder, tasksStore.getTasksStorageStatus());
  const target = rebuildTarget(documents, current, preview);
  assertAsPreviewed(preview, source, current, target);

  const { protection, transactionId } = replaceCurrentPair({ dataFolder, source, current, target, preview });
  tokens.consume(previewToken);
  const verdict = storedData.validate({
    operationId,
    expectedConfigChecksum: target.configText.checksum,
    expectedTasksChecksum: target.tasksText.checksum,
    expectedRevision: target.state.revision,
  });
  if (!verdict.ok) {
    throw createUnconfirmedError("Authoritative state после Recovery не подтверждён.", verdict, transactionId, now);
  }
  return { source, protection, transactionId, appliedAt: now().toISOString(), verdict };
}

/** The same copy, data and decisions give the very texts that the preview was made from. */
function rebuildTarget(
  documents: CopiedDocuments,
  current: CurrentState,
  { sourceId, legacyProjectResolutions, legacyMigrationTimestamp }: RecoveryPreviewTokenPayload,
): StoredPair {
  const { state } = documents;
  if (state) return createRebasedTargetPair({ ...documents, state }, current);
  const { targetPair } = createLegacyMigrationPreview(documents, current, {
    projectResolutions: legacyProjectResolutions,
    timestamp: legacyMigrationTimestamp,
  });
  if (targetPair) return targetPair;
  throw createStalePreviewError(["tasks_unavailable"], { sourceId });
}

function confirmIdleQueue(
  storedData: AuthoritativeStateService,
  verdict: ValidationSuccess,
  transactionId: string,
  now: () => Date,
): ValidationSuccess {
  const { authoritativeState } = verdict;
  try {
    const dataWriteQueue = storedData.verifyQueue();
    return { ...verdict, authoritativeState: { ...authoritativeState, dataWriteQueue } };
  } catch (error) {
    const code = errorCode(error) ?? "WRITE_QUEUE_UNAVAILABLE";
    const failure: ValidationFailure = {
      ok: false,
      ...classifyFailure(error, "queue"),
      authoritativeState: { ...authoritativeState, dataWriteQueue: { status: "unavailable", code } },
      pair: verdict.pair,
    };
    const message = "Authoritative queue state после Recovery не подтверждён.";
    throw createUnconfirmedError(message, failure, transactionId, now);
  }
}

function createUnconfirmedError(
  message: string,
  verdict: ValidationFailure,
  transactionId: string,
  now: () => Date,
): UnsettledRestoreError {
  const { primaryState, blockingIssues, authoritativeState } = verdict;
  const details = { transactionId, authoritativeResult: createPublicAuthoritativeResult(verdict, now()) };
  const gateFailure = { primaryState, blockingIssues, authoritativeState };
  return new UnsettledRestoreError("RECOVERY_AUTHORITATIVE_RETRY_FAILED", message, details, gateFailure);
}

/** The verdict on the restored data as the page learns it. Without the gate's answer it is the verdict alone. */
function createPublicAuthoritativeResult(
  { ok, primaryState, blockingIssues, authoritativeState, pair }: AuthoritativeValidationResult,
  checkedAt: Date,
  gate?: RecoveryGateSnapshot,
): PublicAuthoritativeResult {
  const { config, tasks } = authoritativeState;
  return {
    ok,
    mode: gate?.mode ?? (ok ? "normal" : "recovery"),
    primaryState: gate?.primaryState ?? primaryState,
    gateVersion: gate?.gateVersion ?? null,
    checkedAt: checkedAt.toISOString(),
    configChecksum: pair?.configText.checksum ?? config?.checksum ?? null,
    tasksChecksum: pair?.tasksText.checksum ?? tasks?.checksum ?? null,
    tasksRevision: pair?.state.revision ?? tasks?.revision ?? null,
    nextTaskNumber: pair?.state.nextTaskNumber ?? tasks?.nextTaskNumber ?? null,
    blockingIssues: gate?.blockingIssues ?? blockingIssues,
    degradedCapabilities: gate?.degradedCapabilities ?? [],
    capabilities: gate?.capabilities ?? null,
    authoritativeState,
  };
}

/** The gate goes back to where it was, unless the failure has left something that it must tell. */
function endOperation(gate: RecoveryGate, operationId: string, error: unknown): void {
  try {
    gate.failRecoveryOperation(operationId, error instanceof UnsettledRestoreError ? error.gateFailure : {});
  } catch (gateError) {
    // The restore's own failure is the one to raise.
    console.error(createSafeErrorLog("recovery_gate", gateError));
  }
}

function isConflict(error: unknown): error is DataWriteQueueError {
  return error instanceof DataWriteQueueError && error.code === "DATA_WRITE_EXCLUSIVE_CONFLICT";
}

function createConflictError({ details }: DataWriteQueueError): RecoveryError {
  const message = "Другая Recovery operation уже выполняется.";
  return new RecoveryError("RECOVERY_OPERATION_CONFLICT", message, details, 409);
}
