import type { CodedError } from "../../model/coded-error.ts";
import { isPlainObject, type JsonObject, stableStringify } from "../../model/json.ts";

/** They reach the prototype of an object that a later step copies them into. */
export const DANGEROUS_NAMES = ["__proto__", "prototype", "constructor"];

/** How one kind of request is judged, and in which words it is refused. */
export interface RequestRules {
  Refusal: new (code: string, message: string, details?: unknown, statusCode?: number) => CodedError;
  /** Begins the codes of all refusals but that of the size. */
  codePrefix: string;
  tooLargeCode: string;
  /** In the messages: "Task Prompt request". */
  name: string;
  /** In the messages about the request as a whole, where that has another name. */
  wholeName?: string;
  members: readonly string[];
  /** The request itself stands at depth 0. */
  maxDepth: number;
  /** Of the ordered text. */
  maxBytes: number;
}

/** The request as an object of known members, or the refusal: the order of the checks decides which. */
export function readRequest(request: unknown, rules: RequestRules): JsonObject {
  const { Refusal, codePrefix, tooLargeCode, name, wholeName = name, members, maxBytes } = rules;
  walk(request, rules);
  if (!isPlainObject(request)) {
    throw new Refusal(`${codePrefix}_INVALID`, `${wholeName} должен быть JSON-объектом.`, null, 400);
  }
  refuseOtherMembers(request, members, "request", rules);
  const actualBytes = measure(request, rules);
  if (actualBytes > maxBytes) {
    const message = `${wholeName} превышает разрешённый размер.`;
    throw new Refusal(tooLargeCode, message, { maxBytes, actualBytes }, 413);
  }
  return request;
}

/** Refuses the first member of an object of the request that its place doesn't know. */
export function refuseOtherMembers(
  value: JsonObject,
  known: readonly string[],
  scope: string,
  { Refusal, codePrefix, name }: RequestRules,
): void {
  const [other] = findOtherMembers(value, known);
  if (other === undefined) return;
  const field = `${scope}.${other}`;
  throw new Refusal(`${codePrefix}_FIELD_UNKNOWN`, `${name} содержит неизвестное поле ${field}.`, { field }, 400);
}

/** The names of the members beyond the known ones, in the order of the object. */
export function findOtherMembers(value: JsonObject, known: readonly string[]): string[] {
  return Object.keys(value).filter((name) => !known.includes(name));
}

const MAX_IDENTIFIER_LENGTH = 160;

/** Without repeats and in a fixed order, so that equal selections give equal results; null when one can't be meant. */
export function readIdentifiers(entries: readonly unknown[]): string[] | null {
  const identifiers = new Set<string>();
  for (const entry of entries) {
    if (typeof entry !== "string" || entry.trim() === "" || entry.length > MAX_IDENTIFIER_LENGTH) return null;
    identifiers.add(entry.trim());
  }
  return [...identifiers].sort();
}

function walk(value: unknown, rules: RequestRules, depth = 0, seen = new Set<object>()): void {
  if (typeof value !== "object" || value === null) return;
  const { Refusal, codePrefix, name, maxDepth } = rules;
  if (depth > maxDepth) {
    const message = `${name} превышает разрешённую глубину.`;
    throw new Refusal(`${codePrefix}_DEPTH_EXCEEDED`, message, { maxDepth }, 400);
  }
  if (seen.has(value)) {
    throw new Refusal(`${codePrefix}_STRUCTURE_INVALID`, `${name} содержит циклическую структуру.`, null, 400);
  }
  seen.add(value);
  if (Array.isArray(value)) {
    for (const item of value) walk(item, rules, depth + 1, seen);
    return;
  }
  if (![Object.prototype, null].includes(Object.getPrototypeOf(value))) {
    const message = `${name} должен содержать только JSON-объекты.`;
    throw new Refusal(`${codePrefix}_STRUCTURE_INVALID`, message, null, 400);
  }
  for (const [field, member] of Object.entries(value)) {
    if (DANGEROUS_NAMES.includes(field)) {
      throw new Refusal(`${codePrefix}_KEY_FORBIDDEN`, `${name} содержит запрещённое имя поля.`, { field }, 400);
    }
    walk(member, rules, depth + 1, seen);
  }
}

function measure(request: JsonObject, { Refusal, codePrefix, name, wholeName = name }: RequestRules): number {
  try {
    return Buffer.byteLength(stableStringify(request));
  } catch {
    throw new Refusal(`${codePrefix}_STRUCTURE_INVALID`, `${wholeName} невозможно сериализовать.`, null, 400);
  }
}
