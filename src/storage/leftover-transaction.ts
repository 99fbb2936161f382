import path from "node:path";
import { CodedError } from "../../model/coded-error.ts";
import { isPlainObject } from "../../model/json.ts";
import { checksumText, isJson, parseJsonText, readJsonFile, readTextIfExists } from "./atomic-json.ts";
import { type DiskEntry, disk } from "./disk.ts";
import { getTransactionsFolder } from "./paths.ts";
import {
  ALLOWED_CONFIG_TRANSACTION_TYPES,
  ALLOWED_COORDINATED_TRANSACTION_TYPES,
  CONFIG_NEXT_FILE_NAME,
  CONFIG_PREVIOUS_FILE_NAME,
  CONFIG_TRANSACTION_VERSION,
  COORDINATED_PHASES,
  COORDINATED_TRANSACTION_VERSION,
  type CoordinatedTransactionJournal,
  JOURNAL_FILE_NAME,
  TASKS_NEXT_FILE_NAME,
  TASKS_PREVIOUS_FILE_NAME,
  type TransactionCopies,
  type TransactionCopy,
  type TransactionJournal,
} from "./transaction-journal.ts";

/** Start-up knows by this code that a transaction could not be resolved. */
export const TRANSACTION_RECOVERY_CODE = "CARD_ID_MIGRATION_RECOVERY_REQUIRED";

/** What a preparation that never finished can leave: no target was touched yet. */
const UNPREPARED_FILE = /^(?:transaction|(?:config|tasks)\.(?:previous|next))\.json(?:\.tmp-.*)?$/s;

/** A target file as a start finds it, judged against the copies that its journal names. */
export type TransactionTargetState =
  | { state: "missing"; text: null; checksum: null }
  | { state: "invalid"; text: string; checksum: string }
  | WholeTargetState;

/** A target file that holds valid JSON, of whatever origin. */
export interface WholeTargetState {
  state: "previous_and_next" | "next" | "previous" | "unknown";
  text: string;
  checksum: string;
}

export function createTransactionRecoveryError(message: string, details: unknown, cause?: unknown): CodedError {
  return new CodedError(TRANSACTION_RECOVERY_CODE, message, details, 500, cause);
}

/** Every folder in "transactions"; none where that doesn't exist. */
export function listTransactionFolders(dataFolder: string): string[] {
  const parent = getTransactionsFolder(dataFolder);
  const entries = disk.stat(parent) ? disk.list(parent) : [];
  return entries.filter(({ isFolder }) => isFolder).map(({ name }) => path.join(parent, name));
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

export function classifyTargetState(file: string, copies: TransactionCopies): TransactionTargetState {
  const text = readTextIfExists(file);
  if (text === null) return { state: "missing", text, checksum: null };
  const checksum = checksumText(text);
  if (!isJson(text)) return { state: "invalid", text, checksum };
  const holdsPrevious = checksum === copies.previous.checksum;
  const holdsNext = checksum === copies.next.checksum;
  if (holdsPrevious && holdsNext) return { state: "previous_and_next", text, checksum };
  if (holdsNext) return { state: "next", text, checksum };
  return { state: holdsPrevious ? "previous" : "unknown", text, checksum };
}

export function isWhole(target: TransactionTargetState): target is WholeTargetState {
  return target.state !== "missing" && target.state !== "invalid";
}

/** Whether somebody has edited one of the two files since the change was prepared. */
export function isForeignPair(
  journal: CoordinatedTransactionJournal,
  config: TransactionTargetState,
  tasks: TransactionTargetState,
): boolean {
  return isForeign(config, journal, "currentConfigChecksum") || isForeign(tasks, journal, "currentTasksChecksum");
}

/** Neither copy, nor the damaged file that a restore had set out to replace. */
function isForeign(
  target: TransactionTargetState,
  { type, metadata }: CoordinatedTransactionJournal,
  recordedChecksum: "currentConfigChecksum" | "currentTasksChecksum",
): boolean {
  if (target.state !== "unknown") return false;
  const replacesDamagedPair = type === "unified_restore" && metadata?.damagedCurrentPair === true;
  return !replacesDamagedPair || metadata[recordedChecksum] !== target.checksum;
}

export function isNext(target: TransactionTargetState): boolean {
  return target.state === "next" || target.state === "previous_and_next";
}

/** Whether nothing is left to do but to remove the journal. */
export function isOver({ phase }: TransactionJournal): boolean {
  return phase === "completed" || phase === "rolled_back";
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
