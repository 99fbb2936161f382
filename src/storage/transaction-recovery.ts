import path from "node:path";
import { errorCode, errorMessage } from "../../model/coded-error.ts";
import { isJson, readTextIfExists, verifyJsonFile, writeTextAtomic } from "./atomic-json.ts";
import { disk } from "./disk.ts";
import { getPaths, getTransactionsFolder } from "./paths.ts";
import { readStoredText } from "./stored-text.ts";
import { type CoordinatedTransactionContext, commitNextPair, rollbackConfigTasksTransaction } from "./transaction.ts";
import {
  type ConfigTransactionJournal,
  type CoordinatedTransactionJournal,
  createTransactionRecoveryError,
  isOver,
  isUnprepared,
  JOURNAL_FILE_NAME,
  listTransactionFolders,
  readTransactionFile,
  readTransactionJournal,
  removeTransactionFolder,
  TRANSACTION_RECOVERY_CODE,
  type TransactionCopies,
  type TransactionCopy,
  type TransactionJournal,
  updateJournalPhase,
  type ValidatePair,
} from "./transaction-journal.ts";

export interface TransactionRecoveryResult {
  /** The folder's name. */
  transactionId: string;
  result:
    | "discarded_unprepared"
    | `discarded_stale_${TransactionJournal["phase"]}`
    | "discarded_unresolved"
    | "rolled_back"
    | "completed";
}

type RecoveryOutcome = TransactionRecoveryResult["result"];

/** What tells that a journal can't be carried out. A disk that fails says nothing of the kind. */
const UNRESOLVABLE_CODES: unknown[] = [TRANSACTION_RECOVERY_CODE, "INVALID_JSON", "TEXT_NOT_UTF8"];

/**
 * Finishes or undoes what a stopped program left in "transactions", so that "config.json" and "tasks.json" fit together
 * again. It runs before anything reads the two, and stops at the first folder that it can't resolve.
 */
export function recoverIncompleteTransactions({
  dataFolder,
  validatePair,
}: {
  dataFolder: string;
  validatePair?: ValidatePair;
}): TransactionRecoveryResult[] {
  const transactionsFolder = getTransactionsFolder(dataFolder);
  if (!disk.stat(transactionsFolder)) return [];
  // A killed program can leave names that are not on the disk yet. They must last before anything builds on them.
  disk.flushFolder(dataFolder);
  const names = listTransactionFolders(dataFolder).map((folder) => path.basename(folder));
  return names.sort().map((transactionId) => {
    try {
      const result = recoverTransactionFolder(dataFolder, path.join(transactionsFolder, transactionId), validatePair);
      return { transactionId, result };
    } catch (error) {
      if (errorCode(error) === TRANSACTION_RECOVERY_CODE) throw error;
      throw createTransactionRecoveryError(
        "Startup transaction recovery не смог обработать journal.",
        { transactionId, sourceCode: errorCode(error), sourceMessage: errorMessage(error) || null },
        error,
      );
    }
  });
}

function recoverTransactionFolder(
  dataFolder: string,
  transactionFolder: string,
  validatePair: ValidatePair | undefined,
): RecoveryOutcome {
  const entries = disk.list(transactionFolder);
  if (isUnprepared(entries)) {
    removeTransactionFolder(transactionFolder);
    return "discarded_unprepared";
  }
  if (!entries.some((entry) => entry.name === JOURNAL_FILE_NAME)) {
    throw createTransactionRecoveryError("Найдена transaction без transaction.json.", { transactionFolder });
  }
  disk.flushFolder(transactionFolder);
  let result: RecoveryOutcome;
  try {
    const journal = readTransactionJournal(transactionFolder);
    const leftover = { dataFolder, transactionFolder, validatePair };
    if (!isOver(journal)) {
      return journal.transactionVersion === 1
        ? recoverConfigTransactionFolder({ ...leftover, journal })
        : recoverCoordinatedTransactionFolder({ ...leftover, journal });
    }
    // A finished change is history: it never writes over what has followed.
    result = `discarded_stale_${journal.phase}`;
  } catch (error) {
    // The files were edited since, or the journal itself is damaged: sound data keep nobody out.
    if (!UNRESOLVABLE_CODES.includes(errorCode(error)) || !isPairSound(dataFolder, validatePair)) throw error;
    result = "discarded_unresolved";
  }
  removeTransactionFolder(transactionFolder);
  return result;
}

function isPairSound(dataFolder: string, validatePair: ValidatePair | undefined): boolean {
  const { configPath, tasksPath } = getPaths(dataFolder);
  const configText = readTextIfExists(configPath);
  const tasksText = readTextIfExists(tasksPath);
  if (configText === null || tasksText === null) return false;
  return findPairFault(validatePair, { configText, tasksText, label: "recovery_current_changed" }) === null;
}

interface Leftover<Journal extends TransactionJournal> {
  dataFolder: string;
  transactionFolder: string;
  validatePair: ValidatePair | undefined;
  journal: Journal;
}

function recoverConfigTransactionFolder(leftover: Leftover<ConfigTransactionJournal>): RecoveryOutcome {
  const { dataFolder, transactionFolder, journal } = leftover;
  const { id: transactionId, type: transactionType, files } = journal;
  const { configPath } = getPaths(dataFolder);
  const previousText = readTransactionFile(transactionFolder, files.previous);
  const nextText = readTransactionFile(transactionFolder, files.next);
  const { state } = classifyTargetState(configPath, files);
  if (state === "unknown") {
    throw createTransactionRecoveryError(
      "Текущий config.json не совпадает ни с previous, ни с next transaction state.",
      { transactionId, transactionType, transactionFolder },
    );
  }
  const isBroken = state === "missing" || state === "invalid";
  const text = isBroken ? previousText : nextText;
  if (isBroken || state === "previous") writeTextAtomic(configPath, text, { transactionId });
  verifyJsonFile(configPath, text);
  const completed = state === "previous" ? "completed_from_previous" : "completed_existing_next";
  const recoveryResult = isBroken ? `rolled_back_${state}_target` : completed;
  updateJournalPhase(transactionFolder, journal, "completed", {
    completedAt: new Date().toISOString(),
    recoveryResult,
  });
  removeTransactionFolder(transactionFolder);
  return isBroken ? "rolled_back" : "completed";
}

function recoverCoordinatedTransactionFolder(leftover: Leftover<CoordinatedTransactionJournal>): RecoveryOutcome {
  const { dataFolder, transactionFolder, validatePair, journal } = leftover;
  const { "config.json": config, "tasks.json": tasks } = journal.targets;
  const readCopy = (copy: TransactionCopy) => readTransactionFile(transactionFolder, copy);
  const previous = { configText: readCopy(config.previous), tasksText: readCopy(tasks.previous) };
  const next = { configText: readCopy(config.next), tasksText: readCopy(tasks.next) };
  const isIncomplete = !areTargetsWhole(leftover) || journal.phase === "rollback_started";
  const validationError = findPairFault(validatePair, { ...previous, label: "recovery_previous_candidate" });
  if (validationError !== null) {
    const details = { transactionId: journal.id, transactionFolder, validationError };
    const message = "Previous coordinated transaction pair не прошла semantic validation.";
    throw createTransactionRecoveryError(message, details);
  }

  const resume = (recoveryResult: string): CoordinatedTransactionContext => ({
    ...getPaths(dataFolder),
    transactionFolder,
    transactionId: journal.id,
    previous,
    next,
    validatePair,
    writeTasks: true,
    journal: { ...journal, recoveryResult },
  });
  if (isIncomplete || findPairFault(validatePair, { ...next, label: "recovery_next_candidate" }) !== null) {
    const recoveryResult = isIncomplete ? "rolled_back_incomplete_pair" : "rolled_back_invalid_next_pair";
    rollbackConfigTasksTransaction(resume(recoveryResult), recoveryResult);
    return "rolled_back";
  }
  commitNextPair(resume("completed_coordinated_pair"));
  removeTransactionFolder(transactionFolder);
  return "completed";
}

/** Raises when somebody has edited one of the two files since. */
function areTargetsWhole({ dataFolder, transactionFolder, journal }: Leftover<CoordinatedTransactionJournal>): boolean {
  const { configPath, tasksPath } = getPaths(dataFolder);
  const config = classifyTargetState(configPath, journal.targets["config.json"]);
  const tasks = classifyTargetState(tasksPath, journal.targets["tasks.json"]);
  if (isForeign(config, journal, "currentConfigChecksum") || isForeign(tasks, journal, "currentTasksChecksum")) {
    const { id: transactionId, type: transactionType } = journal;
    const states = { configState: config.state, tasksState: tasks.state };
    const message = "Текущая coordinated pair не совпадает ни с previous, ни с next transaction state.";
    throw createTransactionRecoveryError(message, { transactionId, transactionType, transactionFolder, ...states });
  }
  return [config, tasks].every(({ state }) => state !== "missing" && state !== "invalid");
}

/** A target file as a start finds it, judged against the copies that its journal names. */
interface TransactionTargetState {
  state: "missing" | "invalid" | "previous_and_next" | "next" | "previous" | "unknown";
  checksum: string | null;
}

function classifyTargetState(file: string, { previous, next }: TransactionCopies): TransactionTargetState {
  const stored = readStoredText(file);
  if (!stored) return { state: "missing", checksum: null };
  const { text, checksum } = stored;
  if (!isJson(text)) return { state: "invalid", checksum };
  const isNext = checksum === next.checksum;
  if (checksum === previous.checksum) return { state: isNext ? "previous_and_next" : "previous", checksum };
  return { state: isNext ? "next" : "unknown", checksum };
}

/** Neither copy, nor the damaged file that a restore had set out to replace. */
function isForeign(
  { state, checksum }: TransactionTargetState,
  { type, metadata }: CoordinatedTransactionJournal,
  recordedChecksum: "currentConfigChecksum" | "currentTasksChecksum",
): boolean {
  if (state !== "unknown") return false;
  const replacesDamagedPair = type === "unified_restore" && metadata?.damagedCurrentPair === true;
  return !replacesDamagedPair || metadata[recordedChecksum] !== checksum;
}

/** What the validator says against the pair; null when it passes. */
function findPairFault(validatePair: ValidatePair | undefined, pair: Parameters<ValidatePair>[0]): string | null {
  try {
    validatePair?.(pair);
    return null;
  } catch (error) {
    return errorMessage(error);
  }
}
