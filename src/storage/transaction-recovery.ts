import path from "node:path";
import { errorCode, errorMessage } from "../../model/coded-error.ts";
import { readTextIfExists, verifyJsonFile, writeTextAtomic } from "./atomic-json.ts";
import { disk } from "./disk.ts";
import {
  createTransactionRecoveryError,
  inspectTargets,
  isEdited,
  isOver,
  isSuperseded,
  isUnprepared,
  isWhole,
  mayBeConfirmed,
  mayBeHalfDone,
  readTransactionFile,
  readTransactionJournal,
  sortLeftoverTransactions,
  TRANSACTION_RECOVERY_CODE,
  type TransactionTarget,
} from "./leftover-transaction.ts";
import { DATA_FOLDER, getPaths, getTransactionsFolder } from "./paths.ts";
import {
  type ConfigTransactionJournal,
  type CoordinatedTransactionJournal,
  JOURNAL_FILE_NAME,
  removeTransactionFolder,
  type TransactionCopies,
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
  if (!disk.stat(getTransactionsFolder(dataFolder))) return [];
  // A killed program can leave names that are not on the disk yet. They must last before anything builds on them.
  disk.flushFolder(dataFolder);
  return sortLeftoverTransactions(dataFolder).map((transactionFolder) => {
    const transactionId = path.basename(transactionFolder);
    try {
      return { transactionId, result: recoverTransactionFolder(dataFolder, transactionFolder, validatePair) };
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
  const targets = inspectTargets(dataFolder, journal);
  const leftover = { dataFolder, transactionFolder, validatePair, targets };
  if (isOvertaken({ ...leftover, journal })) {
    removeTransactionFolder(transactionFolder);
    return `discarded_stale_${journal.phase}`;
  }
  checkCopies(leftover);
  return journal.transactionVersion === 1
    ? settleConfigChange({ ...leftover, journal })
    : settlePairChange({ ...leftover, journal });
}

interface Leftover<Journal extends TransactionJournal> {
  dataFolder: string;
  transactionFolder: string;
  validatePair: ValidatePair | undefined;
  targets: TransactionTarget[];
  /** The latest journal as written. */
  journal: Journal;
}

/**
 * Whether the files count for more than the journal: other changes have followed, or the two are sound and the journal is
 * finished, knows nothing of what they hold, or has lost a copy. Only a change that may be half done is settled all the same.
 */
function isOvertaken(leftover: Leftover<TransactionJournal>): boolean {
  const { dataFolder, journal, targets } = leftover;
  if (mayBeHalfDone(journal, targets)) return false;
  if (isSuperseded(dataFolder, journal)) return true;
  const isUseless = isOver(journal) || isEdited(journal, targets) || !hasAllCopies(leftover);
  return isUseless && targets.every(isWhole) && findCurrentFault(leftover) === null;
}

function hasAllCopies(leftover: Leftover<TransactionJournal>): boolean {
  try {
    checkCopies(leftover);
    return true;
  } catch {
    return false;
  }
}

/** Raises what is wrong with the first copy that can't be used. */
function checkCopies({ transactionFolder, targets }: Omit<Leftover<TransactionJournal>, "journal">): void {
  for (const { copies } of targets) {
    readTransactionFile(transactionFolder, copies.previous);
    readTransactionFile(transactionFolder, copies.next);
  }
}

function settleConfigChange(leftover: Leftover<ConfigTransactionJournal>): RecoveryOutcome {
  const { transactionFolder, journal, targets } = leftover;
  if (isEdited(journal, targets)) {
    throw createTransactionRecoveryError(
      "Текущий config.json не совпадает ни с previous, ни с next transaction state.",
      { transactionId: journal.id, transactionType: journal.type, transactionFolder },
    );
  }
  const state = targets[0]?.state;
  const isDamaged = !targets.every(isWhole);
  const isUndone = isDamaged && !mayBeConfirmed(journal);
  putInPlace(leftover, isUndone ? "previous" : "next");
  const result = isUndone ? "rolled_back" : "completed";
  const origin = isDamaged ? `${state}_target` : state === "previous" ? "from_previous" : "existing_next";
  finishRecoveredTransaction(leftover, `${result}_${origin}`);
  return result;
}

function settlePairChange(leftover: Leftover<CoordinatedTransactionJournal>): RecoveryOutcome {
  const { transactionFolder, journal, targets } = leftover;
  const { id: transactionId, type: transactionType, phase } = journal;
  if (isEdited(journal, targets)) {
    const [configState, tasksState] = targets.map(({ state }) => state);
    throw isOver(journal)
      ? createTransactionRecoveryError(
          "Terminal coordinated journal устарел, но текущая pair не прошла semantic validation.",
          { transactionId, transactionFolder, phase, validationError: findCurrentFault(leftover) },
        )
      : createTransactionRecoveryError(
          "Текущая coordinated pair не совпадает ни с previous, ни с next transaction state.",
          { transactionId, transactionType, transactionFolder, configState, tasksState },
        );
  }
  const validationError = findCopyFault(leftover, "previous");
  if (validationError !== null) {
    throw createTransactionRecoveryError("Previous coordinated transaction pair не прошла semantic validation.", {
      transactionId,
      transactionFolder,
      validationError,
    });
  }
  const isDamaged = !targets.every(isWhole);
  if (phase === "rollback_started" || phase === "rolled_back" || (isDamaged && !mayBeConfirmed(journal))) {
    return rollBack(leftover, "rolled_back_incomplete_pair");
  }
  if (findCopyFault(leftover, "next") !== null) return rollBack(leftover, "rolled_back_invalid_next_pair");
  putInPlace(leftover, "next");
  finishRecoveredTransaction(leftover, "completed_coordinated_pair");
  return "completed";
}

function rollBack(leftover: Leftover<CoordinatedTransactionJournal>, recoveryResult: string): RecoveryOutcome {
  enterPhase(leftover, "rollback_started", { recoveryResult, rollbackStartedAt: new Date().toISOString() });
  putInPlace(leftover, "previous");
  enterPhase(leftover, "rolled_back", { recoveryResult, rolledBackAt: new Date().toISOString() });
  removeTransactionFolder(leftover.transactionFolder);
  return "rolled_back";
}

/** Writes the copies over whatever else the files hold. */
function putInPlace(
  { transactionFolder, journal, targets }: Leftover<TransactionJournal>,
  copy: keyof TransactionCopies,
): void {
  for (const { file, copies, checksum } of targets) {
    const wanted = copies[copy];
    if (checksum !== wanted.checksum) {
      writeTextAtomic(file, readTransactionFile(transactionFolder, wanted), { transactionId: journal.id });
    }
    verifyJsonFile(file, wanted.checksum);
  }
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

/** What the validator says against the files as they are. */
function findCurrentFault({ dataFolder, validatePair }: Leftover<TransactionJournal>): string | null {
  const { configPath, tasksPath } = getPaths(dataFolder);
  const tasksText = readTextIfExists(tasksPath);
  // Before the first "tasks.json" there is nothing to hold the configuration against.
  if (tasksText === null) return null;
  const configText = readTextIfExists(configPath) ?? "";
  return findPairFault(validatePair, { configText, tasksText, label: "recovery_current_after_terminal" });
}

function findCopyFault(
  { transactionFolder, validatePair, journal: { targets } }: Leftover<CoordinatedTransactionJournal>,
  copy: keyof TransactionCopies,
): string | null {
  return findPairFault(validatePair, {
    configText: readTransactionFile(transactionFolder, targets["config.json"][copy]),
    tasksText: readTransactionFile(transactionFolder, targets["tasks.json"][copy]),
    label: `recovery_${copy}_candidate`,
  });
}

/** Null when the pair passes. */
function findPairFault(validatePair: ValidatePair | undefined, pair: Parameters<ValidatePair>[0]): string | null {
  try {
    validatePair?.(pair);
    return null;
  } catch (error) {
    return errorMessage(error);
  }
}
