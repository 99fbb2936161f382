import path from "node:path";
import { errorCode } from "../../model/coded-error.ts";
import { disk } from "./disk.ts";

/** What the system answers while another program (a virus scanner, a backup) holds a file for a moment. */
const RETRYABLE_FILESYSTEM_CODES: ReadonlySet<string> = new Set(["EBUSY", "EPERM", "EACCES"]);
const DEFAULT_RETRY_ATTEMPTS = 6;
const DEFAULT_RETRY_DELAY_MS = 25;

export interface RetryOptions {
  /** Attempts in all, not retries. */
  attempts?: number;
  delayMs?: number;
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

/** For a copy that could not be finished: the first error counts, and without its manifest the folder is no copy. */
export function removeFolderIgnoringErrors(folder: string): void {
  try {
    removeFolderWithRetries(folder);
  } catch {}
}

/** Tries again while another program holds the file. The wait blocks the thread: the step stays uninterrupted. */
export function runWithFilesystemRetries<Result>(
  action: () => Result,
  { attempts = DEFAULT_RETRY_ATTEMPTS, delayMs = DEFAULT_RETRY_DELAY_MS }: RetryOptions = {},
): Result {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return action();
    } catch (error) {
      if (!isRetryableFilesystemError(error) || attempt >= attempts) throw error;
      sleepSync(delayMs * attempt);
    }
  }
}

function isRetryableFilesystemError(error: unknown): boolean {
  const code = errorCode(error);
  return code !== null && RETRYABLE_FILESYSTEM_CODES.has(code);
}

/** Spins: a desktop runtime may forbid its main thread to sleep, and this is short and rare. */
function sleepSync(milliseconds: number): void {
  const end = performance.now() + milliseconds;
  while (performance.now() < end);
}
