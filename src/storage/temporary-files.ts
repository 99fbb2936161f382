/** Temporary files of writes that a killed program has not finished. */

import path from "node:path";
import { removeCopies } from "./copies.ts";
import { disk } from "./disk.ts";
import { DATA_FOLDER } from "./paths.ts";
import { createSafeErrorLog } from "./public-error.ts";
import { removeFileWithRetries } from "./retries.ts";

/** Deletes what interrupted writes of the two documents left beside them; returns how many files that were. */
export function cleanupStaleTransactionTempFiles({ dataFolder = DATA_FOLDER }: { dataFolder?: string } = {}): number {
  return cleanupStaleFileTempFiles(dataFolder, "config.json") + cleanupStaleFileTempFiles(dataFolder, "tasks.json");
}

/** A leftover that another program holds is in nobody's way: it goes at the next start. */
export function cleanupStaleFileTempFiles(dataFolder: string, fileName: string): number {
  if (!disk.stat(dataFolder)) return 0;
  const stale = disk.list(dataFolder).filter((entry) => entry.isFile && entry.name.startsWith(`${fileName}.tmp-`));
  const removed: string[] = [];
  try {
    const files = stale.map(({ name }) => path.join(dataFolder, name));
    removeCopies(files, removeFileWithRetries, removed);
  } catch (error) {
    console.error(createSafeErrorLog("leftover_removal", error));
  }
  return removed.length;
}
