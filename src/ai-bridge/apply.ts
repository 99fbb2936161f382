import type { ApplyRequest } from "../../model/ai-bridge/imports.ts";
import { errorCode } from "../../model/coded-error.ts";
import { RECOVERY_GATE_STATES } from "../../model/health.ts";
import { stableClone } from "../../model/json.ts";
import { isOpenFor, recoveryGate as processGate, type RecoveryGate } from "../gate/gate.ts";
import { type ApplyWords, assertUnifiedApplyRequest, ImportApplyError } from "./apply-request.ts";
import { type AiBridgeGate, assertAiBridgeAllowed } from "./gate.ts";
import type { PreviewPayload } from "./import-previews.ts";
import type { ClosedTokenState, TokenEntry, TokenRegistry } from "./token-registry.ts";

/** What differs between applying tasks and applying cards. */
export interface ImportToApply<Payload extends PreviewPayload, Result> extends ApplyWords {
  operation: "task_import" | "cards_import";
  previews: TokenRegistry<Payload>;
  /** Words a refusal of the previews anew. */
  translateRefusal?: (error: unknown) => unknown;
  /** Refuses a preview that can't be applied as it is. */
  assertApplicable?: (payload: Payload) => void;
  /** Refuses what the user has not agreed to. Like the refusals before it, this leaves the preview usable. */
  assertConfirmed: (payload: Payload, request: ApplyRequest) => void;
  /** Writes through the task store, and answers once the change is made. */
  write: (entry: TokenEntry<Payload>, request: ApplyRequest, steps: ApplySteps) => Promise<Result>;
  settle: (error: unknown, phases: ReadonlySet<string>) => FailedApply;
}

/** What a write does on its way through the queue. */
export interface ApplySteps {
  /** Asks the gate again: it may have closed while the write waited. */
  assertAllowed: (point: string) => void;
  /** Notes how far the task store has come; `settle` is given all of it. */
  onPhase: (phase: string) => void;
}

/** What a failure means for the preview and for the user. */
export interface FailedApply {
  /** Raised in place of the failure. */
  error: unknown;
  token: "released" | ClosedTokenState;
  reason: string;
  /** Nobody can tell what the files hold: the program stops until that is settled. */
  ambiguity?: { code: string; message: string };
}

export interface ApplyOptions {
  recoveryGate?: AiBridgeGate & Pick<RecoveryGate, "enterRecovery" | "getSnapshot">;
}

/**
 * Applies a preview that the user has confirmed, once. From the reading of the preview to its reservation nothing else
 * runs; from there on nobody else can use it, and every outcome closes it or gives it back.
 */
export function createImportApply<Payload extends PreviewPayload, Result>(
  kind: ImportToApply<Payload, Result>,
  { recoveryGate: gate = processGate }: ApplyOptions = {},
) {
  const { operation, previews, translateRefusal = (error) => error } = kind;
  const gateName = `ai_bridge_${operation}_apply`;

  function reserve(request: ApplyRequest): TokenEntry<Payload> {
    const { previewToken, expectedPreviewChecksum } = request;
    const { payload } = previews.read(previewToken);
    kind.assertApplicable?.(payload);
    if (payload.previewChecksum !== expectedPreviewChecksum) {
      const message = `Показанный ${kind.previewName} checksum устарел.`;
      throw new ImportApplyError(`${kind.previewCode}_CHECKSUM_MISMATCH`, message);
    }
    kind.assertConfirmed(payload, request);
    return previews.reserve(previewToken);
  }

  function settleToken(previewToken: string, { token, reason }: FailedApply): void {
    if (token !== "released") {
      previews.close(previewToken, token, reason);
      return;
    }
    try {
      previews.release(previewToken, reason);
    } catch {
      // The gate has closed. What the apply itself has failed with says more.
    }
  }

  /** A gate that the store has closed already knows better what is wrong. */
  function stopProgram(issue: { code: string; message: string }, cause: unknown): void {
    if (!isOpenFor(gate.getSnapshot())) return;
    gate.enterRecovery({
      primaryState: RECOVERY_GATE_STATES.TASK_STORE_BLOCKED,
      blockingIssues: [{ ...issue, sourceCode: errorCode(cause), retryable: false }],
      authoritativeState: { taskStore: { status: "blocked" } },
    });
  }

  async function applyPreview(body: unknown): Promise<Result> {
    assertAiBridgeAllowed(gate, gateName, "aiBridgeImport");
    const request = assertUnifiedApplyRequest(body, kind);
    return runExclusive(operation, async () => {
      let entry: TokenEntry<Payload>;
      try {
        entry = reserve(request);
      } catch (error) {
        throw translateRefusal(error);
      }
      const phases = new Set<string>();
      const steps: ApplySteps = {
        assertAllowed: (point) => assertAiBridgeAllowed(gate, `${gateName}_${point}`, "aiBridgeImport"),
        onPhase: (phase) => phases.add(phase),
      };
      try {
        const result = await kind.write(entry, request, steps);
        previews.close(request.previewToken, "consumed", "applied");
        return stableClone(result);
      } catch (error) {
        const failure = kind.settle(error, phases);
        settleToken(request.previewToken, failure);
        if (failure.ambiguity) stopProgram(failure.ambiguity, error);
        throw failure.error;
      }
    });
  }

  return { applyPreview };
}

let activeOperation: string | null = null;

/** Lets one import at a time be applied, of tasks or of cards. A second one is refused, not queued. */
async function runExclusive<Result>(operation: string, execute: () => Promise<Result>): Promise<Result> {
  if (activeOperation !== null) {
    const message = "Другая AI Bridge Apply operation уже выполняется.";
    throw new ImportApplyError("AI_BRIDGE_APPLY_OPERATION_BUSY", message, { activeOperation });
  }
  activeOperation = operation;
  try {
    return await execute();
  } finally {
    activeOperation = null;
  }
}

/** Whether the store has come past all that leaves the files as they were. */
export function hasBegunWriting(phases: ReadonlySet<string>): boolean {
  return [...phases].some((phase) => !PHASES_BEFORE_WRITING.has(phase));
}

const PHASES_BEFORE_WRITING = new Set(["queued", "preflight_validated", "candidate_validated", "backup_created"]);
