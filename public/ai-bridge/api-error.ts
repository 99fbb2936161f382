import { isPlainObject } from "../../model/json.ts";
import { PageApiError, type PageApiErrorOptions, textOrNull } from "../ui/api-error.ts";

export interface AiBridgeApiErrorOptions extends PageApiErrorOptions {
  category?: unknown;
  uiState?: unknown;
  retryAction?: unknown;
  recoveryRequired?: unknown;
}

/** A failure of the AI bridge. The server's own ones say what the user is to be offered. */
export class AiBridgeApiError extends PageApiError {
  override readonly details: unknown;
  readonly category: string | null;
  readonly uiState: string | null;
  readonly retryAction: string | null;
  readonly recoveryRequired: boolean;

  constructor(message = "", options: AiBridgeApiErrorOptions = {}) {
    const causeCode = isPlainObject(options.details) ? options.details.causeCode : null;
    // What a service says of the gate stays in its details: the classification tells the rest that these screens need.
    super(message || "Операция AI Bridge API завершилась ошибкой.", "AI_BRIDGE_API_FAILED", {
      ...options,
      details: { causeCode },
    });
    this.name = "AiBridgeApiError";
    this.details = options.details ?? null;
    this.category = textOrNull(options.category);
    this.uiState = textOrNull(options.uiState);
    this.retryAction = textOrNull(options.retryAction);
    this.recoveryRequired = options.recoveryRequired === true;
  }
}
