import {
  type AuthoritativeState,
  type BlockingIssue,
  type GateCapabilities,
  type GateMode,
  type GateState,
  RECOVERY_GATE_MODES,
  RECOVERY_GATE_STATES,
  type RecoveryGateSnapshot,
} from "../../model/health.ts";

export interface GateTransition {
  degradedCapabilities?: string[];
  authoritativeState?: AuthoritativeState;
  /** Flags that replace the ones that follow from the mode and the state. */
  capabilities?: Partial<GateCapabilities>;
}

export interface RecoveryTransition extends GateTransition {
  primaryState?: string;
  blockingIssues?: Partial<BlockingIssue>[];
}

/** All that a gate publishes but its version and times. */
export type GateStateContent = Omit<RecoveryGateSnapshot, "gateVersion" | "startedAt" | "updatedAt">;

export function startingState(authoritativeState?: AuthoritativeState): GateStateContent {
  const mode = RECOVERY_GATE_MODES.STARTING;
  const primaryState = RECOVERY_GATE_STATES.STARTUP_CHECKS_RUNNING;
  const nothingToRecoverYet = { recoveryPreview: false, recoveryApply: false, startupRetry: false };
  return {
    status: "starting",
    mode,
    ready: false,
    primaryState,
    blockingIssues: [],
    degradedCapabilities: [],
    authoritativeState: createBaseAuthoritativeState(authoritativeState),
    capabilities: capabilitiesOf(mode, primaryState, nothingToRecoverYet),
  };
}

export function normalState({
  degradedCapabilities = [],
  authoritativeState = {},
  capabilities,
}: GateTransition): GateStateContent {
  const mode = RECOVERY_GATE_MODES.NORMAL;
  const primaryState = RECOVERY_GATE_STATES.HEALTHY;
  return {
    status: "healthy",
    mode,
    ready: true,
    primaryState,
    blockingIssues: [],
    degradedCapabilities,
    authoritativeState,
    capabilities: capabilitiesOf(mode, primaryState, capabilities),
  };
}

export function recoveryState({
  primaryState = RECOVERY_GATE_STATES.RECOVERY_ONLY,
  blockingIssues = [],
  degradedCapabilities = [],
  authoritativeState = {},
  capabilities,
}: RecoveryTransition): GateStateContent {
  const mode = RECOVERY_GATE_MODES.RECOVERY;
  return {
    status: "recovery_required",
    mode,
    ready: false,
    primaryState,
    blockingIssues: (blockingIssues.length > 0 ? blockingIssues : [{}]).map(normalizeIssue),
    degradedCapabilities,
    authoritativeState,
    capabilities: capabilitiesOf(mode, primaryState, capabilities),
  };
}

/** Which parts of the program may work in a state: the page opens its screens by these flags. */
function capabilitiesOf(
  mode: GateMode,
  primaryState: string,
  overrides: Partial<GateCapabilities> = {},
): GateCapabilities {
  const isNormal = mode === RECOVERY_GATE_MODES.NORMAL;
  const isOneOf = (...states: GateState[]) => states.some((state) => state === primaryState);
  const diskWorks = !isOneOf("filesystem_unavailable");
  const canProtect = diskWorks && !isOneOf("protection_unavailable");
  const canPreview =
    diskWorks &&
    !isOneOf(
      "recovery_operation_running",
      "recovery_only",
      "transaction_recovery_required",
      "authoritative_reload_failed",
    );
  return {
    dashboard: isNormal,
    taskBoard: isNormal,
    taskTracker: isNormal,
    taskWidget: isNormal,
    aiBridge: isNormal,
    aiBridgePrompt: isNormal,
    aiBridgeImport: isNormal,
    normalMutations: isNormal,
    recoveryCenter: true,
    recoveryCatalog: diskWorks,
    recoveryPreview: canPreview,
    recoveryApply: canPreview && canProtect && !isOneOf("write_queue_unavailable"),
    diagnostics: canProtect,
    diagnosticBundle: canProtect,
    startupRetry: mode === RECOVERY_GATE_MODES.RECOVERY && !isOneOf("recovery_operation_running"),
    authoritativeReloadRetry: isOneOf("authoritative_reload_failed"),
    protectedSnapshot: canProtect,
    ...overrides,
  };
}

function normalizeIssue({ code, message, sourceCode, retryable }: Partial<BlockingIssue>): BlockingIssue {
  return {
    code: code || "RECOVERY_GATE_BLOCKED",
    message: message || "Обычный режим запуска заблокирован.",
    sourceCode: sourceCode || null,
    retryable: retryable !== false,
  };
}

/** A verdict on every area: "unchecked" where none is given. */
export function createBaseAuthoritativeState(verdicts: AuthoritativeState = {}): Required<AuthoritativeState> {
  const unchecked = { status: "unchecked" } as const;
  return {
    config: unchecked,
    tasks: unchecked,
    semanticPair: unchecked,
    taskStore: unchecked,
    transactions: unchecked,
    dataWriteQueue: unchecked,
    filesystem: unchecked,
    ...verdicts,
  };
}
