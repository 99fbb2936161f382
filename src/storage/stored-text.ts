import { isUtf8 } from "node:buffer";
import { errorCode } from "../../model/coded-error.ts";
import { checksumText } from "./checksum.ts";
import { disk } from "./disk.ts";
import { type RetryOptions, runWithFilesystemRetries } from "./retries.ts";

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
    this.#checksum ??= checksumText(this.bytes);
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
  return known && isStored(file, known.bytes) ? known : readStoredText(file);
}

/** Whether the file holds just this text. */
export function isStored(file: string, text: string | Buffer): boolean {
  const bytes = typeof text === "string" ? Buffer.from(text) : text;
  return disk.stat(file) !== null && runWithFilesystemRetries(() => disk.holds(file, bytes));
}

/**
 * The text of a document, the same that `serializeJson` gives, put together from those of the entries of its main list.
 * A text of some hundred kilobytes takes several times longer to make in one piece, and this way a caller can keep
 * what it knows of an entry.
 */
export function serializeDocument<ListName extends string, Entry extends object>(
  document: Record<ListName, Entry[]>,
  listName: ListName,
  encode: (entry: Entry) => Buffer = encodeEntry,
): StoredText {
  const frame = `${JSON.stringify({ ...document, [listName]: [] }, null, 2)}\n`;
  const [first, ...others] = document[listName].map(encode);
  if (!first) return new StoredText(frame);
  // Inside of a text a line break is escaped, so this is the member itself.
  const emptyList = `\n  "${listName}": []`;
  const end = frame.indexOf(emptyList) + emptyList.length - 1;
  const beginning = Buffer.from(frame.slice(0, end));
  const ending = Buffer.from(`\n  ${frame.slice(end)}`);
  return new StoredText(Buffer.concat([beginning, first.subarray(1), ...others, ending]));
}

/** An entry as it stands in the file after another one: with the comma before it, and indented. */
export function encodeEntry(entry: object): Buffer {
  const withinLists = Buffer.from(JSON.stringify([[0, entry]], null, 2));
  return withinLists.subarray("[\n  [\n    0".length, -"\n  ]\n]".length);
}

/**
 * The text of a file's bytes. What isn't UTF-8 must not pass for JSON: read with "\uFFFD" for every lost letter, it would
 * be written back so by the next change.
 */
function decodeText(bytes: Buffer): string {
  const text = bytes.toString("utf8");
  return isUtf8(bytes) ? text : `\uFFFD${text}`;
}
