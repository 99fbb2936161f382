import path from "node:path";
import {
  type RetryOptions,
  removeFileWithRetries,
  removeFolderWithRetries,
  runWithFilesystemRetries,
} from "./atomic-json.ts";
import { removeCopies } from "./copy-removal.ts";
import { disk } from "./disk.ts";
import { getPaths } from "./paths.ts";
import { idInFolderName, MANIFEST_FILE_NAME } from "./snapshot-folders.ts";
import { cleanupStaleFileTempFiles } from "./temporary-files.ts";

const HISTORY_LEFTOVER = /^config\..+\.backup\.json\.tmp-/s;

/**
 * Removes the copies that a killed program was still making or removing. Each is known by a temporary file of its own:
 * what merely lacks a part may be damaged, or just arriving from another computer, and stays.
 */
export function removeUnfinishedCopies({ dataFolder }: { dataFolder: string }): void {
  const { backupPath, backupHistoryFolder } = getPaths(dataFolder);
  cleanupStaleFileTempFiles(dataFolder, path.basename(backupPath));
  const removers = new Map<string, typeof removeFileWithRetries>();
  for (const { name, isFile, isFolder } of disk.stat(backupHistoryFolder) ? disk.list(backupHistoryFolder) : []) {
    const copy = path.join(backupHistoryFolder, name);
    if (isFile && HISTORY_LEFTOVER.test(name)) removers.set(copy, removeFileWithRetries);
    if (isFolder && isUnfinishedSnapshot(copy)) removers.set(copy, removeSnapshotFolder);
  }
  removeCopies([...removers.keys()], (copy, retry) => removers.get(copy)?.(copy, retry));
}

/**
 * The manifest bears this name while the rest of its snapshot is being written or removed. It is there first and goes
 * last, so the next start knows what a killed program has left.
 */
export function nameUnfinishedManifest(folder: string, id: string): string {
  return path.join(folder, `${MANIFEST_FILE_NAME}.tmp-${id}`);
}

export function removeSnapshotFolder(folder: string, retry?: RetryOptions): void {
  const manifestPath = path.join(folder, MANIFEST_FILE_NAME);
  const id = idInFolderName(folder);
  if (id) {
    const sign = nameUnfinishedManifest(folder, id);
    if (disk.stat(manifestPath)) runWithFilesystemRetries(() => disk.rename(manifestPath, sign), retry);
    for (const { name, isFile } of disk.list(folder)) {
      const file = path.join(folder, name);
      if (isFile && file !== sign) removeFileWithRetries(file, retry);
    }
  }
  removeFolderWithRetries(folder, retry);
}

function isUnfinishedSnapshot(folder: string): boolean {
  const id = idInFolderName(folder);
  try {
    return id !== null && disk.list(folder).some(({ name }) => name.endsWith(`.json.tmp-${id}`));
  } catch {
    // It may not be opened, and hides no other.
    return false;
  }
}
