import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { DATA_FOLDER } from "./paths.ts";
import { isIntact, readSnapshotFolders } from "./snapshot-folders.ts";
import { foldersUnderCheck, makeRoom } from "./snapshot-pruning.ts";

/** Long enough for the requests of a page that is being opened. */
export const PAUSE_MS = 20;
const BUSY_MS = 10;

/**
 * Finds out which snapshots are whole, a few at a time between the requests, and makes room. Pruning must know it of all
 * of them, and the first change after a start would wait until they are read. The newest come first: whatever is older
 * than enough of them can go at once, so that also short visits keep the folder small.
 */
export async function checkSnapshots({ dataFolder = DATA_FOLDER, pauseMs = PAUSE_MS } = {}): Promise<void> {
  const key = path.resolve(dataFolder);
  const removeSurplus = () => {
    makeRoom("automatic", {}, dataFolder);
    makeRoom("operational", {}, dataFolder);
  };
  foldersUnderCheck.add(key);
  try {
    await pause(pauseMs);
    let resumedAt = performance.now();
    for (const folder of readSnapshotFolders(dataFolder).reverse()) {
      isIntact(folder);
      if (performance.now() - resumedAt < BUSY_MS) continue;
      removeSurplus();
      await pause(pauseMs);
      resumedAt = performance.now();
    }
    removeSurplus();
  } finally {
    foldersUnderCheck.delete(key);
  }
}
