import path from "node:path";
import { errorCode, errorMessage } from "../../model/coded-error.ts";
import { isJson, readTextIfExists, verifyJsonFile, writeTextAtomic } from "./atomic-json.ts";
import { checksumText } from "./checksum.ts";
import { disk } from "./disk.ts";
import { DATA_FOLDER, getPaths, getTransactionsFolder } from "./paths.ts";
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
  result: "discarded_unprepared" | `discarded_stale_${TransactionJournal["phase"]}` | "rolled_back" | "completed";
}

type RecoveryOutcome = TransactionRecoveryResult["result"];

/**
 * Finishes or undoes what a stopped program left in "transactions", so that "config.json" and "tasks.json" fit together
 * again. It runs before anything reads the two, and stops at the first folder that it can't resolve.
 */
export function recoverIncompleteTransactions({
  dataFolder = DATA_FOLDER,
  validatePair,
}: {
  dataFolder?: string;
  validatePair?: ValidatePair;
} = {}): TransactionRecoveryResult[] {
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
  const journal = readTransactionJournal(transactionFolder);
  const leftover = { dataFolder, transactionFolder, validatePair };
  try {
    if (!isOver(journal)) {
      return journal.transactionVersion === 1
        ? recoverConfigTransactionFolder({ ...leftover, journal })
        : recoverCoordinatedTransactionFolder({ ...leftover, journal });
    }
  } catch (error) {
    // The files were edited since, or the journal's own copies are damaged: sound data keep nobody out.
    const isUnresolvable = [TRANSACTION_RECOVERY_CODE, "INVALID_JSON", "TEXT_NOT_UTF8"].includes(
      errorCode(error) ?? "",
    );
    if (!isUnresolvable || !isPairSound(dataFolder, validatePair)) throw error;
  }
  // A finished change is history: it never writes over what has followed.
  removeTransactionFolder(transactionFolder);
  return `discarded_stale_${journal.phase}`;
}

function isPairSound(dataFolder: string, validatePair: ValidatePair | undefined): boolean {
  const { configPath, tasksPath } = getPaths(dataFolder);
  const configText = readTextIfExists(configPath);
  const tasksText = readTextIfExists(tasksPath);
  if (configText === null || tasksText === null) return false;
  return findPairFault(validatePair, { configText, tasksText, label: "recovery_current_changed" }) === null;
}

/** A target file as a start finds it, judged against the copies that its journal names. */
type TransactionTargetState =
  | { state: "missing"; text: null; checksum: null }
  | { state: "invalid"; text: string; checksum: string }
  | WholeTargetState;

/** A target file that holds valid JSON, of whatever origin. */
interface WholeTargetState {
  state: "previous_and_next" | "next" | "previous" | "unknown";
  text: string;
  checksum: string;
}

interface PairTexts {
  configText: string;
  tasksText: string;
}

interface Leftover<Journal extends TransactionJournal> {
  dataFolder: string;
  transactionFolder: string;
  validatePair: ValidatePair | undefined;
  /** The latest journal as written. */
  journal: Journal;
}

function recoverConfigTransactionFolder(leftover: Leftover<ConfigTransactionJournal>): RecoveryOutcome {
  const { dataFolder, transactionFolder, journal } = leftover;
  const { id: transactionId, type: transactionType, files } = journal;
  const { configPath } = getPaths(dataFolder);
  const current = classifyTargetState(configPath, files);
  const previousText = readTransactionFile(transactionFolder, files.previous);
  const nextText = readTransactionFile(transactionFolder, files.next);
  const settle = (text: string, { checksum }: TransactionCopy, recoveryResult: string) => {
    writeTextAtomic(configPath, text, { transactionId });
    verifyJsonFile(configPath, checksum);
    finishRecoveredTransaction(leftover, recoveryResult);
  };
  switch (current.state) {
    case "missing":
    case "invalid":
      settle(previousText, files.previous, `rolled_back_${current.state}_target`);
      return "rolled_back";
    case "next":
    case "previous_and_next":
      verifyJsonFile(configPath, files.next.checksum);
      finishRecoveredTransaction(leftover, "completed_existing_next");
      return "completed";
    case "previous":
      settle(nextText, files.next, "completed_from_previous");
      return "completed";
    case "unknown":
      throw createTransactionRecoveryError(
        "Текущий config.json не совпадает ни с previous, ни с next transaction state.",
        { transactionId, transactionType, transactionFolder },
      );
  }
}

function recoverCoordinatedTransactionFolder(leftover: Leftover<CoordinatedTransactionJournal>): RecoveryOutcome {
  const { dataFolder, transactionFolder, validatePair, journal } = leftover;
  const { id: transactionId, type: transactionType, phase, targets } = journal;
  const { configPath, tasksPath } = getPaths(dataFolder);
  const config = classifyTargetState(configPath, targets["config.json"]);
  const tasks = classifyTargetState(tasksPath, targets["tasks.json"]);
  const previous = {
    configText: readTransactionFile(transactionFolder, targets["config.json"].previous),
    tasksText: readTransactionFile(transactionFolder, targets["tasks.json"].previous),
  };
  const next = {
    configText: readTransactionFile(transactionFolder, targets["config.json"].next),
    tasksText: readTransactionFile(transactionFolder, targets["tasks.json"].next),
  };
  if (isForeignPair(journal, config, tasks)) {
    throw createTransactionRecoveryError(
      "Текущая coordinated pair не совпадает ни с previous, ни с next transaction state.",
      { transactionId, transactionType, transactionFolder, configState: config.state, tasksState: tasks.state },
    );
  }
  const validationError = findPairFault(validatePair, { ...previous, label: "recovery_previous_candidate" });
  if (validationError !== null) {
    throw createTransactionRecoveryError("Previous coordinated transaction pair не прошла semantic validation.", {
      transactionId,
      transactionFolder,
      validationError,
    });
  }
  if (phase === "rollback_started" || !isWhole(config) || !isWhole(tasks)) {
    return restoreRecoveredPreviousPair(leftover, previous, "rolled_back_incomplete_pair");
  }
  if (findPairFault(validatePair, { ...next, label: "recovery_next_candidate" }) !== null) {
    return restoreRecoveredPreviousPair(leftover, previous, "rolled_back_invalid_next_pair");
  }
  return completeRecoveredNextPair(leftover, next, { config: isNext(config), tasks: isNext(tasks) });
}

function restoreRecoveredPreviousPair(
  leftover: Leftover<CoordinatedTransactionJournal>,
  previous: PairTexts,
  recoveryResult: string,
): RecoveryOutcome {
  const { dataFolder, transactionFolder, validatePair, journal } = leftover;
  const { id: transactionId, targets } = journal;
  const { configPath, tasksPath } = getPaths(dataFolder);
  enterPhase(leftover, "rollback_started", { recoveryResult, rollbackStartedAt: new Date().toISOString() });
  writeTextAtomic(configPath, previous.configText, { transactionId });
  verifyJsonFile(configPath, targets["config.json"].previous.checksum);
  writeTextAtomic(tasksPath, previous.tasksText, { transactionId });
  verifyJsonFile(tasksPath, targets["tasks.json"].previous.checksum);
  validatePair?.({ ...previous, label: "recovery_previous" });
  enterPhase(leftover, "rolled_back", { recoveryResult, rolledBackAt: new Date().toISOString() });
  removeTransactionFolder(transactionFolder);
  return "rolled_back";
}

function completeRecoveredNextPair(
  leftover: Leftover<CoordinatedTransactionJournal>,
  next: PairTexts,
  isWritten: { config: boolean; tasks: boolean },
): RecoveryOutcome {
  const { dataFolder, validatePair, journal } = leftover;
  const { id: transactionId, targets } = journal;
  const { configPath, tasksPath } = getPaths(dataFolder);
  const recoveryResult = "completed_coordinated_pair";
  if (!isWritten.config) {
    writeTextAtomic(configPath, next.configText, { transactionId });
    enterPhase(leftover, "config_committed", { recoveryResult });
  }
  if (!isWritten.tasks) {
    writeTextAtomic(tasksPath, next.tasksText, { transactionId });
    enterPhase(leftover, "tasks_committed", { recoveryResult });
  }
  verifyJsonFile(configPath, targets["config.json"].next.checksum);
  verifyJsonFile(tasksPath, targets["tasks.json"].next.checksum);
  validatePair?.({ ...next, label: "recovery_next" });
  finishRecoveredTransaction(leftover, recoveryResult);
  return "completed";
}

function finishRecoveredTransaction(leftover: Leftover<TransactionJournal>, recoveryResult: string): void {
  enterPhase(leftover, "verified", { recoveryResult });
  enterPhase(leftover, "completed", { completedAt: new Date().toISOString(), recoveryResult });
  removeTransactionFolder(leftover.transactionFolder);
}

function enterPhase<Journal extends TransactionJournal>(
  leftover: Leftover<Journal>,
  phase: Journal["phase"],
  added: Partial<Journal>,
): void {
  leftover.journal = updateJournalPhase(leftover.transactionFolder, leftover.journal, phase, added);
}

/** What the validator says against the pair; null when it passes. */
function findPairFault(validatePair: ValidatePair | undefined, pair: PairTexts & { label: string }): string | null {
  try {
    validatePair?.(pair);
    return null;
  } catch (error) {
    return errorMessage(error);
  }
}

function classifyTargetState(file: string, copies: TransactionCopies): TransactionTargetState {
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

function isWhole(target: TransactionTargetState): target is WholeTargetState {
  return target.state !== "missing" && target.state !== "invalid";
}

/** Whether somebody has edited one of the two files since the change was prepared. */
function isForeignPair(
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

function isNext(target: TransactionTargetState): boolean {
  return target.state === "next" || target.state === "previous_and_next";
}
