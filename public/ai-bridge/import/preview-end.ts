import type { AiBridgeApiError } from "../api-error.ts";
import { statusFromApiError } from "../flow-state.ts";

/** After a restart the server knows no preview any more: nothing is wrong with the answer. */
export function isPreviewForgotten({ code }: AiBridgeApiError): boolean {
  return /_PREVIEW_(TOKEN_NOT_FOUND|INVALID)$/.test(code);
}

/** The server takes no more decisions for that preview; it would for a new one of the same answer. */
export function isPreviewOver(failure: AiBridgeApiError): boolean {
  return isPreviewForgotten(failure) || /^(stale|expired|consumed|failed)$/.test(statusFromApiError(failure));
}
