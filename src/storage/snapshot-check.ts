import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { DATA_FOLDER } from "./paths.ts";
import { isIntact, readSnapshotFolders } from "./snapshot-folders.ts";

/** Long enough for the requests of a page that is being opened. */
const PAUSE_MS = 20;

const foldersUnderCheck = new Set<string>();

/**
 * Finds out which snapshots are whole, one at a time between the requests. Pruning must know it of all of them, and
 * the first change after a start would wait until they are read. Until it is known, nothing is pruned.
 */
export async function checkSnapshots({ dataFolder = DATA_FOLDER, pauseMs = PAUSE_MS } = {}): Promise<void> {
  const key = path.resolve(dataFolder);
  foldersUnderCheck.add(key);
  try {
    for (const folder of readSnapshotFolders(dataFolder)) {
      await pause(pauseMs);
      isIntact(folder);
    }
  } finally {
    foldersUnderCheck.delete(key);
  }
}

export function areSnapshotsUnderCheck(dataFolder = DATA_FOLDER): boolean {
  return foldersUnderCheck.has(path.resolve(dataFolder));
}
