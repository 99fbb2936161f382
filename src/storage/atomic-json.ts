import { randomUUID } from "node:crypto";
import path from "node:path";
import { CodedError, errorMessage } from "../../model/coded-error.ts";
import { disk } from "./disk.ts";
import { type RetryOptions, removeFileWithRetries, runWithFilesystemRetries } from "./retries.ts";
import { isStored, readStoredText, StoredText } from "./stored-text.ts";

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
  const { text } = new StoredText(runWithFilesystemRetries(() => disk.read(file)));
  return { text, value: parseJsonText(text, label) };
}

/** Null when the file does not exist. */
export function readTextIfExists(file: string): string | null {
  return readStoredText(file)?.text ?? null;
}

/** Proves that the file holds just what was written. */
export function verifyJsonFile(file: string, written: string | Buffer): void {
  if (isStored(file, written)) return;
  // A file that is missing, or isn't even JSON, is told as that.
  readJsonFile(file);
  const message = `Контрольная сумма ${path.basename(file)} не совпала после записи.`;
  throw new CodedError("JSON_WRITE_VERIFICATION_FAILED", message);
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

/** Beside the target, so that the rename never crosses file systems. */
function createTempPath(target: string, transactionId?: string): string {
  const identifier = transactionId ? transactionId.replace(/[^A-Za-z0-9_-]/g, "") : randomUUID().replaceAll("-", "");
  return `${target}.tmp-${identifier}`;
}

function removeIgnoringErrors(file: string): void {
  try {
    disk.remove(file);
  } catch {
    // The first error counts; the next write of this name or the next start clears the leftover away.
  }
}
