import path from "node:path";
import { CodedError } from "../../model/coded-error.ts";
import { isPlainObject } from "../../model/json.ts";
import { checksumText, isJson, parseJsonText, readJsonFile, readTextIfExists } from "./atomic-json.ts";
import { getSortingTime } from "./copy-times.ts";
import { type DiskEntry, disk } from "./disk.ts";
import { getPaths, getTransactionsFolder } from "./paths.ts";
import {
  ALLOWED_CONFIG_TRANSACTION_TYPES,
  ALLOWED_COORDINATED_TRANSACTION_TYPES,
  CONFIG_NEXT_FILE_NAME,
  CONFIG_PREVIOUS_FILE_NAME,
  CONFIG_TRANSACTION_VERSION,
  COORDINATED_PHASES,
  COORDINATED_TRANSACTION_VERSION,
  JOURNAL_FILE_NAME,
  removeTransactionFolder,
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

/** A file that a transaction changes, as a start finds it. */
export interface TransactionTarget {
  file: string;
  copies: TransactionCopies;
  /** Judged against the two copies; "unknown" holds valid JSON that is neither. */
  state: "missing" | "invalid" | "previous_and_next" | "next" | "previous" | "unknown";
  checksum: string | null;
}

export function createTransactionRecoveryError(message: string, details: unknown, cause?: unknown): CodedError {
  return new CodedError(TRANSACTION_RECOVERY_CODE, message, details, 500, cause);
}

/** Every folder in "transactions". */
export function listTransactionFolders(dataFolder: string): string[] {
  const parent = getTransactionsFolder(dataFolder);
  const entries = disk.stat(parent) ? disk.list(parent) : [];
  return entries.filter(({ isFolder }) => isFolder).map(({ name }) => path.join(parent, name));
}

/**
 * The same in the order in which a start must settle them. An old journal that could not be removed can't judge files that
 * a later change has left half done: so it comes last.
 */
export function sortLeftoverTransactions(dataFolder: string): string[] {
  const folders = listTransactionFolders(dataFolder).sort();
  const old = folders.filter((folder) => isOutOfDate(dataFolder, folder));
  return [...folders.filter((folder) => !old.includes(folder)), ...old];
}

function isOutOfDate(dataFolder: string, transactionFolder: string): boolean {
  try {
    const journal = readTransactionJournal(transactionFolder);
    return isOver(journal) || isEdited(journal, inspectTargets(dataFolder, journal));
  } catch {
    // Its turn will tell what is wrong with it.
    return false;
  }
}

/**
 * Removes what a disk has refused to remove, or to remove for good, after earlier changes: a power cut could bring such a
 * journal back beside the files of a later one.
 */
export function removeSettledTransactions(dataFolder: string): void {
  listTransactionFolders(dataFolder).filter(isSettled).forEach(removeTransactionFolder);
}

/** Whether a start would find nothing to do there but to remove the folder. */
export function isSettled(transactionFolder: string): boolean {
  try {
    return isUnprepared(disk.list(transactionFolder)) || isOver(readTransactionJournal(transactionFolder));
  } catch {
    return false;
  }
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

/** "config.json" first; the older kind of journal is about that one alone. */
export function inspectTargets(dataFolder: string, journal: TransactionJournal): TransactionTarget[] {
  const { configPath, tasksPath } = getPaths(dataFolder);
  if (journal.transactionVersion === CONFIG_TRANSACTION_VERSION) return [inspectTarget(configPath, journal.files)];
  const { "config.json": config, "tasks.json": tasks } = journal.targets;
  return [inspectTarget(configPath, config), inspectTarget(tasksPath, tasks)];
}

function inspectTarget(file: string, copies: TransactionCopies): TransactionTarget {
  const text = readTextIfExists(file);
  if (text === null) return { file, copies, state: "missing", checksum: null };
  const checksum = checksumText(text);
  if (!isJson(text)) return { file, copies, state: "invalid", checksum };
  const holdsPrevious = checksum === copies.previous.checksum;
  const holdsNext = checksum === copies.next.checksum;
  if (holdsPrevious && holdsNext) return { file, copies, state: "previous_and_next", checksum };
  if (holdsNext) return { file, copies, state: "next", checksum };
  return { file, copies, state: holdsPrevious ? "previous" : "unknown", checksum };
}

export function isWhole({ state }: TransactionTarget): boolean {
  return state !== "missing" && state !== "invalid";
}

/** Whether a file holds neither copy, nor what a restore had set out to replace: somebody has changed it since. */
export function isEdited({ type, metadata }: TransactionJournal, targets: TransactionTarget[]): boolean {
  const replacesDamagedPair = type === "unified_restore" && metadata?.damagedCurrentPair === true;
  const replaced = replacesDamagedPair ? [metadata.currentConfigChecksum, metadata.currentTasksChecksum] : [];
  return targets.some(({ state, checksum }, index) => state === "unknown" && checksum !== replaced[index]);
}

/** Once verified, a change may have been reported as made. It is then completed, never undone, whatever was damaged. */
export function mayBeConfirmed({ phase }: TransactionJournal): boolean {
  return phase === "verified" || phase === "completed";
}

/** Whether nothing is left to do but to remove the journal. */
export function isOver({ phase }: TransactionJournal): boolean {
  return phase === "completed" || phase === "rolled_back";
}

/**
 * Whether other changes have followed: each of them first puts a copy into "backups". What is damaged now then held newer
 * texts than the journal has, and the journal must not bring its own back in their place unasked.
 */
export function isSuperseded(dataFolder: string, journal: TransactionJournal): boolean {
  const { backupHistoryFolder } = getPaths(dataFolder);
  if (!disk.stat(backupHistoryFolder)) return false;
  const settledMs = Date.parse(journal.updatedAt);
  return disk.list(backupHistoryFolder).some(({ name }) => {
    return getSortingTime(disk.stat(path.join(backupHistoryFolder, name))?.modifiedMs ?? 0) > settledMs;
  });
}

/** Whether one of the files holds the change, and the other may still wait for it. */
export function mayBeHalfDone(journal: TransactionJournal, targets: TransactionTarget[]): boolean {
  if (isOver(journal) || mayBeConfirmed(journal)) return false;
  const changed = targets.filter(({ copies }) => copies.previous.checksum !== copies.next.checksum);
  const written = changed.filter(({ state }) => state === "next");
  const isOvertaken = journal.phase === "tasks_committed" && changed.some(({ state }) => state === "unknown");
  return written.length > 0 && written.length < changed.length && !isOvertaken;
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
