import { createSafeErrorLog } from "./public-error.ts";
import {
  forgetSnapshotFolder,
  isIntact,
  readSnapshotFolder,
  readSnapshotFolders,
  recallSnapshotFolder,
  type SnapshotFolder,
  type SnapshotManifest,
} from "./snapshot-folders.ts";
import { removeSnapshotFolder } from "./unfinished-copies.ts";

export const DEFAULT_AUTOMATIC_SNAPSHOT_LIMIT = 50;
export const DEFAULT_OPERATIONAL_PROTECTED_SNAPSHOT_LIMIT = 10;
/** Protected snapshots with these reasons are pruned too, other protected ones never. */
export const ROTATABLE_PROTECTED_REASONS: readonly string[] = [
  "pre_unified_restore",
  "pre_legacy_config_restore",
  "pre_ai_cards_import_apply",
  "pre_ai_task_import_apply",
];

export interface PruningLimits {
  maxAutomaticSnapshots?: number;
  maxProtectedSnapshots?: number;
  /** Manifest identifiers of snapshots that no pruning takes. */
  preserveSnapshotIds?: string[];
}

/** Removes the oldest unprotected snapshots and returns their folders. */
export function rotateAutomaticSnapshots({
  dataFolder,
  ...limits
}: { dataFolder?: string } & Pick<PruningLimits, "maxAutomaticSnapshots"> = {}): string[] {
  return removeFolders(surplusAutomatic(readSnapshotFolders(dataFolder), limits));
}

/** The same for the protected ones that routine operations make. */
export function rotateOperationalProtectedSnapshots({
  dataFolder,
  ...limits
}: { dataFolder?: string } & Omit<PruningLimits, "maxAutomaticSnapshots"> = {}): string[] {
  return removeFolders(surplusOperational(readSnapshotFolders(dataFolder), limits));
}

/**
 * Makes room after a new snapshot, which itself always stays. A folder that can't be removed, for one because another
 * program holds it open, must not stand in the way of the user's work: it goes at the next start.
 */
export function pruneAfterSnapshot(created: SnapshotManifest, limits: PruningLimits, dataFolder?: string) {
  const removedSnapshots: string[] = [];
  const removedProtectedSnapshots: string[] = [];
  try {
    const chooseAutomatic = (folders: SnapshotFolder[]) => surplusAutomatic(folders, limits, created.id);
    removeFolders(chooseQuickly(chooseAutomatic, dataFolder), removedSnapshots);
    if (isOperational(created)) {
      const chooseOperational = (folders: SnapshotFolder[]) => surplusOperational(folders, limits, created.id);
      removeFolders(chooseQuickly(chooseOperational, dataFolder), removedProtectedSnapshots);
    }
  } catch (error) {
    console.error(createSafeErrorLog("snapshot_pruning", error));
  }
  return { removedSnapshots, removedProtectedSnapshots };
}

/**
 * To look at every snapshot at every change takes a while. So only what is to go is looked at; if anything about it has
 * changed, the choice is made anew.
 */
function chooseQuickly(choose: (folders: SnapshotFolder[]) => SnapshotFolder[], dataFolder?: string): SnapshotFolder[] {
  const surplus = choose(readSnapshotFolders(dataFolder, recallSnapshotFolder));
  const isUpToDate = surplus.every((folder) => readSnapshotFolder(folder.directoryPath) === folder);
  return isUpToDate ? surplus : choose(readSnapshotFolders(dataFolder));
}

function surplusAutomatic(
  folders: SnapshotFolder[],
  { maxAutomaticSnapshots, preserveSnapshotIds = [] }: PruningLimits,
  createdId?: string,
): SnapshotFolder[] {
  const limit = readLimit(maxAutomaticSnapshots, DEFAULT_AUTOMATIC_SNAPSHOT_LIMIT);
  const automatic = folders.filter(({ manifest }) => manifest.protected !== true);
  return oldestBeyond(limit, automatic, [createdId, ...preserveSnapshotIds]);
}

function surplusOperational(
  folders: SnapshotFolder[],
  { maxProtectedSnapshots, preserveSnapshotIds = [] }: PruningLimits,
  createdId?: string,
): SnapshotFolder[] {
  const limit = readLimit(maxProtectedSnapshots, DEFAULT_OPERATIONAL_PROTECTED_SNAPSHOT_LIMIT);
  const operational = folders.filter(({ manifest }) => isOperational(manifest));
  return oldestBeyond(limit, operational, [createdId, ...preserveSnapshotIds]);
}

function isOperational({ protected: isProtected, reason }: SnapshotManifest): boolean {
  return isProtected === true && ROTATABLE_PROTECTED_REASONS.includes(reason);
}

/** Spared snapshots count towards the limit; damaged ones don't and are never removed. */
function oldestBeyond(limit: number, folders: SnapshotFolder[], sparedIds: (string | undefined)[]): SnapshotFolder[] {
  if (folders.length <= limit) return [];
  const intact = folders.filter(isIntact);
  const surplus = Math.max(0, intact.length - limit);
  return intact.filter(({ manifest }) => !sparedIds.includes(manifest.id)).slice(0, surplus);
}

function readLimit(value: number | undefined, fallback: number): number {
  return Number.isInteger(value) ? Math.max(1, value as number) : fallback;
}

/** Adds each folder to `removed` once it is gone; the first that can't be removed ends it. */
function removeFolders(folders: SnapshotFolder[], removed: string[] = []): string[] {
  for (const { directoryPath } of folders) {
    removeSnapshotFolder(directoryPath);
    forgetSnapshotFolder(directoryPath);
    removed.push(directoryPath);
  }
  return removed;
}
