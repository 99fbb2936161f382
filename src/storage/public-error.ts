import type { PublicErrorRecord } from "../../model/api.ts";

const MAX_DEPTH = 6;
const MAX_ARRAY_ITEMS = 50;
const MAX_OBJECT_KEYS = 80;
const MAX_STRING_LENGTH = 2000;

const DRIVE_OR_SHARE_PATH = /[A-Za-z]:[\\/][^\s"'<>|]+|\\\\[^\s"'<>|]+\\[^\s"'<>|]+/g;
const POSIX_PATH = /\/(?:tmp|var|home|Users|mnt|opt|etc|private|srv|root|data)(?:\/[\w.~:@%+=-]+)+/g;

const BLOCKED_KEY_PATTERN = /token|secret|password|authorization|cookie|stack/;
const BLOCKED_KEY_ENDING = /(?:path|url|uri)$/;
const BLOCKED_KEYS = new Set([
  ...["raw", "content", "config", "tasks", "target", "payload", "normalizedpayload", "registry"],
  ...["cardid", "cardids", "workspaceid", "workspaceids", "taskid", "taskids", "projectid", "projectids"],
  ...["operationid", "transactionid", "snapshotid"],
]);

export interface PublicErrorResult {
  statusCode: number;
  error: PublicErrorRecord;
}

export interface SafeErrorLog extends PublicErrorRecord {
  scope: string;
  statusCode: number;
}

/** What may be said outside about any thrown value: no local paths, identifiers or documents. */
export function sanitizePublicError(
  error: unknown,
  fallback: { statusCode?: number; code?: string; message?: string; details?: unknown } = {},
): PublicErrorResult {
  const source: { statusCode?: unknown; code?: unknown; message?: unknown; details?: unknown } =
    typeof error === "object" && error !== null ? error : {};
  return {
    statusCode: [source.statusCode, fallback.statusCode].find(isWholeNumber) ?? 500,
    error: {
      code: String(source.code || fallback.code || "INTERNAL_ERROR"),
      message: redactString(source.message || fallback.message || "Внутренняя ошибка приложения."),
      details: sanitizePublicDetails(source.details ?? fallback.details) ?? null,
    },
  };
}

/** The record of a failure for the server's error stream. */
export function createSafeErrorLog(scope: string, error: unknown): SafeErrorLog {
  const { statusCode, error: record } = sanitizePublicError(error);
  const { code, message, details } = record;
  return { scope: scope || "application", code, message, statusCode, details };
}

/** A bounded copy without paths and without members that tell what is stored; undefined for what can't be data. */
export function sanitizePublicDetails(value: unknown, depth = 0, seen = new Set<object>()): unknown {
  const copy = (inner: unknown) => sanitizePublicDetails(inner, depth + 1, seen);
  if (value === undefined || value === null) return null;
  if (typeof value === "string") return redactString(value);
  if (typeof value === "number" || typeof value === "boolean") return value;
  if (typeof value === "bigint") return String(value);
  if (typeof value !== "object") return undefined;
  if (depth >= MAX_DEPTH) return "[truncated]";
  if (value instanceof Error) {
    const { name, message, code, statusCode, details } = value as Error & Record<string, unknown>;
    return copy({ name, code, message, statusCode, details });
  }
  if (seen.has(value)) return "[circular]";
  seen.add(value);
  if (Array.isArray(value)) {
    const items = value.slice(0, MAX_ARRAY_ITEMS).map(copy);
    return items.filter((item) => item !== undefined);
  }
  const members = Object.entries(value)
    .slice(0, MAX_OBJECT_KEYS)
    .filter(([key]) => !isBlockedKey(key))
    .map(([key, member]) => [key, copy(member)]);
  return Object.fromEntries(members.filter(([, member]) => member !== undefined));
}

/** The value as text, with every local path replaced. */
export function redactString(value: unknown): string {
  return String(value)
    .replace(DRIVE_OR_SHARE_PATH, "[redacted-path]")
    .replace(POSIX_PATH, "[redacted-path]")
    .slice(0, MAX_STRING_LENGTH);
}

function isBlockedKey(key: string): boolean {
  const name = key.toLowerCase();
  return BLOCKED_KEY_PATTERN.test(name) || BLOCKED_KEY_ENDING.test(name) || BLOCKED_KEYS.has(name);
}

function isWholeNumber(value: unknown): value is number {
  return Number.isInteger(value);
}
