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

/** A restore that the server has confirmed. */
export interface AppliedRestore extends Omit<RecoveryApplyResult, "config" | "tasks"> {
  /** False until the normal screens have read the restored data. */
  authoritativeReloadComplete: boolean;
  frontendReloadError: string | null;
}

/** The state of the data, the copies, a comparison, a running restore, its result. */
export type WizardStep = 1 | 2 | 3 | 4 | 5;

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
  preview: RecoveryPreview | null;
  previewLoading: boolean;
  previewError: Error | null;
  wizardStep: WizardStep;
  selectedSourceId: string | null;
  visibleLimit: number;
  /** The last confirmed restore, until the user has dismissed it. */
  success: AppliedRestore | null;
  /** The last restore that failed, or whose outcome nobody knows. */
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
    wizardStep: 1,
    selectedSourceId: null,
    visibleLimit: PAGE_SIZE,
    success: null,
    notice: null,
    legacyResolutions: {},
    filters: RECOMMENDED_SOURCES,
  };
}

/** New damage comes before the result of an earlier restore, which then stands below it. */
export function getRecoveryWizardStep(state: RecoveryState): WizardStep {
  const { wizardStep, notice, success } = state;
  return wizardStep === 5 && !notice && success?.authoritativeReloadComplete && hasProblem(state) ? 1 : wizardStep;
}

/** Before the gate has said anything the server itself refuses what it does not allow. */
export function hasCapability({ runtime }: RecoveryState, name: keyof GateCapabilities): boolean {
  return runtime === null || runtime.capabilities[name] === true;
}

export const isApplying = ({ wizardStep }: RecoveryState) => wizardStep === 4;

/** A restore is at work on the server, whoever has started it. */
export const isRestoreRunning = ({ runtime }: RecoveryState) => runtime?.primaryState === "recovery_operation_running";

export const isInRecovery = ({ mandatory, runtime }: RecoveryState) => mandatory || runtime?.mode === "recovery";

export const hasProblem = (state: RecoveryState) => isInRecovery(state) || hasDamage(state) || needsStart(state);

/** A file can't be used as it is. */
export function hasDamage({ overview }: RecoveryState): boolean {
  const { config, tasks } = overview?.currentState ?? {};
  return config?.status === "invalid" || tasks?.status === "invalid";
}

/** Tasks that only don't fit the present settings are told as invalid, too: other settings may take them. */
export const hasSoundTasks = ({ tasks }: RecoveryCurrentState) =>
  tasks.status === "ready" || tasks.code === "TASK_PROJECT_DETACHED_FLAG_INVALID";

/** Only a start finishes what was interrupted, and opens the tasks again. */
function needsStart({ overview }: RecoveryState): boolean {
  if (!overview) return false;
  const { transactions, currentState } = overview;
  return transactions.invalid + transactions.pending > 0 || currentState.runtimeTaskStorage.status === "blocked";
}

/** The newest copy that can be restored, now or once what is under way has ended. */
export function findNewestSource(state: RecoveryState): RecoverySourceDescriptor | undefined {
  // A copy of the settings alone needs them.
  const hasTasks = state.overview && hasSoundTasks(state.overview.currentState);
  const isUsable = ({ status, composition }: RecoverySourceDescriptor) =>
    status.validity === "valid" && (composition.tasks || hasTasks);
  return hasCapability(state, "recoveryApply") ? state.catalog?.sources.find(isUsable) : undefined;
}

export const hasRecoverySources = (state: RecoveryState) => findNewestSource(state) !== undefined;

export function canChooseRecoverySource(state: RecoveryState): boolean {
  return hasRecoverySources(state) && !state.loading && !isApplying(state) && !isRestoreRunning(state);
}

/** Whether the comparison that is held can be carried out as it stands. */
export function canApply(state: RecoveryState): boolean {
  const { preview } = state;
  if (!preview?.apply.available || !preview.previewToken) return false;
  const isExpired = (readMoment(preview.previewExpiresAt) ?? 0) <= Date.now();
  return !isExpired && hasCapability(state, "recoveryApply") && !isRestoreRunning(state) && !isApplying(state);
}

/** The copy that is being looked at. */
export const findSelectedSource = ({ catalog, selectedSourceId }: RecoveryState) =>
  catalog?.sources.find(({ id }) => id === selectedSourceId);

export function dropPreview(state: RecoveryState): void {
  state.preview = null;
  state.previewError = null;
  state.selectedSourceId = null;
}
