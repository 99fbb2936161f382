import { isUtf8 } from "node:buffer";
import { createHash, randomUUID } from "node:crypto";
import path from "node:path";
import { CodedError, errorCode, errorMessage } from "../../model/coded-error.ts";
import { disk } from "./disk.ts";

/** What the system answers while another program (a virus scanner, a backup) holds a file for a moment. */
const RETRYABLE_FILESYSTEM_CODES: ReadonlySet<string> = new Set(["EBUSY", "EPERM", "EACCES"]);
export const DEFAULT_RETRY_ATTEMPTS = 6;
const DEFAULT_RETRY_DELAY_MS = 25;

export interface RetryOptions {
  /** Attempts in all, not retries. */
  attempts?: number;
  delayMs?: number;
}

export interface AtomicWriteOptions extends RetryOptions {
  /** Names the temporary file, so that a later write of the same name clears a leftover away. */
  transactionId?: string;
  /**
   * False leaves the new name to a later `disk.flushFolder`: for several files of one folder that only count together.
   * By default the file survives a power cut, under its new name, once the call returns.
   */
  lasting?: boolean;
}

export interface JsonFile {
  text: string;
  value: unknown;
}

/** Replaces the file as a whole: a reader, a crash or a power cut finds the old text or the new one. */
export function writeTextAtomic<Text extends string | Buffer>(
  target: string,
  text: Text,
  options: AtomicWriteOptions = {},
): Text {
  const folder = path.dirname(target);
  ensureFolder(folder);
  const temporary = createTempPath(target, options.transactionId);
  runWithFilesystemRetries(() => {
    if (disk.stat(temporary)) removeFileWithRetries(temporary);
    try {
      disk.writeNew(temporary, text);
      disk.rename(temporary, target);
    } catch (error) {
      removeIgnoringErrors(temporary);
      throw error;
    }
  }, options);
  if (options.lasting !== false) disk.flushFolder(folder);
  return text;
}

export function writeJsonAtomic(target: string, value: unknown, options?: AtomicWriteOptions): string {
  return writeTextAtomic(target, serializeJson(value), options);
}

/** The one stored form. Equal documents give equal texts: the stores tell a change from no change by that. */
export function serializeJson(value: unknown): string {
  return `${JSON.stringify(value, null, 2)}\n`;
}

/** SHA-256 of the text's UTF-8 bytes, in lower-case hexadecimal digits. */
export function checksumText(text: string): string {
  // Several times faster than to hand over the text itself.
  return createHash("sha256").update(Buffer.from(text)).digest("hex");
}

/** Whether a value has the form of such a checksum, in letters of either case. */
export function isChecksum(value: unknown): value is string {
  return typeof value === "string" && /^[0-9a-f]{64}$/i.test(value);
}

/**
 * The text of a file's bytes. What isn't UTF-8 must not pass for JSON: read with "\uFFFD" for every lost letter, it would
 * be written back so by the next change.
 */
export function decodeText(bytes: Buffer): string {
  const text = bytes.toString("utf8");
  return isUtf8(bytes) ? text : `\uFFFD${text}`;
}

export function parseJsonText(text: string, label = "JSON"): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    if (text.startsWith("\uFFFD"))
      throw new CodedError("TEXT_NOT_UTF8", `${label} сохранён не в UTF-8.`, null, 500, error);
    const message = `${label} содержит некорректный JSON: ${errorMessage(error)}`;
    throw new CodedError("INVALID_JSON", message, null, 500, error);
  }
}

export function isJson(text: string): boolean {
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}

export function readJsonFile(file: string, label = path.basename(file)): JsonFile {
  const text = readText(file);
  return { text, value: parseJsonText(text, label) };
}

/** Null when the file does not exist. */
export function readTextIfExists(file: string): string | null {
  try {
    return readText(file);
  } catch (error) {
    if (errorCode(error) === "ENOENT") return null;
    throw error;
  }
}

/** Proves that the file parses and, with an expected checksum, that it holds exactly that text. */
export function verifyJsonFile(file: string, expectedChecksum?: string | null): JsonFile & { checksum: string } {
  const { text, value } = readJsonFile(file);
  const checksum = checksumText(text);
  if (expectedChecksum && checksum !== expectedChecksum) {
    const message = `Контрольная сумма ${path.basename(file)} не совпала после записи.`;
    throw new CodedError("JSON_WRITE_VERIFICATION_FAILED", message);
  }
  return { text, value, checksum };
}

/** Creates the folder with its missing parents; their names survive a power cut once the call returns. */
export function ensureFolder(folder: string): void {
  if (disk.stat(folder)?.isFolder) return;
  const parent = path.dirname(folder);
  if (parent !== folder) ensureFolder(parent);
  try {
    disk.makeFolder(folder);
  } catch (error) {
    // Another program that starts at the same moment may have made it.
    if (!disk.stat(folder)?.isFolder) throw error;
  }
  disk.flushFolder(parent);
}

/** Does nothing when the file does not exist. */
export function removeFileWithRetries(file: string, retry?: RetryOptions): void {
  runWithFilesystemRetries(() => {
    try {
      disk.remove(file);
    } catch (error) {
      if (errorCode(error) !== "ENOENT") throw error;
    }
  }, retry);
}

/** Removes the folder with all that it holds. */
export function removeFolderWithRetries(folder: string, retry?: RetryOptions): void {
  for (const entry of disk.list(folder)) {
    const inside = path.join(folder, entry.name);
    if (entry.isFolder) removeFolderWithRetries(inside, retry);
    else removeFileWithRetries(inside, retry);
  }
  removeFileWithRetries(folder, retry);
}

/** Tries again while another program holds the file. The wait blocks the thread: the step stays uninterrupted. */
export function runWithFilesystemRetries<Result>(
  action: (attempt: number) => Result,
  options: RetryOptions = {},
): Result {
  const attempts = Number.isInteger(options.attempts) ? Math.max(1, options.attempts ?? 1) : DEFAULT_RETRY_ATTEMPTS;
  const delayMs = Number.isFinite(options.delayMs) ? Math.max(0, options.delayMs ?? 0) : DEFAULT_RETRY_DELAY_MS;
  for (let attempt = 0; ; attempt += 1) {
    try {
      return action(attempt);
    } catch (error) {
      if (!isRetryableFilesystemError(error) || attempt >= attempts - 1) throw error;
      sleepSync(delayMs * (attempt + 1));
    }
  }
}

function isRetryableFilesystemError(error: unknown): boolean {
  const code = errorCode(error);
  return code !== null && RETRYABLE_FILESYSTEM_CODES.has(code);
}

/** Beside the target, so that the rename never crosses file systems. */
function createTempPath(target: string, transactionId?: string): string {
  const identifier = transactionId ? transactionId.replace(/[^A-Za-z0-9_-]/g, "") : randomUUID().replaceAll("-", "");
  return `${target}.tmp-${identifier}`;
}

function readText(file: string): string {
  return decodeText(runWithFilesystemRetries(() => disk.read(file)));
}

function removeIgnoringErrors(file: string): void {
  try {
    disk.remove(file);
  } catch {
    // The first error counts; the next write of this name or the next start clears the leftover away.
  }
}

/** Spins: a desktop runtime may forbid its main thread to sleep, and this is short and rare. */
function sleepSync(milliseconds: number): void {
  const end = performance.now() + milliseconds;
  while (performance.now() < end);
}
