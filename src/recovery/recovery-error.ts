import type { PublicErrorRecord } from "../../model/api.ts";
import { CodedError, errorCode, errorMessage } from "../../model/coded-error.ts";
import type { RecoveryTransition } from "../gate/gate-states.ts";

/** What listing, previewing or applying an earlier copy of the data refuses or fails with. */
export class RecoveryError extends CodedError {}

/** A failed restore after which the gate can't return to where it was. */
export class UnsettledRestoreError extends RecoveryError {
  readonly gateFailure: RecoveryTransition;

  constructor(code: string, message: string, details: unknown, gateFailure: RecoveryTransition) {
    super(code, message, details, 503);
    this.gateFailure = gateFailure;
  }
}

/** The data, or the program, are no longer what the preview showed. */
export function createStalePreviewError(reasons: string[], details: object): RecoveryError {
  const message = "Recovery preview устарел. Подготовьте новый preview перед применением.";
  return new RecoveryError("RECOVERY_PREVIEW_STALE", message, { reasons, ...details }, 409);
}

/** A failure as it stands inside an answer. */
export function describeFailure(error: unknown, fallbackCode: string): PublicErrorRecord {
  const { details = null } = error instanceof CodedError ? error : {};
  return { code: errorCode(error) ?? fallbackCode, message: errorMessage(error), details };
}
