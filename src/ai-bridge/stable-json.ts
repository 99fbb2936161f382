/** Checksums by which contexts, prompts and previews are compared: equal values give equal ones. */

import { createHash } from "node:crypto";
import { stableStringify, writeSorted } from "../../model/json.ts";
import { checksumText } from "../storage/checksum.ts";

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
