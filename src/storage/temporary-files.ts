/** Temporary files of writes that a killed program has not finished. */

import path from "node:path";
import { removeCopies } from "./copies.ts";
import { listFolder } from "./disk.ts";
import { getPaths } from "./paths.ts";
import { createSafeErrorLog } from "./public-error.ts";
import { removeFileWithRetries } from "./retries.ts";

/** Deletes what interrupted writes of the documents and of the dashboard's copies have left; returns how many files. */
export function cleanupStaleTransactionTempFiles({ dataFolder }: { dataFolder: string }): number {
  const { backupHistoryFolder } = getPaths(dataFolder);
  return (
    removeLeftovers(dataFolder, /^(?:config|config\.backup|tasks)\.json\.tmp-/) +
    removeLeftovers(backupHistoryFolder, /^config\..+\.backup\.json\.tmp-history_\d+$/s)
  );
}

/** The same for one file of the folder. */
export function cleanupStaleFileTempFiles(dataFolder: string, fileName: string): number {
  return removeLeftovers(dataFolder, { test: (name) => name.startsWith(`${fileName}.tmp-`) });
}

/** One that can't be removed is in nobody's way: it goes at a later start. */
function removeLeftovers(folder: string, names: Pick<RegExp, "test">): number {
  const removed: string[] = [];
  try {
    const leftovers = listFolder(folder).filter(({ name, isFile }) => isFile && names.test(name));
    const files = leftovers.map(({ name }) => path.join(folder, name));
    removeCopies(files, removeFileWithRetries, removed);
  } catch (error) {
    console.error(createSafeErrorLog("leftover_removal", error));
  }
  return removed.length;
}
