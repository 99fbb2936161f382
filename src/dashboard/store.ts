/** The dashboard configuration, "config.json": every read and every save starts from the file. */

import type { CardRecord, DashboardConfig, LinkRecord } from "../../model/dashboard.ts";
import { RECOVERY_GATE_STATES } from "../../model/health.ts";
import { cloneJson } from "../../model/json.ts";
import { recoveryGate } from "../gate/gate.ts";
import { ensureFolder, verifyJsonFile, writeTextAtomic } from "../storage/atomic-json.ts";
import { DATA_FOLDER, getPaths } from "../storage/paths.ts";
import { createSafeErrorLog } from "../storage/public-error.ts";
import { type StoredText, serializeDocument } from "../storage/stored-text.ts";
import { getDataWriteQueue } from "../storage/write-queue.ts";
import {
  assertJson,
  type ConfigFile,
  getCheckedConfig,
  isBlank,
  readConfigFile,
  rememberConfig,
} from "./config-file.ts";
import { backupConfig, rotateLegacyConfigHistory } from "./history.ts";
import { assertProjectCatalogUnchanged, createConfigError, prepareConfigForSave } from "./save-rules.ts";

export interface StoredConfig {
  config: DashboardConfig;
  /** Of the stored text: tells whether the file is still the one that somebody has seen. */
  checksum: string;
}

export interface SaveOptions {
  /** The checksum of the text that the incoming document was built on; any text when absent. */
  expectedChecksum?: string;
  dataFolder?: string;
}

export function readConfig(): DashboardConfig {
  return readStoredConfig().config;
}

export function readStoredConfig(): StoredConfig {
  const file = readConfigFile(getPaths(DATA_FOLDER).configPath);
  if (file === null) {
    const message = "config.json отсутствует. Запустите Recovery Center или startup orchestration.";
    throw createConfigError(message, "CONFIG_MISSING", null, 503);
  }
  if (isBlank(file)) {
    const message = "config.json пуст и не может быть автоматически заменён.";
    throw createConfigError(message, "CONFIG_EMPTY", null, 503);
  }
  return { config: cloneJson(getCheckedConfig(file)), checksum: file.stored.checksum };
}

/** Raises at once what the gate or the queue refuses; the rest comes with the result. */
export function saveConfigQueued(incoming: unknown, options: SaveOptions = {}): Promise<StoredConfig> {
  recoveryGate.assertNormalMutationAllowed("config_save");
  const queue = getDataWriteQueue(options.dataFolder ?? DATA_FOLDER);
  const save = () => {
    // A change before this one may have left both files to the next start, which must find them untouched.
    const { primaryState } = recoveryGate.getSnapshot();
    if (primaryState === RECOVERY_GATE_STATES.TRANSACTION_RECOVERY_REQUIRED) {
      recoveryGate.assertNormalMutationAllowed("config_save");
    }
    return executeSaveConfig(incoming, options);
  };
  return queue.enqueue(save, { type: "config_save" });
}

/** The whole save, run inside the queue. A refusal leaves every file as it was. */
export function executeSaveConfig(incoming: unknown, options: SaveOptions = {}): StoredConfig {
  const { expectedChecksum, dataFolder = DATA_FOLDER } = options;
  ensureFolder(dataFolder);
  const file = readConfigFile(getPaths(dataFolder).configPath);
  const previous = file && !isBlank(file) ? file : null;
  if (previous) assertJson(previous);
  if (expectedChecksum !== undefined) assertStillStored(expectedChecksum, previous?.stored.checksum ?? null);

  const next = prepareConfigForSave(incoming, previous && (() => getCheckedConfig(previous)));
  if (previous) {
    assertProjectCatalogUnchanged(getCheckedConfig(previous), next);
    if (!showsOnlyAnotherWorkspace(previous, next)) backupConfig(previous.stored, { dataFolder });
  }
  try {
    return { config: next, checksum: writeConfigAtomic(next, dataFolder).checksum };
  } finally {
    // Also after a failure, or repeated attempts would pile up copies on a disk that is full.
    if (previous) pruneHistory(dataFolder);
  }
}

/** To look at another workspace is nothing that anybody would take back, and must not push out the copies of real changes. */
function showsOnlyAnotherWorkspace(previous: ConfigFile, next: DashboardConfig): boolean {
  const { activeWorkspaceId } = getCheckedConfig(previous);
  if (activeWorkspaceId === next.activeWorkspaceId) return false;
  const nextShownAsBefore: DashboardConfig = { ...next, activeWorkspaceId };
  return serializeDocument(nextShownAsBefore, "workspaces").equals(previous.stored);
}

/** Writes the document and proves that it arrived. */
function writeConfigAtomic(config: DashboardConfig, dataFolder: string): StoredText {
  const { configPath } = getPaths(dataFolder);
  const written = serializeDocument(config, "workspaces");
  writeTextAtomic(configPath, written.bytes, { transactionId: `config_${Date.now()}` });
  verifyJsonFile(configPath, written.bytes);
  rememberConfig(written, config);
  return written;
}

/** Only what the dashboard holds may be opened or read, so the value must be exactly the stored one. */
export function findLinkInConfig(type: string, value: string): LinkRecord | null {
  const links = getBlocksFromConfig(readConfig()).flatMap((card) => card.links);
  return links.find((link) => link.type === type && link.value === value) ?? null;
}

function getBlocksFromConfig(config: DashboardConfig): CardRecord[] {
  return config.workspaces.flatMap((workspace) => workspace.blocks);
}

/** A copy too many must never stand in the way of a save; the next pruning tries again. */
function pruneHistory(dataFolder: string): void {
  try {
    rotateLegacyConfigHistory({ dataFolder });
  } catch (error) {
    console.error(createSafeErrorLog("config_history_pruning", error));
  }
}

function assertStillStored(expectedConfigChecksum: string, actualConfigChecksum: string | null): void {
  if (expectedConfigChecksum === actualConfigChecksum) return;
  const message = "Dashboard config изменился. Требуется загрузить актуальный config.";
  throw createConfigError(message, "CONFIG_CHECKSUM_CONFLICT", { expectedConfigChecksum, actualConfigChecksum });
}
