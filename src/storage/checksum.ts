import { createHash } from "node:crypto";

/** SHA-256 of the text's UTF-8 bytes, in lower-case hexadecimal digits. */
export function checksumText(text: string | Buffer): string {
  // Several times faster than to hand over the text itself.
  const bytes = typeof text === "string" ? Buffer.from(text) : text;
  return createHash("sha256").update(bytes).digest("hex");
}

/** Whether a value has the form of such a checksum, in letters of either case. */
export function isChecksum(value: unknown): value is string {
  return typeof value === "string" && /^[0-9a-f]{64}$/i.test(value);
}
