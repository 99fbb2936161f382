import { CodedError } from "../../../model/coded-error.ts";

/** What the stored data or the size of a context stand against. */
class AiBridgeContextError extends CodedError {
  static override readonly statusCode = 422;
}

export function refuseContext(code: string, message: string, details?: unknown, statusCode?: number): never {
  throw new AiBridgeContextError(code, message, details, statusCode);
}
