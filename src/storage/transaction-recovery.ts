import path from "node:path";
import { errorCode, errorMessage } from "../../model/coded-error.ts";
import { readTextIfExists, verifyJsonFile, writeTextAtomic } from "./atomic-json.ts";
import { disk } from "./disk.ts";
import {
  classifyTargetState,
  createTransactionRecoveryError,
  hasAllCopies,
  isAllWritten,
  isForeignPair,
  isNext,
  isOver,
  isSuperseded,
  isUnprepared,
  isWhole,
  listLeftoverTransactions,
  mayBeConfirmed,
  mayBeHalfDone,
  readTransactionFile,
  readTransactionJournal,
  TRANSACTION_RECOVERY_CODE,
  type TransactionTargetState,
} from "./leftover-transaction.ts";
import { DATA_FOLDER, getPaths, getTransactionsFolder } from "./paths.ts";
import {
  type ConfigTransactionJournal,
  type CoordinatedTransactionJournal,
  JOURNAL_FILE_NAME,
  removeTransactionFolder,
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
  return listLeftoverTransactions(dataFolder).map((transactionId) => {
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
  if (isSuperseded(dataFolder, journal)) {
    removeTransactionFolder(transactionFolder);
    return `discarded_stale_${journal.phase}`;
  }
  const leftover = { dataFolder, transactionFolder, validatePair };
  return journal.transactionVersion === 1
    ? recoverConfigTransactionFolder({ ...leftover, journal })
    : recoverCoordinatedTransactionFolder({ ...leftover, journal });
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
  const isOvertaken =
    journal.phase === "completed" ||
    (isAllWritten(journal) && current.state === "unknown") ||
    !hasAllCopies(transactionFolder, files);
  if (isOvertaken && isWhole(current) && fitsTasks(current.text, leftover)) {
    removeTransactionFolder(transactionFolder);
    return `discarded_stale_${journal.phase}`;
  }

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
      if (mayBeConfirmed(journal)) {
        settle(nextText, files.next, `completed_${current.state}_target`);
        return "completed";
      }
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

/** Before the first "tasks.json" there is nothing to hold the configuration against. */
function fitsTasks(configText: string, { dataFolder, validatePair }: Leftover<ConfigTransactionJournal>): boolean {
  const tasksText = readTextIfExists(getPaths(dataFolder).tasksPath);
  if (tasksText === null) return true;
  return findPairFault(validatePair, { configText, tasksText, label: "recovery_current_after_terminal" }) === null;
}

function recoverCoordinatedTransactionFolder(leftover: Leftover<CoordinatedTransactionJournal>): RecoveryOutcome {
  const { dataFolder, transactionFolder, validatePair, journal } = leftover;
  const { id: transactionId, type: transactionType, phase, targets } = journal;
  const { configPath, tasksPath } = getPaths(dataFolder);
  const config = classifyTargetState(configPath, targets["config.json"]);
  const tasks = classifyTargetState(tasksPath, targets["tasks.json"]);
  const isHandChanged = isForeignPair(journal, config, tasks);
  const isUseless = isHandChanged || !Object.values(targets).every((copies) => hasAllCopies(transactionFolder, copies));
  const discarded =
    discardStaleTerminalJournalIfSafe(leftover, config, tasks) ??
    (isUseless ? discardUselessJournalIfSafe(leftover, config, tasks) : null);
  if (discarded) return discarded;

  const previous = {
    configText: readTransactionFile(transactionFolder, targets["config.json"].previous),
    tasksText: readTransactionFile(transactionFolder, targets["tasks.json"].previous),
  };
  const next = {
    configText: readTransactionFile(transactionFolder, targets["config.json"].next),
    tasksText: readTransactionFile(transactionFolder, targets["tasks.json"].next),
  };
  if (isHandChanged) {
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
  const isDamaged = !isWhole(config) || !isWhole(tasks);
  if (phase === "rollback_started" || phase === "rolled_back" || (isDamaged && !mayBeConfirmed(journal))) {
    return restoreRecoveredPreviousPair(leftover, previous, "rolled_back_incomplete_pair");
  }
  if (findPairFault(validatePair, { ...next, label: "recovery_next_candidate" }) !== null) {
    return restoreRecoveredPreviousPair(leftover, previous, "rolled_back_invalid_next_pair");
  }
  return completeRecoveredNextPair(leftover, next, { config: isNext(config), tasks: isNext(tasks) });
}

/** A finished transaction is history, and later changes may stand on it: it never writes over a sound pair. */
function discardStaleTerminalJournalIfSafe(
  { transactionFolder, validatePair, journal }: Leftover<CoordinatedTransactionJournal>,
  config: TransactionTargetState,
  tasks: TransactionTargetState,
): RecoveryOutcome | null {
  const { id: transactionId, phase } = journal;
  if (!isOver(journal) || !isWhole(config) || !isWhole(tasks)) return null;
  const current = { configText: config.text, tasksText: tasks.text, label: "recovery_current_after_terminal" };
  const validationError = findPairFault(validatePair, current);
  if (validationError === null) {
    removeTransactionFolder(transactionFolder);
    return `discarded_stale_${phase}`;
  }
  if (config.state !== "unknown" && tasks.state !== "unknown") return null;
  throw createTransactionRecoveryError(
    "Terminal coordinated journal устарел, но текущая pair не прошла semantic validation.",
    { transactionId, transactionFolder, phase, validationError },
  );
}

/**
 * The files have been edited since the change was made or interrupted, or the journal's own copies are damaged. A sound
 * pair then counts for more than the open journal, unless one of the two may be half of the change.
 */
function discardUselessJournalIfSafe(
  { transactionFolder, validatePair, journal }: Leftover<CoordinatedTransactionJournal>,
  config: TransactionTargetState,
  tasks: TransactionTargetState,
): RecoveryOutcome | null {
  if (!isWhole(config) || !isWhole(tasks) || mayBeHalfDone(journal, config, tasks)) return null;
  const current = { configText: config.text, tasksText: tasks.text, label: "recovery_current_changed" };
  if (findPairFault(validatePair, current) !== null) return null;
  removeTransactionFolder(transactionFolder);
  return `discarded_stale_${journal.phase}`;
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
  // A phase never goes back: the next start would take a change that may be confirmed for an unfinished one.
  const isCommitted = mayBeConfirmed(journal);
  if (!isWritten.config) {
    writeTextAtomic(configPath, next.configText, { transactionId });
    if (!isCommitted) enterPhase(leftover, "config_committed", { recoveryResult });
  }
  if (!isWritten.tasks) {
    writeTextAtomic(tasksPath, next.tasksText, { transactionId });
    if (!isCommitted) enterPhase(leftover, "tasks_committed", { recoveryResult });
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
