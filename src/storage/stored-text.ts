import { createHash } from "node:crypto";
import { errorCode } from "../../model/coded-error.ts";
import { decodeText, type RetryOptions, runWithFilesystemRetries, verifyJsonFile } from "./atomic-json.ts";
import { disk } from "./disk.ts";

/** What a file holds, byte for byte. Decoding and hashing a large document take a while: each is done once, if at all. */
export class StoredText {
  readonly bytes: Buffer;
  #text: string | undefined;
  #checksum: string | undefined;

  constructor(contents: string | Buffer) {
    this.bytes = typeof contents === "string" ? Buffer.from(contents) : contents;
    if (typeof contents === "string") this.#text = contents;
  }

  get text(): string {
    this.#text ??= decodeText(this.bytes);
    return this.#text;
  }

  get checksum(): string {
    this.#checksum ??= createHash("sha256").update(this.bytes).digest("hex");
    return this.#checksum;
  }

  equals(other: StoredText | null): boolean {
    return this === other || (other !== null && this.bytes.equals(other.bytes));
  }
}

/** Null when the file does not exist. */
export function readStoredText(file: string, retry?: RetryOptions): StoredText | null {
  try {
    return new StoredText(runWithFilesystemRetries(() => disk.read(file), retry));
  } catch (error) {
    if (errorCode(error) === "ENOENT") return null;
    throw error;
  }
}

/** Reads the file; a text that it still holds, byte for byte, is given back with all that is known of it. */
export function readAgain(file: string, known: StoredText | undefined): StoredText | null {
  return known && isStored(file, known) ? known : readStoredText(file);
}

/** Proves that a file holds what was written. */
export function verifyStoredText(file: string, written: StoredText): void {
  if (!isStored(file, written)) verifyJsonFile(file, written.checksum);
}

function isStored(file: string, { bytes }: StoredText): boolean {
  return disk.stat(file) !== null && runWithFilesystemRetries(() => disk.holds(file, bytes));
}
