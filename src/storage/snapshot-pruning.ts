import { createSafeErrorLog } from "./public-error.ts";
import { areSnapshotsUnderCheck } from "./snapshot-check.ts";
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

/** Unprotected snapshots, and the protected ones that routine operations make. */
type PrunedKind = "automatic" | "operational";

/** Removes the oldest unprotected snapshots and returns their folders. */
export function rotateAutomaticSnapshots({
  dataFolder,
  ...limits
}: { dataFolder?: string } & Pick<PruningLimits, "maxAutomaticSnapshots"> = {}): string[] {
  return removeFolders(findSurplus("automatic", readSnapshotFolders(dataFolder), limits));
}

/** The same for the protected ones that routine operations make. */
export function rotateOperationalProtectedSnapshots({
  dataFolder,
  ...limits
}: { dataFolder?: string } & Omit<PruningLimits, "maxAutomaticSnapshots"> = {}): string[] {
  return removeFolders(findSurplus("operational", readSnapshotFolders(dataFolder), limits));
}

/**
 * Makes room after a new snapshot, which itself always stays. A folder that can't be removed, for one because another
 * program holds it open, must not stand in the way of the user's work: it goes at the next start.
 */
export function pruneAfterSnapshot(created: SnapshotManifest, limits: PruningLimits, dataFolder?: string) {
  const removedSnapshots: string[] = [];
  const removedProtectedSnapshots: string[] = [];
  // The next snapshot makes room for both.
  if (areSnapshotsUnderCheck(dataFolder)) return { removedSnapshots, removedProtectedSnapshots };
  const spared = { ...limits, preserveSnapshotIds: [created.id, ...(limits.preserveSnapshotIds ?? [])] };
  try {
    removeFolders(findSurplusQuickly("automatic", spared, dataFolder), removedSnapshots);
    if (kindOf(created) === "operational") {
      removeFolders(findSurplusQuickly("operational", spared, dataFolder), removedProtectedSnapshots);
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
function findSurplusQuickly(kind: PrunedKind, limits: PruningLimits, dataFolder?: string): SnapshotFolder[] {
  const surplus = findSurplus(kind, readSnapshotFolders(dataFolder, recallSnapshotFolder), limits);
  const isUpToDate = surplus.every((folder) => readSnapshotFolder(folder.directoryPath) === folder);
  return isUpToDate ? surplus : findSurplus(kind, readSnapshotFolders(dataFolder), limits);
}

/** The oldest beyond the limit. Spared snapshots count towards it; damaged ones don't and are never removed. */
function findSurplus(kind: PrunedKind, folders: SnapshotFolder[], limits: PruningLimits): SnapshotFolder[] {
  const { maxAutomaticSnapshots, maxProtectedSnapshots, preserveSnapshotIds = [] } = limits;
  const limit =
    kind === "automatic"
      ? readLimit(maxAutomaticSnapshots, DEFAULT_AUTOMATIC_SNAPSHOT_LIMIT)
      : readLimit(maxProtectedSnapshots, DEFAULT_OPERATIONAL_PROTECTED_SNAPSHOT_LIMIT);
  const ofKind = folders.filter(({ manifest }) => kindOf(manifest) === kind);
  if (ofKind.length <= limit) return [];
  const intact = ofKind.filter(isIntact);
  const surplus = Math.max(0, intact.length - limit);
  return intact.filter(({ manifest }) => !preserveSnapshotIds.includes(manifest.id)).slice(0, surplus);
}

function kindOf({ protected: isProtected, reason }: SnapshotManifest): PrunedKind | null {
  if (isProtected !== true) return "automatic";
  return ROTATABLE_PROTECTED_REASONS.includes(reason) ? "operational" : null;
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
