/** Where the stored files lie. The folder is fixed when the program loads. */

import path from "node:path";
import { getDataFolder, getLegacyConfigPath } from "./data-folder.ts";

export const DATA_FOLDER = getDataFolder();
export const CONFIG_PATH = path.join(DATA_FOLDER, "config.json");
export const LEGACY_CONFIG_PATH = getLegacyConfigPath();

export function getPaths(dataFolder: string = DATA_FOLDER) {
  return {
    dataFolder,
    configPath: path.join(dataFolder, "config.json"),
    tasksPath: path.join(dataFolder, "tasks.json"),
    backupPath: path.join(dataFolder, "config.backup.json"),
    backupHistoryFolder: path.join(dataFolder, "backups"),
  };
}

export function getTransactionsFolder(dataFolder: string): string {
  return path.join(dataFolder, "transactions");
}

const DAY_MS = 24 * 60 * 60 * 1000;

/**
 * By what copies are sorted when the oldest are to go. A time that is yet to come is from before the clock was set right:
 * taken at its word, that copy would stay, and every new one would go at once.
 */
export function getSortingTime(momentMs: number): number {
  return momentMs > Date.now() + DAY_MS ? 0 : momentMs;
}

/** A moment as it stands in the names of copies and snapshots. */
export function createTimestamp(date = new Date()): string {
  return date.toISOString().replace(/[:.]/g, "-");
}
