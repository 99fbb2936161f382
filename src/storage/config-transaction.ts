import type { JsonObject } from "../../model/json.ts";
import { parseJsonText, verifyJsonFile, writeTextAtomic } from "./atomic-json.ts";
import { disk } from "./disk.ts";
import { createIdentifier } from "./identifiers.ts";
import { getPaths } from "./paths.ts";
import {
  ALLOWED_CONFIG_TRANSACTION_TYPES,
  CONFIG_NEXT_FILE_NAME,
  CONFIG_PREVIOUS_FILE_NAME,
  CONFIG_TRANSACTION_VERSION,
  type ConfigPhase,
  type ConfigTransactionJournal,
  type ConfigTransactionType,
  prepareTransaction,
  removeTransactionFolder,
  updateJournalPhase,
} from "./transaction-journal.ts";

export interface ConfigTransactionOptions {
  type: ConfigTransactionType;
  previousText: string;
  nextText: string;
  metadata?: JsonObject;
  dataFolder: string;
  transactionId?: string;
  /** Called right after each phase is in the journal; a hook that raises makes the transaction fail there. */
  onPhase?: (phase: ConfigPhase, context: ConfigTransactionContext) => void;
}

export interface ConfigTransactionContext {
  dataFolder: string;
  targetPath: string;
  transactionFolder: string;
  transactionId: string;
  previousText: string;
  nextText: string;
  /** The latest journal as written. */
  journal: ConfigTransactionJournal;
}

/**
 * Replaces "config.json" under a journal and returns the new document. A failure leaves the journal to the next start.
 * Like its counterpart for both files, it runs inside the folder's write queue or before the server accepts requests.
 */
export function runConfigTransaction(options: ConfigTransactionOptions): unknown {
  const context = createPreparedConfigTransaction(options);
  const { transactionFolder, transactionId, targetPath, nextText } = context;
  const enterPhase = (phase: ConfigPhase, added?: Partial<ConfigTransactionJournal>) => {
    context.journal = updateJournalPhase(transactionFolder, context.journal, phase, added);
    options.onPhase?.(phase, context);
  };

  disk.flushFolder(transactionFolder);
  options.onPhase?.("prepared", context);
  writeTextAtomic(targetPath, nextText, { transactionId });
  enterPhase("config_committed");
  verifyJsonFile(targetPath, nextText);
  enterPhase("verified");
  enterPhase("completed", { completedAt: new Date().toISOString() });
  removeTransactionFolder(transactionFolder);
  return parseJsonText(nextText, "config.json");
}

export function createPreparedConfigTransaction(options: ConfigTransactionOptions): ConfigTransactionContext {
  const { type, previousText, nextText, metadata = {}, dataFolder } = options;
  if (!ALLOWED_CONFIG_TRANSACTION_TYPES.includes(type)) {
    throw new TypeError(`Неподдерживаемый тип config transaction: ${type}`);
  }
  // A start must be able to read them back.
  parseJsonText(previousText, CONFIG_PREVIOUS_FILE_NAME);
  parseJsonText(nextText, CONFIG_NEXT_FILE_NAME);

  const transactionId = options.transactionId || createIdentifier("txn");
  const { transactionFolder, journal } = prepareTransaction<ConfigTransactionJournal>(
    dataFolder,
    transactionId,
    (writeCopies, createdAt) => ({
      transactionVersion: CONFIG_TRANSACTION_VERSION,
      id: transactionId,
      type,
      phase: "prepared",
      createdAt,
      updatedAt: createdAt,
      targetFile: "config.json",
      files: writeCopies([CONFIG_PREVIOUS_FILE_NAME, previousText], [CONFIG_NEXT_FILE_NAME, nextText]),
      metadata,
    }),
  );
  const { configPath: targetPath } = getPaths(dataFolder);
  return { dataFolder, targetPath, transactionFolder, transactionId, previousText, nextText, journal };
}
