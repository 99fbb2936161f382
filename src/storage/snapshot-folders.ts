/** The snapshots that lie in "backups", and which of them are whole. */

import { isUtf8 } from "node:buffer";
import path from "node:path";
import { isPlainObject, ownMember, toText } from "../../model/json.ts";
import { getSortingTime } from "./copies.ts";
import { disk, listFolder, stampOf } from "./disk.ts";
import { getPaths } from "./paths.ts";
import { StoredText } from "./stored-text.ts";

export const MANIFEST_FILE_NAME = "manifest.json";
export const SNAPSHOT_FILE_NAMES = ["config.json", "tasks.json"] as const;
const FILE_NAMES = [MANIFEST_FILE_NAME, ...SNAPSHOT_FILE_NAMES];
/** What the program calls a snapshot's folder. One of any other name is the user's own copy. */
const OWN_FOLDER_NAME = /^\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z_(backup_[0-9a-f]{32})$/;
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
  /** Of the manifest as it was read. */
  stamp: string;
  /** Whether a copy held what the manifest says, and the copy's own stamp then; looked up when first asked. */
  verdicts: Partial<Record<SnapshotFileName, { stamp: string; isIntact: boolean }>>;
}

/** What is known of each folder: to read and hash all of them at every change would take longer than the change. */
const remembered = new Map<string, SnapshotFolder>();

/** Oldest first, damaged ones included. Folders without a readable manifest are nobody's business here. */
export function readSnapshotFolders(dataFolder: string): SnapshotFolder[] {
  const { backupHistoryFolder } = getPaths(dataFolder);
  return listFolder(backupHistoryFolder)
    .filter((entry) => entry.isFolder)
    .flatMap((entry) => readSnapshotFolder(path.join(backupHistoryFolder, entry.name)) ?? [])
    .sort((a, b) => getSortingTime(a.createdAtMs) - getSortingTime(b.createdAtMs) || compareFolders(a, b));
}

export function compareFolders(a: SnapshotFolder, b: SnapshotFolder): number {
  return a.directoryPath < b.directoryPath ? -1 : 1;
}

/** The snapshot's identifier; null for a folder that the program has not named. */
export function idInFolderName(directoryPath: string): string | null {
  return OWN_FOLDER_NAME.exec(path.basename(directoryPath))?.[1] ?? null;
}

export function isIntact(folder: SnapshotFolder): boolean {
  return SNAPSHOT_FILE_NAMES.every((name) => isCopyIntact(folder, name));
}

export function isCopyIntact(folder: SnapshotFolder, name: SnapshotFileName): boolean {
  const stamp = readStamp(path.join(folder.directoryPath, name));
  const known = folder.verdicts[name];
  if (known?.stamp === stamp) return known.isIntact;
  try {
    const isIntact = verifySnapshotFile(folder, name);
    folder.verdicts[name] = { stamp, isIntact };
    return isIntact;
  } catch {
    // Held by another program, for one: the next look may find out.
    return false;
  }
}

/** Takes note of a snapshot whose copies have just been proved. */
export function rememberSnapshotFolder(directoryPath: string, manifest: SnapshotManifest): void {
  const prove = (name: SnapshotFileName) => ({ stamp: readStamp(path.join(directoryPath, name)), isIntact: true });
  const verdicts = { "config.json": prove("config.json"), "tasks.json": prove("tasks.json") };
  remember(directoryPath, manifest, readStamp(path.join(directoryPath, MANIFEST_FILE_NAME)), verdicts);
}

export function forgetSnapshotFolder(directoryPath: string): void {
  remembered.delete(directoryPath);
}

/** Another one as soon as any file of the folder is. */
export function readFolderStamp(directoryPath: string): string {
  return FILE_NAMES.map((name) => readStamp(path.join(directoryPath, name))).join();
}

/** One folder that may not be looked into, as after a move from another computer, must not close the whole program. */
function readStamp(file: string): string {
  try {
    return stampOf(disk.stat(file));
  } catch {
    return "closed";
  }
}

/** The same object as before while the manifest has not changed. */
function readSnapshotFolder(directoryPath: string): SnapshotFolder | null {
  const known = remembered.get(directoryPath);
  const stamp = readStamp(path.join(directoryPath, MANIFEST_FILE_NAME));
  if (known?.stamp === stamp) return known;
  const manifest = readSnapshotManifest(directoryPath);
  return manifest && remember(directoryPath, manifest, stamp, {});
}

function remember(
  directoryPath: string,
  manifest: SnapshotManifest,
  stamp: string,
  verdicts: SnapshotFolder["verdicts"],
): SnapshotFolder {
  const createdAtMs = Date.parse(toText(manifest.createdAt)) || 0;
  const folder = { directoryPath, manifest, createdAtMs, stamp, verdicts };
  remembered.set(directoryPath, folder);
  return folder;
}

function readSnapshotManifest(directoryPath: string): SnapshotManifest | null {
  try {
    const manifest: unknown = JSON.parse(readNow(path.join(directoryPath, MANIFEST_FILE_NAME)).text);
    return isPlainObject(manifest) ? (manifest as unknown as SnapshotManifest) : null;
  } catch {
    return null;
  }
}

/** Only a text that had been parsed ever got a checksum, so there is no need to parse it again. */
function verifySnapshotFile({ directoryPath, manifest }: SnapshotFolder, name: SnapshotFileName): boolean {
  const files: unknown = manifest.files;
  const file = isPlainObject(files) ? ownMember(files, name) : null;
  if (!isPlainObject(file) || file.included !== true) return false;
  const { bytes, checksum } = readNow(path.join(directoryPath, name));
  return checksum === file.checksum && isUtf8(bytes);
}

/** One that is held by another program is left out. To wait for each would stop every change for half a minute. */
function readNow(file: string): StoredText {
  return new StoredText(disk.read(file));
}
