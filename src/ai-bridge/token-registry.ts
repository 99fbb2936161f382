import { randomBytes } from "node:crypto";
import { CodedError } from "../../model/coded-error.ts";
import { checksumText } from "../storage/checksum.ts";
import { createIdentifier } from "../storage/identifiers.ts";
import { measureJson } from "./stable-json.ts";

export type ClosedTokenState = "consumed" | "failed" | "uncertain" | "invalidated";
export type TokenState = "active" | "reserved" | ClosedTokenState;

/** A copy of what is kept under a token. */
export interface TokenEntry<Payload> {
  state: TokenState;
  createdAt: string;
  expiresAt: string;
  /** Of the payload's stable JSON. */
  payloadChecksum: string;
  /** Names the operation that has reserved the entry. */
  operationId: string | null;
  payload: Payload;
}

export interface TokenRegistryOptions {
  limits: TokenRegistryLimits;
  /** Begins the code of every refusal. */
  codePrefix: string;
  /** Both have no usual wording; the others may be worded anew. */
  refusals: Pick<TokenRefusals, "full" | "tooLarge"> & Partial<TokenRefusals>;
  /** Asks the recovery gate; raising refuses the step. */
  assertAllowed: (step: "create" | "read" | "update" | "reserve" | "release") => void;
  /** Begins the identifiers of the operations that reserve an entry. */
  operationPrefix?: string;
  now?: () => Date;
}

export interface TokenRegistryLimits {
  ttlMs: number;
  maxEntries: number;
  /** Bytes of one payload's stable JSON. */
  maxEntryBytes: number;
  maxTotalBytes?: number;
}

/** The end of the code, the message, the status and the details that are always the same. */
type TokenRefusal = readonly [code: string, message: string, statusCode?: number, details?: object];
type TokenRefusals = Record<"full" | "tooLarge" | "noMemory" | "notFound" | "expired" | "stale", TokenRefusal>;

class TokenRegistryError extends CodedError {
  static override readonly statusCode = 409;
}

export type TokenRegistry<Payload extends object> = ReturnType<typeof createTokenRegistry<Payload>>;

interface StoredEntry extends Omit<TokenEntry<unknown>, "payload"> {
  /** The payload as text: nobody who was given a copy can change what is kept. */
  text: string;
  bytes: number;
  expiresAtMs: number;
  /** Why it was released or closed last. */
  terminalReason: string | null;
}

/**
 * Keeps in memory what a preview or a prompt has promised, until the user comes back with its token or it expires. Of a
 * token only the hash is kept. One operation at a time may reserve an entry, and what is closed is never opened again.
 */
export function createTokenRegistry<Payload extends object>(options: TokenRegistryOptions) {
  const { limits, codePrefix, assertAllowed, operationPrefix = "operation", now = () => new Date() } = options;
  const refusals: TokenRefusals = { ...USUAL_REFUSALS, ...options.refusals };
  const entries = new Map<string, StoredEntry>();
  /** When to forget that a token has expired, by its hash. */
  const expired = new Map<string, number>();

  const refuse = (kind: keyof TokenRefusals, details?: object): never => {
    const [code, message, statusCode, usualDetails] = refusals[kind];
    throw new TokenRegistryError(codePrefix + code, message, details ?? usualDetails, statusCode);
  };

  function removeExpired(): void {
    const moment = now().getTime();
    for (const [key, { expiresAtMs, state }] of entries) {
      if (state === "reserved" || expiresAtMs > moment) continue;
      entries.delete(key);
      expired.set(key, moment + limits.ttlMs);
    }
    for (const [key, removeAt] of expired) if (removeAt <= moment) expired.delete(key);
  }

  function find(token: string, wantedState: TokenState): StoredEntry {
    removeExpired();
    if (!isToken(token)) return refuse("notFound");
    const key = checksumText(token);
    const entry = entries.get(key) ?? refuse(expired.has(key) ? "expired" : "notFound");
    const { state, terminalReason } = entry;
    if (state === wantedState) return entry;
    const [message, statusCode] = STATE_REFUSALS[state];
    const code = state === "active" ? "INVALIDATED" : state.toUpperCase();
    throw new TokenRegistryError(codePrefix + code, message, { state, terminalReason }, statusCode);
  }

  /** The text to keep, if there is room for it in place of another one. */
  function measure(payload: Payload, replaced?: StoredEntry): Pick<StoredEntry, "text" | "bytes" | "payloadChecksum"> {
    const { maxEntryBytes, maxTotalBytes = Number.POSITIVE_INFINITY } = limits;
    const { text, utf8Bytes: bytes, checksum: payloadChecksum } = measureJson(payload);
    if (bytes > maxEntryBytes) refuse("tooLarge", { maxBytes: maxEntryBytes });
    const others = [...entries.values()].filter((entry) => entry !== replaced);
    const total = others.reduce((sum, entry) => sum + entry.bytes, bytes);
    if (total > maxTotalBytes) refuse("noMemory", { maxTotalBytes });
    return { text, bytes, payloadChecksum };
  }

  return {
    create(payload: Payload): Pick<TokenEntry<Payload>, "createdAt" | "expiresAt" | "payloadChecksum"> & {
      token: string;
    } {
      assertAllowed("create");
      removeExpired();
      if (entries.size >= limits.maxEntries) refuse("full", { maxEntries: limits.maxEntries });
      const kept = measure(payload);
      const token = randomBytes(32).toString("base64url");
      const moment = now();
      const expiresAtMs = moment.getTime() + limits.ttlMs;
      const times = { createdAt: moment.toISOString(), expiresAt: new Date(expiresAtMs).toISOString() };
      const untouched = { state: "active", terminalReason: null, operationId: null } as const;
      entries.set(checksumText(token), { ...kept, ...times, ...untouched, expiresAtMs });
      return { token, ...times, payloadChecksum: kept.payloadChecksum };
    },

    read(token: string): TokenEntry<Payload> {
      assertAllowed("read");
      return copyEntry(find(token, "active"));
    },

    /** Replaces a payload, if it is still the one with the preview checksum that the caller has seen. */
    update(token: string, expectedPreviewChecksum: string, payload: Payload): TokenEntry<Payload> {
      assertAllowed("update");
      const entry = find(token, "active");
      const { previewChecksum } = copyEntry<{ previewChecksum?: string }>(entry).payload;
      if (previewChecksum !== expectedPreviewChecksum.toLowerCase()) refuse("stale");
      return copyEntry(Object.assign(entry, measure(payload, entry)));
    },

    /** Until it is released or closed, nobody else can use the entry, and it does not expire. */
    reserve(token: string): TokenEntry<Payload> {
      assertAllowed("reserve");
      const entry = find(token, "active");
      return copyEntry(Object.assign(entry, { state: "reserved", operationId: createIdentifier(operationPrefix) }));
    },

    /** Makes a reserved entry usable again; when the gate has closed, nobody can use it any more. */
    release(token: string, reason: string): void {
      const entry = find(token, "reserved");
      Object.assign(entry, { state: "failed", terminalReason: reason });
      assertAllowed("release");
      Object.assign(entry, { state: "active", operationId: null });
    },

    /** The gate isn't asked: an operation must be able to close its token also after the gate has closed. */
    close(token: string, state: ClosedTokenState, reason: string): void {
      Object.assign(find(token, "reserved"), { state, terminalReason: reason });
    },
  };
}

/** Whether a value has the form of a token; only its registry knows if there is such a one. */
export function isToken(value: unknown): value is string {
  return typeof value === "string" && /^[\w-]{40,128}$/.test(value);
}

const USUAL_REFUSALS: Omit<TokenRefusals, "full" | "tooLarge"> = {
  noMemory: ["REGISTRY_MEMORY_LIMIT", "Registry исчерпал допустимый memory budget.", 503],
  notFound: ["TOKEN_NOT_FOUND", "Preview token не найден.", 404],
  expired: ["TOKEN_EXPIRED", "Preview token истёк.", 409, { state: "expired" }],
  stale: ["STALE", "Preview checksum устарел."],
};

const STATE_REFUSALS: Record<TokenState, [message: string, statusCode: number]> = {
  active: ["Preview token недействителен.", 409],
  reserved: ["Preview token уже зарезервирован другой операцией.", 409],
  consumed: ["Preview token уже использован.", 409],
  failed: ["Preview token завершён с ошибкой.", 409],
  uncertain: ["Состояние предыдущего Apply неоднозначно. Требуется Recovery.", 503],
  invalidated: ["Preview token недействителен.", 409],
};

function copyEntry<Payload>(entry: StoredEntry): TokenEntry<Payload> {
  const { state, createdAt, expiresAt, payloadChecksum, operationId, text } = entry;
  return { state, createdAt, expiresAt, payloadChecksum, operationId, payload: JSON.parse(text) };
}
