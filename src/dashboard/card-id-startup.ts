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
import { type ConfigTransactionOptions, runConfigTransaction } from "../storage/config-transaction.ts";
import { DATA_FOLDER, getPaths, LEGACY_CONFIG_PATH } from "../storage/paths.ts";
import { createProtectedMigrationSnapshot } from "../storage/snapshots.ts";
import { cleanupStaleTransactionTempFiles } from "../storage/temporary-files.ts";
import { recoverIncompleteTransactions, type TransactionRecoveryResult } from "../storage/transaction-recovery.ts";
import { assignMissingCardIds, inspectCardIds, validateWorkspaceIds } from "./card-ids.ts";
import { createInitialConfig, normalizeAndValidateCompleteConfig } from "./complete-config.ts";
import { validateConfigTasksPairTexts } from "./pair-check.ts";
import { createConfigError } from "./save-rules.ts";

export interface CardIdMigrationResult {
  status: "initialized" | "no_config" | "already_migrated" | "migrated";
  migrated: boolean;
  assignedCardIds: number;
  protectedSnapshotCreated: boolean;
  /** Only of a migration: the snapshot of the text from before the first one. */
  protectedSnapshotPath?: string;
  recoveryResults: TransactionRecoveryResult[];
  removedTempFiles: number;
}

export interface CardIdStartupOptions {
  dataFolder?: string;
  /** Whether a missing file may be created fresh. */
  allowInitialConfig?: boolean;
  /** Whether a blank file may be replaced by a fresh one. */
  allowReplaceEmptyConfig?: boolean;
  legacyConfigPath?: string;
  /** True when the caller has recovered the transactions itself; it then gives the results. */
  skipTransactionRecovery?: boolean;
  recoveryResults?: TransactionRecoveryResult[];
  removedTempFiles?: number;
  onPhase?: ConfigTransactionOptions["onPhase"];
}

/**
 * Makes sure at every start that "config.json" exists and that each of its cards has an identifier for good.
 * A document that has them all is never written.
 */
export function initializeStableCardIds(options: CardIdStartupOptions = {}): CardIdMigrationResult {
  const dataFolder = path.resolve(options.dataFolder ?? DATA_FOLDER);
  const isDefaultFolder = dataFolder === path.resolve(DATA_FOLDER);
  if (isDefaultFolder && recoveryGate.getSnapshot().mode !== RECOVERY_GATE_MODES.STARTING) {
    const message = "Stable card ID migration доступна только через startup orchestration.";
    throw createConfigError(message, "CARD_ID_MIGRATION_REQUIRES_STARTUP", null, 503);
  }
  ensureFolder(dataFolder);
  const recovery = settleTransactions(dataFolder, options);
  const result = (status: CardIdMigrationResult["status"], assignedCardIds = 0): CardIdMigrationResult => ({
    status,
    migrated: status === "migrated",
    assignedCardIds,
    protectedSnapshotCreated: false,
    ...recovery,
  });

  const { configPath } = getPaths(dataFolder);
  const text = readTextIfExists(configPath) ?? takeOverLegacyConfig(configPath, legacyPathOf(options, isDefaultFolder));
  if (text === null) {
    if (!(options.allowInitialConfig ?? isDefaultFolder)) return result("no_config");
    return result("initialized", writeInitialConfig(configPath, "initial_config_stage1"));
  }
  if (text.trim() === "") {
    if (options.allowReplaceEmptyConfig === false) {
      const message = "config.json пуст и требует явного recovery вместо автоматической замены.";
      throw createConfigError(message, "CONFIG_EMPTY", null, 503);
    }
    return result("initialized", writeInitialConfig(configPath, "replace_empty_config"));
  }

  const config = readNormalized(text);
  if (inspectCardIds(config, { allowMissing: true }).missing.length === 0) {
    normalizeAndValidateCompleteConfig(config);
    return result("already_migrated");
  }
  const snapshot = createProtectedMigrationSnapshot(text, { dataFolder });
  const assignedCardIds = assignMissingCardIds(config);
  runConfigTransaction({
    type: "card_id_migration",
    previousText: text,
    nextText: serializeJson(normalizeAndValidateCompleteConfig(config)),
    metadata: { assignedCardIds, protectedSnapshotId: snapshot.manifest.id },
    dataFolder,
    onPhase: options.onPhase,
  });
  normalizeAndValidateCompleteConfig(parseJsonText(readTextIfExists(configPath) ?? "", "config.json"));
  return {
    ...result("migrated", assignedCardIds),
    protectedSnapshotCreated: snapshot.created,
    protectedSnapshotPath: snapshot.directoryPath,
  };
}

function settleTransactions(dataFolder: string, options: CardIdStartupOptions) {
  if (options.skipTransactionRecovery) {
    return { recoveryResults: options.recoveryResults ?? [], removedTempFiles: options.removedTempFiles ?? 0 };
  }
  return {
    recoveryResults: recoverIncompleteTransactions({ dataFolder, validatePair: validateConfigTasksPairTexts }),
    removedTempFiles: cleanupStaleTransactionTempFiles({ dataFolder }),
  };
}

/** Only the default folder looks for an older configuration unasked. */
function legacyPathOf(options: CardIdStartupOptions, isDefaultFolder: boolean): string | null {
  return options.legacyConfigPath ?? (isDefaultFolder ? LEGACY_CONFIG_PATH : null);
}

/** Copies the file of an older version as it stands; null when there is none. */
function takeOverLegacyConfig(configPath: string, legacyPath: string | null): string | null {
  if (legacyPath === null) return null;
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
