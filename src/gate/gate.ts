import { CodedError } from "../../model/coded-error.ts";
import {
  type AuthoritativeState,
  type BlockingIssue,
  type GateCapabilities,
  RECOVERY_GATE_MODES,
  RECOVERY_GATE_STATES,
  type RecoveryGateSnapshot,
} from "../../model/health.ts";
import { cloneJson } from "../../model/json.ts";
import { createIdentifier } from "../storage/identifiers.ts";
import {
  type GateStateContent,
  type GateTransition,
  normalState,
  type RecoveryTransition,
  recoveryState,
  startingState,
} from "./gate-states.ts";

export interface RecoveryOperation {
  id: string;
  type: string;
  startedAt: string;
}

export interface RecoveryOperationOutcome {
  /** The verdict on the data after the restore. */
  authoritativeResult?: {
    ok: boolean;
    primaryState?: string;
    blockingIssues?: BlockingIssue[];
    authoritativeState?: AuthoritativeState;
  };
  returnToNormal?: boolean;
  authoritativeState?: AuthoritativeState;
  degradedCapabilities?: string[];
}

export type RecoveryGate = ReturnType<typeof createRecoveryGate>;

/** Any refusal of the gate. */
export class RecoveryGateError extends CodedError {
  static override readonly statusCode = 503;
  declare readonly details: Record<string, unknown> | null;
}

/**
 * The one authority on whether the program may work normally, and the slot that lets one restore run at a time.
 * It lives in memory: every start begins with the checks.
 */
export function createRecoveryGate({ now = () => new Date() }: { now?: () => Date } = {}) {
  const startedAt = now().toISOString();
  const { status, mode, ready, primaryState, ...rest } = startingState();
  const version = { gateVersion: 1, startedAt, updatedAt: startedAt };
  let state: RecoveryGateSnapshot = { status, mode, ready, primaryState, ...version, ...rest };
  let running: { operation: RecoveryOperation; previousState: RecoveryGateSnapshot } | null = null;

  const getSnapshot = () => cloneJson(state);

  /** The version rises also when an earlier state returns, so that nobody mistakes a new situation for an old one. */
  function install(next: GateStateContent): RecoveryGateSnapshot {
    state = cloneJson({ ...state, ...next, gateVersion: state.gateVersion + 1, updatedAt: now().toISOString() });
    return getSnapshot();
  }

  function requireRunning(operationId: string) {
    if (running?.operation.id !== operationId) {
      throw new RecoveryGateError(
        "RECOVERY_OPERATION_CONTEXT_STALE",
        "Recovery operation context устарел.",
        { operationId },
        409,
      );
    }
    return running;
  }

  function assertAiBridgeAllowed(
    operation: string | null = null,
    capability: keyof GateCapabilities = "aiBridge",
  ): RecoveryGateSnapshot {
    if (isOpenFor(state, capability)) return getSnapshot();
    const refusal = createGateErrorFromSnapshot(state, operation);
    throw new RecoveryGateError(refusal.code, refusal.message, { ...refusal.details, capability });
  }

  function assertNormalMutationAllowed(operation: string | null = null): RecoveryGateSnapshot {
    if (isOpenFor(state, "normalMutations")) return getSnapshot();
    throw createGateErrorFromSnapshot(state, operation);
  }

  function assertRecoveryApplyAllowed(): RecoveryGateSnapshot {
    const { mode, primaryState, gateVersion, capabilities } = state;
    if (running) {
      const { type: operationType, id: operationId } = running.operation;
      throw new RecoveryGateError(
        "RECOVERY_OPERATION_CONFLICT",
        "Другая Recovery operation уже выполняется.",
        { operationType, operationId, gateVersion },
        409,
      );
    }
    if (capabilities.recoveryApply !== true) {
      throw new RecoveryGateError(
        "RECOVERY_STATE_CHANGED",
        "Recovery apply недоступен: состояние приложения изменилось.",
        { mode, primaryState, gateVersion },
        409,
      );
    }
    return getSnapshot();
  }

  function assertRecoveryPreviewAllowed(): RecoveryGateSnapshot {
    const { mode, primaryState, gateVersion, capabilities } = state;
    if (capabilities.recoveryPreview === true) return getSnapshot();
    throw new RecoveryGateError(
      "RECOVERY_STATE_CHANGED",
      "Recovery preview недоступен: состояние приложения изменилось.",
      { mode, primaryState, gateVersion, capability: "recoveryPreview" },
      409,
    );
  }

  function beginRecoveryOperation({ id, type }: { id?: string; type?: string } = {}) {
    const previousState = assertRecoveryApplyAllowed();
    const operation: RecoveryOperation = {
      id: id ?? createIdentifier("recovery"),
      type: type ?? "recovery_operation",
      startedAt: now().toISOString(),
    };
    running = { operation, previousState };
    install(
      recoveryState({
        primaryState: RECOVERY_GATE_STATES.RECOVERY_OPERATION_RUNNING,
        blockingIssues: [
          { code: "RECOVERY_OPERATION_RUNNING", message: "Выполняется Recovery operation.", retryable: false },
        ],
        degradedCapabilities: previousState.degradedCapabilities,
        authoritativeState: previousState.authoritativeState,
      }),
    );
    return { ...operation, previousMode: previousState.mode, previousPrimaryState: previousState.primaryState };
  }

  function beginStartup({ authoritativeState }: { authoritativeState?: AuthoritativeState } = {}) {
    running = null;
    return install(startingState(authoritativeState));
  }

  function completeRecoveryOperation(operationId: string, outcome: RecoveryOperationOutcome = {}) {
    const { previousState } = requireRunning(operationId);
    const { authoritativeResult: result, returnToNormal, degradedCapabilities } = outcome;
    const authoritativeState =
      result?.authoritativeState ?? outcome.authoritativeState ?? previousState.authoritativeState;
    if (result?.ok === true || returnToNormal === true)
      return enterNormal({ authoritativeState, degradedCapabilities });
    if (!result) return restorePreviousOperationState(operationId);
    const { primaryState, blockingIssues } = result;
    return enterRecovery({ primaryState, blockingIssues, authoritativeState, degradedCapabilities });
  }

  function enterNormal(transition: GateTransition = {}): RecoveryGateSnapshot {
    running = null;
    return install(normalState(transition));
  }

  function enterRecovery(transition: RecoveryTransition = {}): RecoveryGateSnapshot {
    running = null;
    return install(recoveryState(transition));
  }

  function failRecoveryOperation(operationId: string, failure: RecoveryTransition = {}): RecoveryGateSnapshot {
    requireRunning(operationId);
    if (!failure.primaryState) return restorePreviousOperationState(operationId);
    return enterRecovery({ ...failure, authoritativeState: failure.authoritativeState ?? state.authoritativeState });
  }

  function getActiveRecoveryOperation(): RecoveryOperation | null {
    return running && { ...running.operation };
  }

  function restorePreviousOperationState(operationId: string): RecoveryGateSnapshot {
    const { previousState } = requireRunning(operationId);
    running = null;
    return install(previousState);
  }

  return {
    assertAiBridgeAllowed,
    assertNormalMutationAllowed,
    assertRecoveryApplyAllowed,
    assertRecoveryPreviewAllowed,
    beginRecoveryOperation,
    beginStartup,
    completeRecoveryOperation,
    enterNormal,
    enterRecovery,
    failRecoveryOperation,
    getActiveRecoveryOperation,
    getSnapshot,
    restorePreviousOperationState,
  };
}

/** The process's own gate. */
export const recoveryGate = createRecoveryGate();
export const getRecoveryGateSnapshot = recoveryGate.getSnapshot;

export function isOpenFor(
  { mode, capabilities }: RecoveryGateSnapshot,
  capability: keyof GateCapabilities = "normalMutations",
): boolean {
  return mode === RECOVERY_GATE_MODES.NORMAL && capabilities[capability] === true;
}

/** The refusal of normal work while the gate is closed. */
export function createGateErrorFromSnapshot(
  { mode, primaryState, gateVersion }: RecoveryGateSnapshot,
  operation: string | null = null,
): RecoveryGateError {
  const message =
    primaryState === RECOVERY_GATE_STATES.RECOVERY_OPERATION_RUNNING
      ? "Операция недоступна, пока выполняется Recovery."
      : "Операция недоступна, пока приложение находится в Recovery Mode.";
  const details = { mode, primaryState, gateVersion, retryable: false, operation };
  return new RecoveryGateError("RECOVERY_GATE_BLOCKED", message, details);
}
