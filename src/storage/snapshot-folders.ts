/** The snapshots that lie in "backups", and which of them are whole. */

import { createHash } from "node:crypto";
import path from "node:path";
import { isPlainObject, ownMember } from "../../model/json.ts";
import { readJsonFile } from "./atomic-json.ts";
import { getPaths } from "./config-history.ts";
import { disk } from "./disk.ts";

export const MANIFEST_FILE_NAME = "manifest.json";
export const SNAPSHOT_FILE_NAMES = ["config.json", "tasks.json"] as const;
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
  /** Changes with any file of the folder. */
  stamp: string;
  /** Whether a copy still holds what the manifest says; looked up when first asked. */
  intact: Partial<Record<SnapshotFileName, boolean>>;
}

/** What is known of each folder: to read and hash all of them at every change would take longer than the change. */
const remembered = new Map<string, SnapshotFolder>();

/** Oldest first, damaged ones included. Folders without a readable manifest are nobody's business here. */
export function readSnapshotFolders(dataFolder?: string): SnapshotFolder[] {
  const { backupHistoryFolder } = getPaths(dataFolder);
  if (!disk.stat(backupHistoryFolder)) return [];
  return disk
    .list(backupHistoryFolder)
    .filter((entry) => entry.isFolder)
    .flatMap((entry) => readSnapshotFolder(path.join(backupHistoryFolder, entry.name)) ?? [])
    .sort((a, b) => createdAtMs(a) - createdAtMs(b) || compareFolders(a, b));
}

export function compareFolders(a: SnapshotFolder, b: SnapshotFolder): number {
  return a.directoryPath < b.directoryPath ? -1 : 1;
}

export function isIntact(folder: SnapshotFolder): boolean {
  return SNAPSHOT_FILE_NAMES.every((name) => isCopyIntact(folder, name));
}

export function isCopyIntact(folder: SnapshotFolder, name: SnapshotFileName): boolean {
  folder.intact[name] ??= verifySnapshotFile(folder, name);
  return folder.intact[name];
}

/** Takes note of a snapshot whose copies have just been proved. */
export function rememberSnapshotFolder(directoryPath: string, manifest: SnapshotManifest): void {
  const intact = { "config.json": true, "tasks.json": true };
  remembered.set(directoryPath, { directoryPath, manifest, stamp: stampOf(directoryPath), intact });
}

export function forgetSnapshotFolder(directoryPath: string): void {
  remembered.delete(directoryPath);
}

function readSnapshotFolder(directoryPath: string): SnapshotFolder | null {
  const stamp = stampOf(directoryPath);
  const known = remembered.get(directoryPath);
  if (known?.stamp === stamp) return known;
  const manifest = readSnapshotManifest(directoryPath);
  if (!manifest) return null;
  const folder = { directoryPath, manifest, stamp, intact: {} };
  remembered.set(directoryPath, folder);
  return folder;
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
  try {
    const contents = disk.read(path.join(directoryPath, name));
    return createHash("sha256").update(contents).digest("hex") === file.checksum;
  } catch {
    return false;
  }
}

export function stampOf(directoryPath: string): string {
  return [MANIFEST_FILE_NAME, ...SNAPSHOT_FILE_NAMES]
    .map((name) => {
      const stat = disk.stat(path.join(directoryPath, name));
      return stat ? `${stat.size} ${stat.modifiedMs} ${stat.changedMs} ${stat.inode}` : "";
    })
    .join("|");
}

/** A time that can't be read counts as the oldest. */
function createdAtMs({ manifest }: SnapshotFolder): number {
  return Date.parse(String(manifest.createdAt)) || 0;
}
