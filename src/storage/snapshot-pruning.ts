import { isStubborn, readLimit, removeCopies } from "./copies.ts";
import { createSafeErrorLog } from "./public-error.ts";
import { type RetryOptions, removeFolderWithRetries } from "./retries.ts";
import {
  forgetSnapshotFolder,
  idInFolderName,
  isIntact,
  readSnapshotFolders,
  type SnapshotFolder,
  type SnapshotManifest,
} from "./snapshot-folders.ts";

export const DEFAULT_AUTOMATIC_SNAPSHOT_LIMIT = 50;
const DEFAULT_OPERATIONAL_PROTECTED_SNAPSHOT_LIMIT = 10;
/** Protected snapshots with these reasons are pruned too, other protected ones never. */
const ROTATABLE_PROTECTED_REASONS: readonly string[] = [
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

/** Removes the oldest of the protected snapshots that routine operations make, and returns their folders. */
export function rotateOperationalProtectedSnapshots({
  dataFolder,
  ...limits
}: { dataFolder: string } & Omit<PruningLimits, "maxAutomaticSnapshots">): string[] {
  return removeFolders(findSurplus("operational", limits, dataFolder));
}

/** Makes room after a new snapshot, which itself always stays. */
export function pruneAfterSnapshot(created: SnapshotManifest, limits: PruningLimits, dataFolder: string) {
  const spared = { ...limits, preserveSnapshotIds: [created.id, ...(limits.preserveSnapshotIds ?? [])] };
  return {
    removedSnapshots: makeRoom("automatic", spared, dataFolder),
    removedProtectedSnapshots: kindOf(created) === "operational" ? makeRoom("operational", spared, dataFolder) : [],
  };
}

/** A copy that can't be removed must not stand in the way of the user's work: it goes at a later start. */
function makeRoom(kind: PrunedKind, limits: PruningLimits, dataFolder: string): string[] {
  const removed: string[] = [];
  try {
    removeFolders(findSurplus(kind, limits, dataFolder), removed);
  } catch (error) {
    console.error(createSafeErrorLog("snapshot_pruning", error));
  }
  return removed;
}

/**
 * The oldest beyond the limit. Spared snapshots count towards it. Damaged ones are never removed, nor are the user's own
 * copies and what would not go before. Only what would go next is read: to read all of them takes longer than a change.
 */
function findSurplus(kind: PrunedKind, limits: PruningLimits, dataFolder: string): SnapshotFolder[] {
  const { maxAutomaticSnapshots, maxProtectedSnapshots, preserveSnapshotIds = [] } = limits;
  const limit =
    kind === "automatic"
      ? readLimit(maxAutomaticSnapshots, DEFAULT_AUTOMATIC_SNAPSHOT_LIMIT)
      : readLimit(maxProtectedSnapshots, DEFAULT_OPERATIONAL_PROTECTED_SNAPSHOT_LIMIT);
  const candidates = readSnapshotFolders(dataFolder).filter(
    ({ directoryPath, manifest }) =>
      kindOf(manifest) === kind && idInFolderName(directoryPath) === manifest.id && !isStubborn(directoryPath),
  );
  const surplus: SnapshotFolder[] = [];
  let count = candidates.length;
  for (const folder of candidates) {
    if (count <= limit) break;
    if (preserveSnapshotIds.includes(folder.manifest.id)) continue;
    if (isIntact(folder)) surplus.push(folder);
    count -= 1;
  }
  return surplus;
}

function kindOf({ protected: isProtected, reason }: SnapshotManifest): PrunedKind | null {
  if (isProtected !== true) return "automatic";
  return ROTATABLE_PROTECTED_REASONS.includes(reason) ? "operational" : null;
}

function removeFolders(folders: SnapshotFolder[], removed?: string[]): string[] {
  const paths = folders.map(({ directoryPath }) => directoryPath);
  const remove = (directoryPath: string, retry?: RetryOptions) => {
    removeFolderWithRetries(directoryPath, retry);
    forgetSnapshotFolder(directoryPath);
  };
  return removeCopies(paths, remove, removed);
}
