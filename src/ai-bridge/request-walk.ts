import type { CodedError } from "../../model/coded-error.ts";
import { isPlainObject, type JsonObject, stableStringify } from "../../model/json.ts";

export interface RequestKind {
  /** Begins the code of every refusal. */
  codePrefix: string;
  /** What the messages call the request. */
  name: string;
  ErrorKind: new (code: string, message: string, details?: unknown, statusCode?: number) => CodedError;
}

export interface RequestRules extends RequestKind {
  members: readonly string[];
  /** The deepest level at which an object or a list may stand; the request itself stands at 0. */
  maxDepth: number;
  /** Of the stable JSON. */
  maxBytes: number;
  /** Where the messages on the whole body call it otherwise. */
  bodyName?: string;
  /** The end of its code. */
  tooLarge?: string;
}

/** What holds for a body before its members are looked at: first its structure, then their names, then its size. */
export function readRequestBody(body: unknown, rules: RequestRules): JsonObject {
  const { name, bodyName = name, members, maxBytes, tooLarge = "TOO_LARGE" } = rules;
  assertStructure(body, rules);
  if (!isPlainObject(body)) return refuse(rules, "INVALID", `${bodyName} должен быть JSON-объектом.`);
  assertKnownMembers(body, "request", members, rules);
  const actualBytes = Buffer.byteLength(stableStringify(body));
  if (actualBytes > maxBytes) {
    refuse(rules, tooLarge, `${bodyName} превышает разрешённый размер.`, { maxBytes, actualBytes }, 413);
  }
  return body;
}

export function assertKnownMembers(
  record: JsonObject,
  scope: string,
  members: readonly string[],
  kind: RequestKind,
): void {
  const unknown = Object.keys(record).find((name) => !members.includes(name));
  if (unknown === undefined) return;
  const field = `${scope}.${unknown}`;
  refuse(kind, "FIELD_UNKNOWN", `${kind.name} содержит неизвестное поле ${field}.`, { field });
}

/** They lead from an object to what all objects share. */
const FORBIDDEN_NAMES = ["__proto__", "prototype", "constructor"];

function assertStructure(value: unknown, rules: RequestRules, depth = 0): void {
  if (typeof value !== "object" || value === null) return;
  const { name, maxDepth } = rules;
  if (depth > maxDepth) {
    refuse(rules, "DEPTH_EXCEEDED", `${name} превышает разрешённую глубину.`, { maxDepth });
  }
  for (const [field, member] of Object.entries(value)) {
    if (FORBIDDEN_NAMES.includes(field)) {
      refuse(rules, "KEY_FORBIDDEN", `${name} содержит запрещённое имя поля.`, { field });
    }
    assertStructure(member, rules, depth + 1);
  }
}

function refuse(
  { codePrefix, ErrorKind }: RequestKind,
  code: string,
  message: string,
  details?: object,
  statusCode = 400,
): never {
  throw new ErrorKind(codePrefix + code, message, details, statusCode);
}
