import path from "node:path";
import { CodedError } from "../../model/coded-error.ts";
import { isPlainObject, type JsonObject } from "../../model/json.ts";
import {
  ensureFolder,
  parseJsonText,
  readJsonFile,
  readTextIfExists,
  writeJsonAtomic,
  writeTextAtomic,
} from "./atomic-json.ts";
import { checksumText } from "./checksum.ts";
import { type DiskEntry, disk, listFolder } from "./disk.ts";
import { getTransactionsFolder } from "./paths.ts";
import { createSafeErrorLog } from "./public-error.ts";
import { removeFileWithRetries, removeFolderWithRetries } from "./retries.ts";

/** Raises when the two texts are no consistent configuration and task file. */
export type ValidatePair = (pair: { configText: string; tasksText: string; label: string }) => void;

export const CONFIG_TRANSACTION_VERSION = 1;
export const COORDINATED_TRANSACTION_VERSION = 2;

export const JOURNAL_FILE_NAME = "transaction.json";
export const CONFIG_PREVIOUS_FILE_NAME = "config.previous.json";
export const CONFIG_NEXT_FILE_NAME = "config.next.json";
export const TASKS_PREVIOUS_FILE_NAME = "tasks.previous.json";
export const TASKS_NEXT_FILE_NAME = "tasks.next.json";

export const ALLOWED_CONFIG_TRANSACTION_TYPES = ["card_id_migration", "config_backup_restore"] as const;
export const ALLOWED_COORDINATED_TRANSACTION_TYPES = [
  "project_lifecycle",
  "unified_restore",
  "ai_cards_import_apply",
] as const;
const COORDINATED_PHASES = [
  "prepared",
  "config_committed",
  "tasks_committed",
  "verified",
  "completed",
  "rollback_started",
  "rolled_back",
] as const;

export type ConfigTransactionType = (typeof ALLOWED_CONFIG_TRANSACTION_TYPES)[number];
export type CoordinatedTransactionType = (typeof ALLOWED_COORDINATED_TRANSACTION_TYPES)[number];
export type CoordinatedPhase = (typeof COORDINATED_PHASES)[number];
export type ConfigPhase = "prepared" | "config_committed" | "verified" | "completed";

export interface TransactionCopy {
  name: string;
  checksum: string;
}

export interface TransactionCopies {
  previous: TransactionCopy;
  next: TransactionCopy;
}

/** The journal of a change of "config.json" alone. */
export interface ConfigTransactionJournal {
  transactionVersion: typeof CONFIG_TRANSACTION_VERSION;
  id: string;
  type: ConfigTransactionType;
  phase: ConfigPhase;
  createdAt: string;
  updatedAt: string;
  targetFile: "config.json";
  files: TransactionCopies;
  metadata: JsonObject;
  completedAt?: string;
  recoveryResult?: string;
}

/** The journal of a change of "config.json" and "tasks.json" together. */
export interface CoordinatedTransactionJournal {
  transactionVersion: typeof COORDINATED_TRANSACTION_VERSION;
  id: string;
  type: CoordinatedTransactionType;
  phase: CoordinatedPhase;
  createdAt: string;
  updatedAt: string;
  targets: Record<"config.json" | "tasks.json", TransactionCopies>;
  metadata: JsonObject;
  tasksWriteRequired?: boolean;
  completedAt?: string;
  rollbackStartedAt?: string;
  rollbackReason?: string;
  rolledBackAt?: string;
  recoveryResult?: string;
}

export type TransactionJournal = ConfigTransactionJournal | CoordinatedTransactionJournal;

/** Start-up knows by this code that a transaction could not be resolved. */
export const TRANSACTION_RECOVERY_CODE = "CARD_ID_MIGRATION_RECOVERY_REQUIRED";

/** What a preparation that never finished can leave: no target was touched yet. */
const UNPREPARED_FILE = /^(?:transaction|(?:config|tasks)\.(?:previous|next))\.json(?:\.tmp-.*)?$/s;

/** Writes a text from before and one from after the change into the transaction's folder. */
type WriteCopies = (previous: [name: string, text: string], next: [name: string, text: string]) => TransactionCopies;

/**
 * Makes the folder of a transaction: its copies, then the journal that names them. The copies' names last before the
 * journal's does, so that a start never finds it without them. The caller makes the journal's own name last before it
 * changes a target: by then a start would finish the change, so a failure must be settled, not only told.
 */
export function prepareTransaction<Journal extends TransactionJournal>(
  dataFolder: string,
  transactionId: string,
  createJournal: (writeCopies: WriteCopies, createdAt: string) => Journal,
): { transactionFolder: string; journal: Journal } {
  const transactionFolder = path.join(getTransactionsFolder(dataFolder), transactionId);
  if (disk.stat(transactionFolder)) throw new Error(`Transaction уже существует: ${transactionId}`);
  ensureFolder(transactionFolder);
  const writeCopy = ([name, text]: [string, string]) => {
    writeTextAtomic(path.join(transactionFolder, name), text, { transactionId, lasting: false });
    return { name, checksum: checksumText(text) };
  };
  try {
    const writeCopies: WriteCopies = (previous, next) => ({ previous: writeCopy(previous), next: writeCopy(next) });
    const journal = createJournal(writeCopies, new Date().toISOString());
    disk.flushFolder(transactionFolder);
    writeJsonAtomic(path.join(transactionFolder, JOURNAL_FILE_NAME), journal, { transactionId, lasting: false });
    return { transactionFolder, journal };
  } catch (error) {
    // What a failed preparation leaves is of no use, and would take the last space of a disk that is full.
    removeTransactionFolder(transactionFolder);
    throw error;
  }
}

/**
 * Replaces the journal by one that has reached the phase. A power cut may bring an earlier phase back: that is harmless
 * while the journal lives, since a start judges by the targets' contents.
 */
export function updateJournalPhase<Journal extends TransactionJournal>(
  transactionFolder: string,
  journal: Journal,
  phase: Journal["phase"],
  added: Partial<Journal> = {},
): Journal {
  const next: Journal = { ...journal, phase, updatedAt: new Date().toISOString(), ...added };
  writeJsonAtomic(path.join(transactionFolder, JOURNAL_FILE_NAME), next, {
    transactionId: journal.id,
    lasting: false,
  });
  return next;
}

/**
 * Removes the folder of a transaction that is finished or was never prepared. The journal goes first and for good: what
 * an interruption leaves then counts as never prepared. A folder that can't be removed is only logged, since the change
 * itself is settled and a finished journal does nothing at the next start.
 */
export function removeTransactionFolder(transactionFolder: string): void {
  try {
    try {
      removeFileWithRetries(path.join(transactionFolder, JOURNAL_FILE_NAME));
    } finally {
      // Also when the journal stays: its last phase must then outlive a power cut.
      disk.flushFolder(transactionFolder);
    }
    removeFolderWithRetries(transactionFolder);
  } catch (error) {
    console.error(createSafeErrorLog("transaction_folder_removal", error));
  }
}

/** Every folder in "transactions"; none where that doesn't exist. */
export function listTransactionFolders(dataFolder: string): string[] {
  const parent = getTransactionsFolder(dataFolder);
  return listFolder(parent)
    .filter(({ isFolder }) => isFolder)
    .map(({ name }) => path.join(parent, name));
}

/** Whether a transaction folder is only what an unfinished preparation or removal has left: there is nothing to settle. */
export function isUnprepared(entries: DiskEntry[]): boolean {
  return entries.every(({ name, isFile }) => isFile && name !== JOURNAL_FILE_NAME && UNPREPARED_FILE.test(name));
}

/** The journal of a transaction folder, refused unless it is one that this program could have written. */
export function readTransactionJournal(transactionFolder: string): TransactionJournal {
  const { value } = readJsonFile(path.join(transactionFolder, JOURNAL_FILE_NAME), JOURNAL_FILE_NAME);
  return validateTransactionJournal(value, transactionFolder);
}

/** Whether nothing is left to do but to remove the journal. */
export function isOver({ phase }: { phase: unknown }): boolean {
  return phase === "completed" || phase === "rolled_back";
}

/** The text of a copy, proven by the journal's checksum. */
export function readTransactionFile(transactionFolder: string, copy: TransactionCopy): string {
  const details = { transactionFolder, file: copy.name };
  const text = readTextIfExists(path.join(transactionFolder, copy.name));
  if (text === null) throw createTransactionRecoveryError(`В transaction отсутствует ${copy.name}.`, details);
  parseJsonText(text, copy.name);
  if (checksumText(text) !== copy.checksum) {
    throw createTransactionRecoveryError(`Контрольная сумма ${copy.name} не совпадает.`, details);
  }
  return text;
}

export function createTransactionRecoveryError(message: string, details: unknown, cause?: unknown): CodedError {
  return new CodedError(TRANSACTION_RECOVERY_CODE, message, details, 500, cause);
}

function validateTransactionJournal(journal: unknown, transactionFolder: string): TransactionJournal {
  const refuse = (message: string, details: object = {}) =>
    createTransactionRecoveryError(message, { transactionFolder, ...details });

  if (!isPlainObject(journal)) throw refuse("Transaction journal повреждён.");
  const { transactionVersion, type, phase, targetFile, files, targets } = journal;

  if (transactionVersion === CONFIG_TRANSACTION_VERSION) {
    if (!includes(ALLOWED_CONFIG_TRANSACTION_TYPES, type)) {
      throw refuse("Transaction неизвестного типа заблокирован.", { transactionType: type });
    }
    if (targetFile !== "config.json") {
      throw refuse("Transaction с неизвестным targetFile заблокирован.", { targetFile });
    }
    if (!namesCopies(files, CONFIG_PREVIOUS_FILE_NAME, CONFIG_NEXT_FILE_NAME)) {
      throw refuse("Transaction journal не содержит корректное описание файлов.");
    }
  } else if (transactionVersion === COORDINATED_TRANSACTION_VERSION) {
    if (!includes(ALLOWED_COORDINATED_TRANSACTION_TYPES, type)) {
      throw refuse("Coordinated transaction неизвестного типа заблокирован.", { transactionType: type });
    }
    if (!includes(COORDINATED_PHASES, phase)) {
      throw refuse("Coordinated transaction содержит неизвестную фазу.", { phase });
    }
    if (
      !isPlainObject(targets) ||
      !namesCopies(targets["config.json"], CONFIG_PREVIOUS_FILE_NAME, CONFIG_NEXT_FILE_NAME) ||
      !namesCopies(targets["tasks.json"], TASKS_PREVIOUS_FILE_NAME, TASKS_NEXT_FILE_NAME)
    ) {
      throw refuse("Coordinated transaction journal не содержит корректное описание пары файлов.");
    }
  } else {
    throw refuse("Неподдерживаемая версия transaction journal.", { transactionVersion });
  }
  return journal as unknown as TransactionJournal;
}

function namesCopies(copies: unknown, previousName: string, nextName: string): boolean {
  return isPlainObject(copies) && namesCopy(copies.previous, previousName) && namesCopy(copies.next, nextName);
}

function namesCopy(copy: unknown, name: string): boolean {
  return isPlainObject(copy) && copy.name === name && typeof copy.checksum === "string";
}

function includes(allowed: readonly unknown[], value: unknown): boolean {
  return allowed.includes(value);
}
