import path from "node:path";
import {
  type RetryOptions,
  removeFileWithRetries,
  removeFolderWithRetries,
  runWithFilesystemRetries,
} from "./atomic-json.ts";
import { removeCopies } from "./copy-removal.ts";
import { type DiskEntry, disk } from "./disk.ts";
import { getPaths } from "./paths.ts";
import { idInFolderName, MANIFEST_FILE_NAME } from "./snapshot-folders.ts";

const LATEST_LEFTOVER = /^config\.backup\.json\.tmp-/;
const HISTORY_LEFTOVER = /^config\..+\.backup\.json\.tmp-/s;

/**
 * Removes the copies that a killed program was still making or removing. Each is known by a temporary file of its own:
 * what merely lacks a part may be damaged, or just arriving from another computer, and stays.
 */
export function removeUnfinishedCopies({ dataFolder }: { dataFolder: string }): void {
  const { backupHistoryFolder } = getPaths(dataFolder);
  const find = (folder: string, isLeftover: (entry: DiskEntry) => boolean) => {
    const entries = disk.stat(folder) ? disk.list(folder).filter(isLeftover) : [];
    return entries.map(({ name }) => path.join(folder, name));
  };
  const files = [
    ...find(dataFolder, ({ name, isFile }) => isFile && LATEST_LEFTOVER.test(name)),
    ...find(backupHistoryFolder, ({ name, isFile }) => isFile && HISTORY_LEFTOVER.test(name)),
  ];
  const snapshots = find(backupHistoryFolder, ({ isFolder }) => isFolder).filter(isUnfinishedSnapshot);
  removeCopies([...files, ...snapshots], (copy, retry) => {
    const remove = files.includes(copy) ? removeFileWithRetries : removeSnapshotFolder;
    remove(copy, retry);
  });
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
