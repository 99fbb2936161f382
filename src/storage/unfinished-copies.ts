import path from "node:path";
import { removeFileWithRetries, removeFolderWithRetries, runWithFilesystemRetries } from "./atomic-json.ts";
import { disk } from "./disk.ts";
import { getPaths } from "./paths.ts";
import { cleanupStaleFileTempFiles } from "./transaction-recovery.ts";

const HISTORY_LEFTOVER = /^config\..+\.backup\.json\.tmp-/s;
const SNAPSHOT_NAME = /_(backup_[0-9a-f]{32})$/;

/**
 * Removes the copies that a killed program was still making or removing. Each is known by a temporary file of its own:
 * what merely lacks a part may be damaged, or just arriving from another computer, and stays.
 */
export function removeUnfinishedCopies({ dataFolder }: { dataFolder: string }): void {
  const { backupPath, backupHistoryFolder } = getPaths(dataFolder);
  cleanupStaleFileTempFiles(dataFolder, path.basename(backupPath));
  if (!disk.stat(backupHistoryFolder)) return;
  for (const { name, isFile, isFolder } of disk.list(backupHistoryFolder)) {
    const location = path.join(backupHistoryFolder, name);
    if (isFile && HISTORY_LEFTOVER.test(name)) removeFileWithRetries(location);
    if (isFolder && isUnfinishedSnapshot(location)) removeFolderWithRetries(location);
  }
}

/** Removes a snapshot. If the program is killed meanwhile, the next start knows what is left by the same sign. */
export function removeSnapshotFolder(folder: string): void {
  const tasksPath = path.join(folder, "tasks.json");
  const id = SNAPSHOT_NAME.exec(folder)?.[1];
  // The name that stands last in the folder, so it goes last.
  if (id) runWithFilesystemRetries(() => disk.rename(tasksPath, `${tasksPath}.tmp-${id}`));
  removeFolderWithRetries(folder);
}

function isUnfinishedSnapshot(folder: string): boolean {
  const id = SNAPSHOT_NAME.exec(folder)?.[1];
  return id !== undefined && disk.list(folder).some(({ name }) => name.endsWith(`.json.tmp-${id}`));
}
