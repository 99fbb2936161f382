import { isPlainObject, ownMember } from "../../model/json.ts";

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

const CLOSED = "Файлы данных закрыты для записи: их держит другая программа, или на них не хватает прав.";

/** What only the user can end. What the system itself says of it is English and names a path, but not what to do. */
export const DISK_REFUSALS: Readonly<Record<string, string>> = {
  ENOSPC: "На диске не хватило места. Освободите его и повторите.",
  EACCES: CLOSED,
  EBUSY: CLOSED,
  EPERM: CLOSED,
  EROFS: CLOSED,
};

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
  /** The message says what the user can do about the disk. */
  readonly isDiskRefusal: boolean;

  constructor(message: string, code: string, options: PageApiErrorOptions = {}) {
    const details = isPlainObject(options.details) ? options.details : {};
    const isFromSystem = message.startsWith(`${options.code}: `);
    // What names its target is about a file of the user's, such as an attachment.
    const causeCode = details.target === undefined ? details.causeCode : null;
    const diskRefusal = ownMember(DISK_REFUSALS, String(isFromSystem ? options.code : causeCode));
    super(diskRefusal ?? message, options.cause === undefined ? undefined : { cause: options.cause });
    this.name = "PageApiError";
    this.isDiskRefusal = diskRefusal !== undefined;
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
