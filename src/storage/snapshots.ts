/** Copies of "config.json" and "tasks.json" from before each change, in folders of their own under "backups". */

import path from "node:path";
import {
  ensureFolder,
  parseJsonText,
  readJsonFile,
  serializeJson,
  verifyJsonFile,
  writeJsonAtomic,
  writeTextAtomic,
} from "./atomic-json.ts";
import { createTimestamp } from "./copies.ts";
import { disk } from "./disk.ts";
import { createIdentifier } from "./identifiers.ts";
import { getPaths } from "./paths.ts";
import { removeFolderIgnoringErrors, removeFolderWithRetries, runWithFilesystemRetries } from "./retries.ts";
import {
  compareFolders,
  isCopyIntact,
  isIntact,
  MANIFEST_FILE_NAME,
  readSnapshotFolders,
  rememberSnapshotFolder,
  SNAPSHOT_FILE_NAMES,
  type SnapshotFileName,
  type SnapshotFolder,
  type SnapshotManifest,
} from "./snapshot-folders.ts";
import { type PruningLimits, pruneAfterSnapshot } from "./snapshot-pruning.ts";
import { StoredText } from "./stored-text.ts";

export const INITIAL_TASKS_SNAPSHOT_REASON = "tasks_storage_initialized";
const PROTECTED_MIGRATION_REASON = "pre_v0_5_migration";

export interface UnifiedSnapshotEntry {
  directoryPath: string;
  manifest: SnapshotManifest;
  configPath: string;
  tasksPath: string;
}

export interface CreateSnapshotOptions extends PruningLimits {
  dataFolder: string;
  reason?: string;
  protected?: boolean;
  /** The texts to copy; without them, those of the data folder. A `StoredText` is known to be JSON. */
  configText?: string | StoredText;
  tasksText?: string | StoredText;
}

export interface CreatedSnapshot {
  directoryPath: string;
  manifest: SnapshotManifest;
  /** Folders that had to make room. */
  removedSnapshots: string[];
  removedProtectedSnapshots: string[];
}

/** Once it returns, the copies are proved and survive a power cut: a change may begin. */
export function createUnifiedSnapshot(options: CreateSnapshotOptions): CreatedSnapshot {
  const { dataFolder } = options;
  const { configPath, tasksPath, backupHistoryFolder } = getPaths(dataFolder);
  const texts = {
    "config.json": takeText(options.configText, configPath),
    "tasks.json": takeText(options.tasksText, tasksPath),
  };

  const { id, directoryPath } = nameSnapshot(backupHistoryFolder);
  ensureFolder(backupHistoryFolder);
  disk.makeFolder(directoryPath);
  let manifest: SnapshotManifest;
  try {
    const reason = String(options.reason || "automatic_snapshot").trim();
    manifest = writeSnapshot(directoryPath, { id, reason, protected: options.protected === true, texts });
    disk.flushFolder(backupHistoryFolder);
    for (const name of SNAPSHOT_FILE_NAMES) {
      verifyJsonFile(path.join(directoryPath, name), texts[name].bytes);
    }
    verifyJsonFile(path.join(directoryPath, MANIFEST_FILE_NAME), serializeJson(manifest));
    rememberSnapshotFolder(directoryPath, manifest);
  } catch (error) {
    removeFolderIgnoringErrors(directoryPath);
    throw error;
  }
  return { directoryPath, manifest, ...pruneAfterSnapshot(manifest, options, dataFolder) };
}

/** Every snapshot that holds both copies as they were written, oldest first. */
export function listUnifiedSnapshots({ dataFolder }: { dataFolder: string }): UnifiedSnapshotEntry[] {
  return readSnapshotFolders(dataFolder).filter(isIntact).map(describeSnapshot);
}

/** The newest of them with that reason and protection. */
export function findUnifiedSnapshot(options: {
  dataFolder: string;
  reason?: string;
  protected?: boolean;
}): UnifiedSnapshotEntry | null {
  const found = readSnapshotFolders(options.dataFolder)
    .filter(({ manifest }) => !options.reason || manifest.reason === options.reason)
    .filter(({ manifest }) => typeof options.protected !== "boolean" || manifest.protected === options.protected)
    .findLast(isIntact);
  return found ? describeSnapshot(found) : null;
}

/** The configuration from before its cards first got identifiers. It is kept for ever. */
export function findProtectedMigrationSnapshot({ dataFolder }: { dataFolder: string }) {
  const found = readSnapshotFolders(dataFolder)
    .filter(({ manifest }) => manifest.reason === PROTECTED_MIGRATION_REASON && manifest.protected === true)
    .sort(compareFolders)
    .find((folder) => isCopyIntact(folder, "config.json"));
  return found ? { directoryPath: found.directoryPath, manifest: found.manifest } : null;
}

/** Made at most once for a data folder. */
export function createProtectedMigrationSnapshot(configText: string, { dataFolder }: { dataFolder: string }) {
  parseJsonText(configText, "config.json");
  const { backupHistoryFolder } = getPaths(dataFolder);
  const existing = findProtectedMigrationSnapshot({ dataFolder });
  if (existing) {
    // It may be from a start that was killed before the name was on the disk.
    disk.flushFolder(backupHistoryFolder);
    return { created: false, ...existing };
  }
  // A start that finds half a snapshot in "backups" can't tell whether there were tasks, and would stay closed for ever.
  const unfinished = `${backupHistoryFolder}.tmp-migration`;
  if (disk.stat(unfinished)) removeFolderWithRetries(unfinished);
  ensureFolder(unfinished);
  ensureFolder(backupHistoryFolder);
  const { id, directoryPath } = nameSnapshot(backupHistoryFolder);
  const texts = { "config.json": new StoredText(configText) };
  const manifest = writeSnapshot(unfinished, { id, reason: PROTECTED_MIGRATION_REASON, protected: true, texts });
  runWithFilesystemRetries(() => disk.rename(unfinished, directoryPath));
  disk.flushFolder(backupHistoryFolder);
  return { created: true, directoryPath, manifest };
}

function nameSnapshot(backupHistoryFolder: string): { id: string; directoryPath: string } {
  const id = createIdentifier("backup");
  return { id, directoryPath: path.join(backupHistoryFolder, `${createTimestamp()}_${id}`) };
}

function takeText(text: string | StoredText | undefined, file: string): StoredText {
  if (text instanceof StoredText) return text;
  const taken = text ?? readJsonFile(file).text;
  parseJsonText(taken, path.basename(file));
  return new StoredText(taken);
}

/** The manifest comes last: until then the folder is no snapshot. It makes the names of the copies last with its own. */
function writeSnapshot(
  directoryPath: string,
  { id, reason, protected: isProtected, texts }: SnapshotContents,
): SnapshotManifest {
  const describeCopy = (name: SnapshotFileName) => {
    const text = texts[name];
    return text ? { included: true, checksum: text.checksum } : { included: false };
  };
  const files = { "config.json": describeCopy("config.json"), "tasks.json": describeCopy("tasks.json") };
  const createdAt = new Date().toISOString();
  const manifest: SnapshotManifest = { backupVersion: 1, id, createdAt, reason, protected: isProtected, files };
  for (const name of SNAPSHOT_FILE_NAMES) {
    const text = texts[name];
    if (text) writeTextAtomic(path.join(directoryPath, name), text.bytes, { transactionId: id, lasting: false });
  }
  writeJsonAtomic(path.join(directoryPath, MANIFEST_FILE_NAME), manifest, { transactionId: id });
  return manifest;
}

interface SnapshotContents extends Pick<SnapshotManifest, "id" | "reason" | "protected"> {
  texts: Partial<Record<SnapshotFileName, StoredText>>;
}

function describeSnapshot({ directoryPath, manifest }: SnapshotFolder): UnifiedSnapshotEntry {
  const configPath = path.join(directoryPath, "config.json");
  const tasksPath = path.join(directoryPath, "tasks.json");
  return { directoryPath, manifest, configPath, tasksPath };
}
