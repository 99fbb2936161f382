/** The snapshots that lie in "backups", and which of them are whole. */

import path from "node:path";
import { isPlainObject, ownMember } from "../../model/json.ts";
import { readJsonFile } from "./atomic-json.ts";
import { type DiskStat, disk } from "./disk.ts";
import { getPaths } from "./paths.ts";
import { readStoredText } from "./stored-text.ts";

export const MANIFEST_FILE_NAME = "manifest.json";
export const SNAPSHOT_FILE_NAMES = ["config.json", "tasks.json"] as const;
const FILE_NAMES = [MANIFEST_FILE_NAME, ...SNAPSHOT_FILE_NAMES];
export type SnapshotFileName = (typeof SNAPSHOT_FILE_NAMES)[number];

export interface SnapshotManifest {
  backupVersion: 1;
  id: string;
  createdAt: string;
  reason: string;
  protected: boolean;
  files: Record<SnapshotFileName, { included: boolean; checksum?: string }>;
}

export interface SnapshotFolder {
  directoryPath: string;
  manifest: SnapshotManifest;
  /** When the snapshot was made; 0, the oldest, when the manifest's time can't be read. */
  createdAtMs: number;
  /** Its files as they were when this was found out, and when they were last seen like that. */
  files: FolderFiles;
  seenAtMs: number;
  /** Whether a copy still holds what the manifest says; looked up when first asked. */
  intact: Partial<Record<SnapshotFileName, boolean>>;
}

type FolderFiles = (DiskStat | null)[];

/** What is known of each folder: to read and hash all of them at every change would take longer than the change. */
const remembered = new Map<string, SnapshotFolder>();

/**
 * Oldest first, damaged ones included. Folders without a readable manifest are nobody's business here. What was seen
 * less than `maxAgeMs` ago is not looked at again.
 */
export function readSnapshotFolders(dataFolder?: string, maxAgeMs = 0): SnapshotFolder[] {
  const { backupHistoryFolder } = getPaths(dataFolder);
  if (!disk.stat(backupHistoryFolder)) return [];
  return disk
    .list(backupHistoryFolder)
    .filter((entry) => entry.isFolder)
    .flatMap((entry) => readSnapshotFolder(path.join(backupHistoryFolder, entry.name), maxAgeMs) ?? [])
    .sort((a, b) => a.createdAtMs - b.createdAtMs || compareFolders(a, b));
}

export function compareFolders(a: SnapshotFolder, b: SnapshotFolder): number {
  return a.directoryPath < b.directoryPath ? -1 : 1;
}

export function isIntact(folder: SnapshotFolder): boolean {
  return SNAPSHOT_FILE_NAMES.every((name) => isCopyIntact(folder, name));
}

export function isCopyIntact(folder: SnapshotFolder, name: SnapshotFileName): boolean {
  try {
    folder.intact[name] ??= verifySnapshotFile(folder, name);
    return folder.intact[name];
  } catch {
    // Held by another program, for one: the next look may find out.
    return false;
  }
}

/** Takes note of a snapshot whose copies have just been proved. */
export function rememberSnapshotFolder(directoryPath: string, manifest: SnapshotManifest): void {
  const intact = { "config.json": true, "tasks.json": true };
  remember(directoryPath, manifest, lookAtFiles(directoryPath), intact);
}

export function forgetSnapshotFolder(directoryPath: string): void {
  remembered.delete(directoryPath);
}

/** Changes with any file of the folder. */
export function stampOf(directoryPath: string): string {
  return lookAtFiles(directoryPath)
    .map((file) => (file ? `${file.size} ${file.modifiedMs} ${file.changedMs} ${file.inode}` : ""))
    .join("|");
}

/** The same object as before while nothing in the folder has changed. */
export function readSnapshotFolder(directoryPath: string, maxAgeMs = 0): SnapshotFolder | null {
  const known = remembered.get(directoryPath);
  if (known && performance.now() - known.seenAtMs < maxAgeMs) return known;
  const files = lookAtFiles(directoryPath);
  if (known?.files.every((file, index) => isSameFile(file, files[index]))) {
    known.seenAtMs = performance.now();
    return known;
  }
  const manifest = readSnapshotManifest(directoryPath);
  return manifest && remember(directoryPath, manifest, files, {});
}

function remember(
  directoryPath: string,
  manifest: SnapshotManifest,
  files: FolderFiles,
  intact: SnapshotFolder["intact"],
): SnapshotFolder {
  const createdAtMs = Date.parse(String(manifest.createdAt)) || 0;
  const folder = { directoryPath, manifest, createdAtMs, files, seenAtMs: performance.now(), intact };
  remembered.set(directoryPath, folder);
  return folder;
}

function lookAtFiles(directoryPath: string): FolderFiles {
  return FILE_NAMES.map((name) => disk.stat(directoryPath + path.sep + name));
}

function isSameFile(left: DiskStat | null | undefined, right: DiskStat | null | undefined): boolean {
  if (!left || !right) return left === right;
  return (
    left.size === right.size &&
    left.modifiedMs === right.modifiedMs &&
    left.changedMs === right.changedMs &&
    left.inode === right.inode
  );
}

function readSnapshotManifest(directoryPath: string): SnapshotManifest | null {
  try {
    const { value } = readJsonFile(path.join(directoryPath, MANIFEST_FILE_NAME));
    return isPlainObject(value) ? (value as unknown as SnapshotManifest) : null;
  } catch {
    return null;
  }
}

/** The checksum is enough: only a text that had been parsed ever got one. */
function verifySnapshotFile({ directoryPath, manifest }: SnapshotFolder, name: SnapshotFileName): boolean {
  const files: unknown = manifest.files;
  const file = isPlainObject(files) ? ownMember(files, name) : null;
  if (!isPlainObject(file) || file.included !== true) return false;
  const stored = readStoredText(path.join(directoryPath, name));
  return stored !== null && stored.checksum === file.checksum;
}
