/** Where the stored files lie. The folder is fixed when the program loads. */

import path from "node:path";
import { getDataFolder, getLegacyConfigPath } from "./data-folder.ts";

export const DATA_FOLDER = getDataFolder();
export const LEGACY_CONFIG_PATH = getLegacyConfigPath();

export function getPaths(dataFolder: string) {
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
