import { isPlainObject } from "../../model/json.ts";

export interface PageApiErrorOptions {
  code?: unknown;
  status?: unknown;
  details?: unknown;
  mode?: unknown;
  primaryState?: unknown;
  gateVersion?: unknown;
  retryable?: unknown;
  cause?: unknown;
}

/**
 * A failed request of the page. The recovery gate's filter states its facts at the top of the error, a service inside
 * `details`; here they stand in one place.
 */
export class PageApiError extends Error {
  readonly code: string;
  /** The HTTP status, or 0 when no answer came. */
  readonly status: number;
  readonly details: unknown;
  readonly mode: string | null;
  readonly primaryState: string | null;
  readonly gateVersion: number | null;
  readonly retryable: boolean | null;

  constructor(message: string, code: string, options: PageApiErrorOptions = {}) {
    const details = isPlainObject(options.details) ? options.details : {};
    // The system's own words for it are English, and say nothing of what to do.
    const isDiskFull = [options.code, details.causeCode].includes("ENOSPC");
    const cause = options.cause === undefined ? undefined : { cause: options.cause };
    super(isDiskFull ? "На диске не хватило места. Освободите его и повторите." : message, cause);
    this.name = "PageApiError";
    this.code = textOrNull(options.code) ?? code;
    this.status = integerOrNull(options.status) ?? 0;
    this.details = options.details ?? null;
    this.mode = textOrNull(options.mode) ?? textOrNull(details.mode);
    this.primaryState = textOrNull(options.primaryState) ?? textOrNull(details.primaryState);
    this.gateVersion = integerOrNull(options.gateVersion) ?? integerOrNull(details.gateVersion);
    this.retryable = booleanOrNull(options.retryable) ?? booleanOrNull(details.retryable);
  }

  get isRecoveryGateBlocked(): boolean {
    return this.code === "RECOVERY_GATE_BLOCKED";
  }
}

export function getErrorMessage(error: unknown, fallback: string): string {
  const message = isPlainObject(error) ? error.message : null;
  return (typeof message === "string" && message.trim()) || fallback;
}

export function textOrNull(value: unknown): string | null {
  return typeof value === "string" && value !== "" ? value : null;
}

function integerOrNull(value: unknown): number | null {
  return Number.isInteger(value) ? (value as number) : null;
}

function booleanOrNull(value: unknown): boolean | null {
  return typeof value === "boolean" ? value : null;
}
