/** The part of a restore that writes: first what protects the present state, then the new documents. */

import { CodedError, errorCode, errorMessage } from "../../model/coded-error.ts";
import type {
  RecoveryApplyResult,
  RecoverySourceDescriptor,
  RestoreFailureDetails,
  RestoreProtection,
} from "../../model/recovery.ts";
import { addHistoryCopy } from "../dashboard/history.ts";
import { validateConfigTasksPairTexts } from "../dashboard/pair-check.ts";
import { createSafeErrorLog } from "../storage/public-error.ts";
import { createUnifiedSnapshot } from "../storage/snapshots.ts";
import { runConfigTasksTransaction } from "../storage/transaction.ts";
import { syncProjectAppearance } from "../tasks/project-links.ts";
import { copyState, type StoredPair } from "../tasks/stored-pair.ts";
import { serializeTasksState } from "../tasks/tasks-text.ts";
import type { CurrentState } from "./current-state.ts";
import { createRecoveryDiagnosticBundle } from "./diagnostics.ts";
import type { RecoveryPreviewTokenPayload } from "./preview-tokens.ts";
import { RecoveryError, UnsettledRestoreError } from "./recovery-error.ts";

export interface Replacement {
  dataFolder: string;
  source: RecoverySourceDescriptor;
  current: CurrentState;
  target: StoredPair;
  preview: RecoveryPreviewTokenPayload;
}

/** Once it returns, both files hold the target texts. */
export function replaceCurrentPair(
  replacement: Replacement,
): Pick<RecoveryApplyResult, "protection" | "transactionId"> {
  const { dataFolder, current, target } = replacement;
  const previous = findSoundPair(current);
  const protection = protect(replacement, previous);
  try {
    const { transactionId } = runConfigTasksTransaction({
      dataFolder,
      type: "unified_restore",
      // A damaged pair never enters a journal: to undo the change then means to complete it.
      previousConfigText: previous?.configText.text ?? target.configText.text,
      previousTasksText: previous?.tasksText.text ?? target.tasksText.text,
      nextConfigText: target.configText.text,
      nextTasksText: target.tasksText.text,
      metadata: describeRestore(replacement, protection),
      validatePair: validateConfigTasksPairTexts,
    });
    return { protection, transactionId };
  } catch (error) {
    throw describeFailedRestore(error);
  }
}

/** Null unless both documents are valid, and belong together. */
function findSoundPair({ report, configText, tasksText }: CurrentState) {
  const isSound = report.config.status === "ready" && report.tasks.status === "ready";
  return isSound && configText && tasksText ? { configText, tasksText } : null;
}

function protect(replacement: Replacement, previous: ReturnType<typeof findSoundPair>): RestoreProtection {
  const { dataFolder, source, current } = replacement;
  try {
    if (!previous) {
      const { runtimeTaskStorage } = current.report;
      const bundle = { dataFolder, sourceId: source.id, currentState: current.report, runtimeTaskStorage };
      const { id } = createRecoveryDiagnosticBundle(bundle);
      keepSoundDocuments(replacement);
      return { type: "diagnostic_bundle", diagnosticId: id };
    }
    return { type: "protected_unified_snapshot", snapshotId: takeSnapshot(replacement, previous) };
  } catch (error) {
    const code = previous ? "RECOVERY_PROTECTED_SNAPSHOT_FAILED" : "RECOVERY_DIAGNOSTIC_BUNDLE_FAILED";
    const message = previous
      ? "Не удалось создать protected pre-restore snapshot."
      : "Не удалось создать diagnostic bundle повреждённого состояния.";
    const details = { protectionError: errorMessage(error), protectionCode: errorCode(error) };
    throw new UnsettledRestoreError(code, message, details, {
      primaryState: "protection_unavailable",
      blockingIssues: [
        {
          code: "PROTECTION_UNAVAILABLE",
          message: "Защитный snapshot или diagnostic bundle недоступен.",
          sourceCode: code,
        },
      ],
    });
  }
}

function takeSnapshot(
  { dataFolder, source }: Replacement,
  texts: Pick<StoredPair, "configText" | "tasksText">,
): string {
  const { manifest } = createUnifiedSnapshot({
    dataFolder,
    ...texts,
    protected: true,
    reason: source.composition.tasks ? "pre_unified_restore" : "pre_legacy_config_restore",
    preserveSnapshotIds: source.manifest ? [source.manifest.id] : [],
  });
  return manifest.id;
}

/**
 * No screen offers a diagnostic bundle, so what is sound is also kept where the recovery center lists it: a dashboard by
 * itself, tasks beside the one that is being restored, and fitted to it.
 */
function keepSoundDocuments(replacement: Replacement): void {
  const { dataFolder, current, target } = replacement;
  try {
    if (current.config && current.configText) addHistoryCopy(current.configText, { dataFolder });
    if (!current.state) return;
    const state = copyState(current.state);
    syncProjectAppearance(state, target.config, Object.keys(state.projectAppearance));
    takeSnapshot(replacement, { configText: target.configText, tasksText: serializeTasksState(state) });
  } catch (error) {
    // The bundle holds them too.
    console.error(createSafeErrorLog("documents_before_restore", error));
  }
}

/** What the journal tells of the restore. By the two checksums a start knows damaged files that it has yet to replace. */
function describeRestore({ source, current, target, preview }: Replacement, protection: RestoreProtection) {
  const { report, counters, state } = current;
  return {
    sourceId: source.id,
    sourceType: source.sourceType,
    restoreMode: source.composition.tasks ? "unified_snapshot" : "legacy_config_reconciled",
    sourceChecksums: preview.sourceChecksums,
    currentConfigChecksum: report.config.checksum,
    currentTasksChecksum: report.tasks.checksum,
    previewCreatedAt: preview.createdAt,
    previousRevision: counters.revision,
    targetRevision: target.state.revision,
    previousNextTaskNumber: state?.nextTaskNumber ?? report.runtimeTaskStorage.lastKnownNextTaskNumber ?? null,
    targetNextTaskNumber: target.state.nextTaskNumber,
    protectedSnapshotId: "snapshotId" in protection ? protection.snapshotId : null,
    diagnosticBundleId: "diagnosticId" in protection ? protection.diagnosticId : null,
    damagedCurrentPair: "diagnosticId" in protection,
  };
}

/** Both files are as they were, unless only the next start can settle them. */
function describeFailedRestore(error: unknown): RecoveryError {
  const operation = { operationError: errorMessage(error), operationCode: errorCode(error) };
  if (error instanceof Error && "rollbackError" in error) {
    const code = "RECOVERY_ROLLBACK_INCOMPLETE";
    const message = "Unified restore rollback не завершён. Требуется startup recovery.";
    const details = { ...operation, rollbackError: errorMessage(error.rollbackError) };
    return new UnsettledRestoreError(code, message, details, {
      primaryState: "transaction_recovery_required",
      blockingIssues: [
        {
          code: "TRANSACTION_RECOVERY_REQUIRED",
          message: "Recovery rollback не завершён. Требуется startup transaction recovery.",
          sourceCode: code,
        },
      ],
    });
  }
  const details: RestoreFailureDetails = { ...operation, commitState: "rolled_back" };
  const message = "Unified restore transaction не завершён.";
  const statusCode = error instanceof CodedError ? error.statusCode : 503;
  return new RecoveryError("RECOVERY_APPLY_FAILED", message, details, statusCode);
}
