/** What the recovery center knows and is doing, and what follows from that alone. */

import type { GateCapabilities, RecoveryGateSnapshot } from "../../model/health.ts";
import type {
  RecoveryApplyResult,
  RecoveryCatalog,
  RecoveryCurrentState,
  RecoveryOverview,
  RecoveryPreview,
  RecoverySourceDescriptor,
} from "../../model/recovery.ts";
import { readMoment } from "../ui/date-time.ts";
import type { LegacyDecisions } from "./decisions.ts";
import type { Notice } from "./notices.ts";
import { RECOMMENDED_SOURCES, type SourceFilters } from "./source-list.ts";

/** Entries of the catalogue that are shown at first, and that every "more" adds. */
export const PAGE_SIZE = 24;

export type GateReport = Pick<
  RecoveryGateSnapshot,
  "mode" | "primaryState" | "gateVersion" | "blockingIssues" | "degradedCapabilities" | "capabilities"
>;

/** A copy that failed its checks is explained without asking the server. */
export interface LocalInvalidPreview {
  localInvalid: true;
  source: RecoverySourceDescriptor;
  currentState: RecoveryCurrentState | null;
}

export type ShownPreview = (RecoveryPreview & { localInvalid?: never }) | LocalInvalidPreview;

/** A restore that the server has confirmed. */
export interface AppliedRestore
  extends Pick<
    RecoveryApplyResult,
    "appliedAt" | "source" | "revision" | "nextTaskNumber" | "protection" | "transactionId" | "restoreMode"
  > {
  /** False until the normal screens have read the restored data. */
  authoritativeReloadComplete: boolean;
  frontendReloadError: string | null;
}

export interface RecoveryState {
  /** Nothing else may be shown: the server keeps normal work closed. */
  mandatory: boolean;
  /** What the gate said last. */
  runtime: GateReport | null;
  loading: boolean;
  loadError: Error | null;
  catalogError: Error | null;
  overview: RecoveryOverview | null;
  catalog: RecoveryCatalog | null;
  preview: ShownPreview | null;
  previewLoading: boolean;
  previewError: Error | null;
  /** A restore, or the reload that follows it, is under way. */
  applying: boolean;
  /** A restore has been sent since the center was opened: the data may no longer be those from before. */
  hasApplied: boolean;
  wizardStep: 1 | 2 | 3;
  selectedSourceId: string | null;
  visibleLimit: number;
  success: AppliedRestore | null;
  notice: Notice | null;
  legacyResolutions: LegacyDecisions;
  filters: SourceFilters;
}

export function createInitialState(): RecoveryState {
  return {
    mandatory: false,
    runtime: null,
    loading: false,
    loadError: null,
    catalogError: null,
    overview: null,
    catalog: null,
    preview: null,
    previewLoading: false,
    previewError: null,
    applying: false,
    hasApplied: false,
    wizardStep: 1,
    selectedSourceId: null,
    visibleLimit: PAGE_SIZE,
    success: null,
    notice: null,
    legacyResolutions: {},
    filters: RECOMMENDED_SOURCES,
  };
}

/** Before the gate has said anything the server itself refuses what it does not allow. */
export function hasCapability({ runtime }: RecoveryState, name: keyof GateCapabilities): boolean {
  return runtime === null || runtime.capabilities[name] === true;
}

/** A restore is at work on the server, whoever has started it. */
export function isRestoreRunning({ runtime }: RecoveryState): boolean {
  return runtime?.primaryState === "recovery_operation_running";
}

export function isInRecovery({ mandatory, runtime }: RecoveryState): boolean {
  return mandatory || runtime?.mode === "recovery";
}

export function getRecoveryWizardStep(state: RecoveryState): 1 | 2 | 3 | 4 | 5 {
  if (state.applying) return 4;
  if (state.success || state.notice) return 5;
  if (state.preview || state.previewError || state.previewLoading) return state.wizardStep === 2 ? 2 : 3;
  return state.wizardStep === 1 ? 1 : 2;
}

/** Whether there are copies to choose from, now or once what is under way has ended. */
export function hasRecoverySources(state: RecoveryState): boolean {
  const isAllowed = hasCapability(state, "recoveryCatalog") && hasCapability(state, "recoveryPreview");
  return isAllowed && (state.catalog?.sources.length ?? 0) > 0;
}

export function canChooseRecoverySource(state: RecoveryState): boolean {
  return hasRecoverySources(state) && !state.loading && !state.applying && !isRestoreRunning(state);
}

/** Whether the comparison that is held can be carried out as it stands. */
export function canApply(state: RecoveryState): boolean {
  const { preview, applying } = state;
  if (!preview || preview.localInvalid || !preview.apply.available || !preview.previewToken) return false;
  const isExpired = (readMoment(preview.previewExpiresAt) ?? 0) <= Date.now();
  return !isExpired && hasCapability(state, "recoveryApply") && !isRestoreRunning(state) && !applying;
}

/** A restore may have replaced the data, and the normal screens have not read them since. */
export function isOutcomeUnknown({ success, notice }: RecoveryState): boolean {
  if (success && !success.authoritativeReloadComplete) return true;
  return notice?.action === "reload-authoritative" || notice?.outcome === "checking";
}

/** Nobody may go on working on documents that a restore may have replaced. */
export function canLeave(state: RecoveryState): boolean {
  return !state.applying && !state.mandatory && !isOutcomeUnknown(state);
}

export function dropPreview(state: RecoveryState): void {
  state.preview = null;
  state.previewError = null;
  state.selectedSourceId = null;
}
