/** Copies of "config.json" from before each save: the latest beside it, and a history in "backups". */

import path from "node:path";
import { isJson, readTextIfExists, writeTextAtomic } from "../storage/atomic-json.ts";
import { createTimestamp, getSortingTime, isStubborn, readLimit, removeCopies } from "../storage/copies.ts";
import { type DiskStat, disk, listFolder, stampOf } from "../storage/disk.ts";
import { getPaths } from "../storage/paths.ts";
import { removeFileWithRetries } from "../storage/retries.ts";
import { StoredText } from "../storage/stored-text.ts";

const DEFAULT_LEGACY_CONFIG_HISTORY_LIMIT = 30;

export interface LegacyConfigHistoryEntry {
  filePath: string;
  fileName: string;
  modifiedAtMs: number;
  checksum: string | null;
  /** False for a copy that can't be read or isn't JSON: it stays for ever and counts nowhere. */
  valid: boolean;
}

interface HistoryOptions {
  dataFolder: string;
  maxHistoryFiles?: number;
}

/** The part between is the time of the copy, unless somebody else has made it. */
export const HISTORY_COPY_NAME = /^config\.(.+)\.backup\.json$/s;

/** What each copy was found to hold, by path. A copy is written once, so name, size and times tell it apart. */
const rememberedChecksums = new Map<string, { stamp: string; checksum: string | null }>();

/** Keeps the text that a save is about to replace, and returns its history copy. The save prunes once it is done. */
export function backupConfig(stored: StoredText, { dataFolder }: HistoryOptions): string {
  const { backupPath } = getPaths(dataFolder);
  // The history copy alone must outlast a power cut before "config.json" changes. The new name of the latest copy
  // lasts with that of "config.json", which its writer flushes.
  writeTextAtomic(backupPath, stored.bytes, { transactionId: `backup_${Date.now()}`, lasting: false });
  return addHistoryCopy(stored, { dataFolder });
}

/** Leaves the latest copy beside "config.json" as it is, and returns the new one. */
export function addHistoryCopy(stored: StoredText, { dataFolder }: HistoryOptions): string {
  const { backupHistoryFolder } = getPaths(dataFolder);
  const historyPath = freeHistoryPath(backupHistoryFolder);
  writeTextAtomic(historyPath, stored.bytes, { transactionId: `history_${Date.now()}` });
  const stat = disk.stat(historyPath);
  if (stat) rememberedChecksums.set(historyPath, { stamp: stampOf(stat), checksum: stored.checksum });
  return historyPath;
}

/** The history copies, oldest first. */
export function listLegacyConfigHistory({ dataFolder }: HistoryOptions): LegacyConfigHistoryEntry[] {
  const { backupHistoryFolder } = getPaths(dataFolder);
  return listFolder(backupHistoryFolder)
    .filter((entry) => entry.isFile && HISTORY_COPY_NAME.test(entry.name))
    .flatMap(({ name: fileName }) => {
      const filePath = path.join(backupHistoryFolder, fileName);
      const stat = disk.stat(filePath);
      if (!stat) return [];
      const checksum = checksumOfCopy(filePath, stat);
      return [{ filePath, fileName, modifiedAtMs: stat.modifiedMs, checksum, valid: checksum !== null }];
    })
    .sort(
      (a, b) => getSortingTime(a.modifiedAtMs) - getSortingTime(b.modifiedAtMs) || (a.fileName < b.fileName ? -1 : 1),
    );
}

/** Keeps the newest copy of each content, and of these the newest ones up to the limit. */
export function rotateLegacyConfigHistory({ dataFolder, maxHistoryFiles }: HistoryOptions) {
  const limit = readLimit(maxHistoryFiles, DEFAULT_LEGACY_CONFIG_HISTORY_LIMIT);
  const entries = listLegacyConfigHistory({ dataFolder });
  const candidates = entries.filter(({ valid, filePath }) => valid && !isStubborn(filePath));
  const newestOfEach = new Map<string | null, string>();
  const removedDuplicates: string[] = [];
  for (const { filePath, checksum } of candidates.reverse()) {
    if (newestOfEach.has(checksum)) removedDuplicates.push(filePath);
    else newestOfEach.set(checksum, filePath);
  }
  const removedOverflow = [...newestOfEach.values()].slice(limit);

  removeCopies([...removedDuplicates, ...removedOverflow], (filePath, retry) => {
    removeFileWithRetries(filePath, retry);
    rememberedChecksums.delete(filePath);
  });
  const preservedInvalid = entries.filter((entry) => !entry.valid).map((entry) => entry.filePath);
  return { removedDuplicates, removedOverflow, preservedInvalid };
}

export function hasBackupConfig({ dataFolder }: HistoryOptions): boolean {
  return (readTextIfExists(getPaths(dataFolder).backupPath) ?? "").trim() !== "";
}

/** Two saves within a millisecond must not share one copy. */
function freeHistoryPath(folder: string): string {
  for (let moment = Date.now(); ; moment += 1) {
    const historyPath = path.join(folder, `config.${createTimestamp(new Date(moment))}.backup.json`);
    if (!disk.stat(historyPath)) return historyPath;
  }
}

/** Null when the copy can't be read or isn't JSON. */
function checksumOfCopy(filePath: string, stat: DiskStat): string | null {
  const stamp = stampOf(stat);
  const remembered = rememberedChecksums.get(filePath);
  if (remembered?.stamp === stamp) return remembered.checksum;

  let stored: StoredText;
  try {
    stored = new StoredText(disk.read(filePath));
  } catch {
    return null;
  }
  const checksum = isJson(stored.text) ? stored.checksum : null;
  rememberedChecksums.set(filePath, { stamp, checksum });
  return checksum;
}
