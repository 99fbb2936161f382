import path from "node:path";
import type { DashboardConfig } from "../../model/dashboard.ts";
import { RECOVERY_GATE_MODES } from "../../model/health.ts";
import { normalizeConfig } from "../../model/normalize-config.ts";
import { recoveryGate } from "../gate/gate.ts";
import {
  ensureFolder,
  parseJsonText,
  readTextIfExists,
  serializeJson,
  writeTextAtomic,
} from "../storage/atomic-json.ts";
import { runConfigTransaction } from "../storage/config-transaction.ts";
import { DATA_FOLDER, getPaths } from "../storage/paths.ts";
import { createProtectedMigrationSnapshot } from "../storage/snapshots.ts";
import { assignMissingCardIds, inspectCardIds, validateWorkspaceIds } from "./card-ids.ts";
import { createInitialConfig, normalizeAndValidateCompleteConfig } from "./complete-config.ts";
import { createConfigError } from "./save-rules.ts";

export interface CardIdMigrationResult {
  status: "initialized" | "no_config" | "already_migrated" | "migrated";
  assignedCardIds: number;
  /** Only of a migration: the snapshot of the text from before the first one. */
  protectedSnapshotPath?: string;
}

export interface CardIdStartupOptions {
  dataFolder: string;
  /** The file of an older version, which takes the place of a missing one. */
  legacyConfigPath?: string;
  /** Whether a file that is missing even so may be created fresh. */
  allowInitialConfig?: boolean;
  /** Whether a blank file may be replaced by a fresh one. */
  allowReplaceEmptyConfig?: boolean;
}

/**
 * Makes sure at every start that "config.json" exists and that each of its cards has an identifier for good.
 * A document that has them all is never written. Interrupted transactions must be settled by then.
 */
export function initializeStableCardIds(options: CardIdStartupOptions): CardIdMigrationResult {
  const dataFolder = path.resolve(options.dataFolder);
  if (dataFolder === path.resolve(DATA_FOLDER) && recoveryGate.getSnapshot().mode !== RECOVERY_GATE_MODES.STARTING) {
    const message = "Stable card ID migration доступна только через startup orchestration.";
    throw createConfigError(message, "CARD_ID_MIGRATION_REQUIRES_STARTUP", null, 503);
  }
  ensureFolder(dataFolder);

  const { configPath } = getPaths(dataFolder);
  const text = readTextIfExists(configPath) ?? takeOverLegacyConfig(configPath, options.legacyConfigPath);
  if (text === null) {
    if (!options.allowInitialConfig) return { status: "no_config", assignedCardIds: 0 };
    return { status: "initialized", assignedCardIds: writeInitialConfig(configPath, "initial_config_stage1") };
  }
  if (text.trim() === "") {
    if (options.allowReplaceEmptyConfig === false) {
      const message = "config.json пуст и требует явного recovery вместо автоматической замены.";
      throw createConfigError(message, "CONFIG_EMPTY", null, 503);
    }
    return { status: "initialized", assignedCardIds: writeInitialConfig(configPath, "replace_empty_config") };
  }

  const config = readNormalized(text);
  if (inspectCardIds(config, { allowMissing: true }).missing.length === 0) {
    normalizeAndValidateCompleteConfig(config);
    return { status: "already_migrated", assignedCardIds: 0 };
  }
  const snapshot = createProtectedMigrationSnapshot(text, { dataFolder });
  const assignedCardIds = assignMissingCardIds(config);
  runConfigTransaction({
    type: "card_id_migration",
    previousText: text,
    nextText: serializeJson(normalizeAndValidateCompleteConfig(config)),
    metadata: { assignedCardIds, protectedSnapshotId: snapshot.manifest.id },
    dataFolder,
  });
  return { status: "migrated", assignedCardIds, protectedSnapshotPath: snapshot.directoryPath };
}

/** Copies the file of an older version as it stands; null when there is none. */
function takeOverLegacyConfig(configPath: string, legacyPath: string | undefined): string | null {
  if (legacyPath === undefined) return null;
  const text = readTextIfExists(legacyPath);
  if (text === null) return null;
  parseJsonText(text, path.basename(legacyPath));
  return writeTextAtomic(configPath, text, { transactionId: "legacy_config_stage1_copy" });
}

/** Returns the number of identifiers that the new document's cards got. */
function writeInitialConfig(configPath: string, transactionId: string): number {
  const config = createInitialConfig();
  writeTextAtomic(configPath, serializeJson(config), { transactionId });
  return inspectCardIds(config).totalCards;
}

/** Stops at a malformed or repeated identifier, before anything is written. */
function readNormalized(text: string): DashboardConfig {
  const stored = parseJsonText(text, "config.json");
  inspectCardIds(stored, { allowMissing: true });
  const config = normalizeConfig(stored);
  validateWorkspaceIds(config);
  return config;
}
