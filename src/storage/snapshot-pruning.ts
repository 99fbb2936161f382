import path from "node:path";
import type { RetryOptions } from "./atomic-json.ts";
import { isStubborn, removeCopies } from "./copy-removal.ts";
import { DATA_FOLDER } from "./paths.ts";
import { createSafeErrorLog } from "./public-error.ts";
import {
  forgetSnapshotFolder,
  idInFolderName,
  isIntact,
  isKnownIntact,
  readSnapshotFolder,
  readSnapshotFolders,
  recallSnapshotFolder,
  type SnapshotFolder,
  type SnapshotManifest,
} from "./snapshot-folders.ts";
import { removeSnapshotFolder } from "./unfinished-copies.ts";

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

/** Data folders whose snapshots are being read one at a time. Until that ends, only those known to be whole count. */
export const foldersUnderCheck = new Set<string>();

/** Removes the oldest of the protected snapshots that routine operations make, and returns their folders. */
export function rotateOperationalProtectedSnapshots({
  dataFolder,
  ...limits
}: { dataFolder?: string } & Omit<PruningLimits, "maxAutomaticSnapshots"> = {}): string[] {
  return removeFolders(findSurplus("operational", readSnapshotFolders(dataFolder), limits));
}

/** Makes room after a new snapshot, which itself always stays. */
export function pruneAfterSnapshot(created: SnapshotManifest, limits: PruningLimits, dataFolder?: string) {
  const spared = { ...limits, preserveSnapshotIds: [created.id, ...(limits.preserveSnapshotIds ?? [])] };
  return {
    removedSnapshots: makeRoom("automatic", spared, dataFolder),
    removedProtectedSnapshots: kindOf(created) === "operational" ? makeRoom("operational", spared, dataFolder) : [],
  };
}

/** A copy that can't be removed must not stand in the way of the user's work: it goes at a later start. */
export function makeRoom(kind: PrunedKind, limits: PruningLimits = {}, dataFolder = DATA_FOLDER): string[] {
  const removed: string[] = [];
  const judge = foldersUnderCheck.has(path.resolve(dataFolder)) ? isKnownIntact : isIntact;
  try {
    removeFolders(findSurplusQuickly(kind, limits, dataFolder, judge), removed);
  } catch (error) {
    console.error(createSafeErrorLog("snapshot_pruning", error));
  }
  return removed;
}

/**
 * To look at every snapshot at every change takes a while. So only what is to go is looked at; if anything about it has
 * changed, the choice is made anew.
 */
function findSurplusQuickly(
  kind: PrunedKind,
  limits: PruningLimits,
  dataFolder: string,
  judge: typeof isIntact,
): SnapshotFolder[] {
  const surplus = findSurplus(kind, readSnapshotFolders(dataFolder, recallSnapshotFolder), limits, judge);
  const isUpToDate = surplus.every((folder) => readSnapshotFolder(folder.directoryPath) === folder);
  return isUpToDate ? surplus : findSurplus(kind, readSnapshotFolders(dataFolder), limits, judge);
}

/**
 * The oldest beyond the limit. Spared snapshots count towards it. Damaged ones don't and are never removed, nor are the
 * user's own copies and what would not go before.
 */
function findSurplus(
  kind: PrunedKind,
  folders: SnapshotFolder[],
  limits: PruningLimits,
  judge = isIntact,
): SnapshotFolder[] {
  const { maxAutomaticSnapshots, maxProtectedSnapshots, preserveSnapshotIds = [] } = limits;
  const limit =
    kind === "automatic"
      ? readLimit(maxAutomaticSnapshots, DEFAULT_AUTOMATIC_SNAPSHOT_LIMIT)
      : readLimit(maxProtectedSnapshots, DEFAULT_OPERATIONAL_PROTECTED_SNAPSHOT_LIMIT);
  const candidates = folders.filter(
    ({ directoryPath, manifest }) =>
      kindOf(manifest) === kind && idInFolderName(directoryPath) === manifest.id && !isStubborn(directoryPath),
  );
  if (candidates.length <= limit) return [];
  const intact = candidates.filter(judge);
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

function removeFolders(folders: SnapshotFolder[], removed?: string[]): string[] {
  const paths = folders.map(({ directoryPath }) => directoryPath);
  const remove = (directoryPath: string, retry?: RetryOptions) => {
    removeSnapshotFolder(directoryPath, retry);
    forgetSnapshotFolder(directoryPath);
  };
  return removeCopies(paths, remove, removed);
}
