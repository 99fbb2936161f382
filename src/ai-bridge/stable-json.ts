/** Checksums by which contexts, prompts and previews are compared: equal values give equal ones. */

import { createHash } from "node:crypto";
import { isPlainObject, stableStringify, writeSorted } from "../../model/json.ts";
import { checksumText } from "../storage/atomic-json.ts";

/**
 * SHA-256 of the ordered JSON text. It takes the tasks of a state one by one: to hold the text of thousands in memory
 * would cost more than to write and hash it.
 */
export function checksumValue(value: unknown): string {
  const hash = createHash("sha256");
  writeSorted(value, (piece) => hash.update(piece), 3);
  return hash.digest("hex");
}

/** Writes the ordered text once, where its size counts as well as its checksum. */
export function measureJson(value: unknown) {
  const text = stableStringify(value);
  return { text, characterCount: text.length, utf8Bytes: Buffer.byteLength(text), checksum: checksumText(text) };
}

/**
 * A deep copy with the members of every object in the order of their names, for answers that people read. Names like
 * "10" still come first, as in every object: the text to compare comes from `stableStringify`.
 */
export function stableClone<Value>(value: Value): Value {
  if (Array.isArray(value)) return value.map((item) => stableClone(item ?? null)) as Value;
  if (!isPlainObject(value)) return value;
  const names = Object.keys(value).filter((name) => value[name] !== undefined);
  // Unlike an assignment, this keeps a member named "__proto__".
  return Object.fromEntries(names.sort().map((name) => [name, stableClone(value[name])])) as Value;
}
