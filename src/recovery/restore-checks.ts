/** What must hold before a restore may write. */

import type { RecoveryGateSnapshot } from "../../model/health.ts";
import { isPlainObject } from "../../model/json.ts";
import type { RecoveryApplyRequest, RecoverySourceDescriptor } from "../../model/recovery.ts";
import type { StoredPair } from "../tasks/stored-pair.ts";
import type { CurrentState } from "./current-state.ts";
import { findUnresolvedTransactions, nameTransaction } from "./leftover-journals.ts";
import type { RecoveryPreviewTokenPayload } from "./preview-tokens.ts";
import { createStalePreviewError, RecoveryError } from "./recovery-error.ts";

const TOKEN_PATTERN = /^[0-9a-f]{64}$/i;

export function readApplyRequest(request: unknown): RecoveryApplyRequest {
  if (!isPlainObject(request)) {
    const message = "Recovery apply payload должен быть JSON-объектом.";
    throw new RecoveryError("RECOVERY_APPLY_PAYLOAD_INVALID", message, null, 400);
  }
  const { sourceId, previewToken } = request;
  if (typeof sourceId !== "string" || sourceId.trim() === "") {
    const message = "Для unified restore требуется sourceId.";
    throw new RecoveryError("RECOVERY_SOURCE_ID_REQUIRED", message, null, 400);
  }
  if (typeof previewToken !== "string" || !TOKEN_PATTERN.test(previewToken)) {
    const message = "Для unified restore требуется корректный previewToken.";
    throw new RecoveryError("RECOVERY_PREVIEW_TOKEN_INVALID", message, null, 400);
  }
  return { sourceId: sourceId.trim(), previewToken };
}

/** Any transition of the gate since the preview means that the situation is another one, a failed restore's too. */
export function assertSameGate(
  { gateVersion, mode, primaryState }: RecoveryGateSnapshot,
  { sourceId, previewGateVersion, previewGateMode, previewGatePrimaryState }: RecoveryPreviewTokenPayload,
): void {
  const isSame =
    gateVersion === previewGateVersion && mode === previewGateMode && primaryState === previewGatePrimaryState;
  if (isSame) return;
  throw createStalePreviewError(["gate_state_changed"], {
    sourceId,
    previewGateVersion,
    currentGateVersion: gateVersion,
    previewPrimaryState: previewGatePrimaryState,
    currentPrimaryState: primaryState,
  });
}

/** A change that was interrupted may still be completed or undone by the next start, over the restored data. */
export function assertNothingUnresolved(dataFolder: string): void {
  const unresolved = findUnresolvedTransactions(dataFolder);
  if (unresolved.length === 0) return;
  const countOf = (wanted: string) => unresolved.filter(({ status }) => status === wanted).length;
  const message = "Recovery apply заблокирован unresolved transaction journal.";
  const transactions = unresolved.map(nameTransaction);
  const details = { pending: countOf("pending"), invalid: countOf("invalid"), transactions };
  throw new RecoveryError("RECOVERY_TRANSACTION_CONFLICT", message, details, 409);
}

/** The copy, the current files and the outcome must be the very ones that the user saw. */
export function assertAsPreviewed(
  preview: RecoveryPreviewTokenPayload,
  source: RecoverySourceDescriptor,
  { report, counters }: CurrentState,
  target: StoredPair,
): void {
  const facts: [reason: string, previewed: unknown, present: unknown][] = [
    ["source_type_changed", preview.sourceType, source.sourceType],
    ["source_config_changed", preview.sourceChecksums.config, source.checksums?.config],
    ["source_tasks_changed", preview.sourceChecksums.tasks, source.checksums?.tasks],
    ["config_changed", preview.currentConfigChecksum, report.config.checksum],
    ["tasks_changed", preview.currentTasksChecksum, report.tasks.checksum],
    ["revision_changed", preview.currentTaskRevision, counters.revision],
    ["target_config_changed", preview.targetConfigChecksum, target.configText.checksum],
    ["target_tasks_changed", preview.targetTasksChecksum, target.tasksText.checksum],
  ];
  const reasons = facts.filter(([, previewed, present]) => previewed !== present).map(([reason]) => reason);
  if (reasons.length > 0) throw createStalePreviewError(reasons, { sourceId: source.id });
}
