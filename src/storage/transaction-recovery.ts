import path from "node:path";
import { errorCode, errorMessage } from "../../model/coded-error.ts";
import { isJson, readTextIfExists, verifyJsonFile, writeTextAtomic } from "./atomic-json.ts";
import { disk } from "./disk.ts";
import { DATA_FOLDER, getPaths, getTransactionsFolder } from "./paths.ts";
import { readStoredText } from "./stored-text.ts";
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
  const previousText = readTransactionFile(transactionFolder, files.previous);
  const nextText = readTransactionFile(transactionFolder, files.next);
  const settle = (text: string, recoveryResult: string) => {
    writeTextAtomic(configPath, text, { transactionId });
    verifyJsonFile(configPath, text);
    finishRecoveredTransaction(leftover, recoveryResult);
  };
  const { state } = classifyTargetState(configPath, files);
  switch (state) {
    case "missing":
    case "invalid":
      settle(previousText, `rolled_back_${state}_target`);
      return "rolled_back";
    case "next":
    case "previous_and_next":
      finishRecoveredTransaction(leftover, "completed_existing_next");
      return "completed";
    case "previous":
      settle(nextText, "completed_from_previous");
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
  const readPair = (copy: keyof TransactionCopies): PairTexts => ({
    configText: readTransactionFile(transactionFolder, targets["config.json"][copy]),
    tasksText: readTransactionFile(transactionFolder, targets["tasks.json"][copy]),
  });
  const previous = readPair("previous");
  const next = readPair("next");
  const config = classifyTargetState(configPath, targets["config.json"]);
  const tasks = classifyTargetState(tasksPath, targets["tasks.json"]);
  if (isForeign(config, journal, "currentConfigChecksum") || isForeign(tasks, journal, "currentTasksChecksum")) {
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
  const isBroken = [config, tasks].some(({ state }) => state === "missing" || state === "invalid");
  if (phase === "rollback_started" || isBroken) {
    return restoreRecoveredPreviousPair(leftover, previous, "rolled_back_incomplete_pair");
  }
  if (findPairFault(validatePair, { ...next, label: "recovery_next_candidate" }) !== null) {
    return restoreRecoveredPreviousPair(leftover, previous, "rolled_back_invalid_next_pair");
  }
  return completeRecoveredNextPair(leftover, next);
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

/** Neither copy, nor the damaged file that a restore had set out to replace: somebody has edited it since. */
function isForeign(
  { state, checksum }: TransactionTargetState,
  { type, metadata }: CoordinatedTransactionJournal,
  recordedChecksum: "currentConfigChecksum" | "currentTasksChecksum",
): boolean {
  if (state !== "unknown") return false;
  const replacesDamagedPair = type === "unified_restore" && metadata?.damagedCurrentPair === true;
  return !replacesDamagedPair || metadata[recordedChecksum] !== checksum;
}

function restoreRecoveredPreviousPair(
  leftover: Leftover<CoordinatedTransactionJournal>,
  previous: PairTexts,
  recoveryResult: string,
): RecoveryOutcome {
  const { dataFolder, transactionFolder, validatePair, journal } = leftover;
  const { configPath, tasksPath } = getPaths(dataFolder);
  enterPhase(leftover, "rollback_started", { recoveryResult, rollbackStartedAt: new Date().toISOString() });
  writeTextAtomic(configPath, previous.configText, { transactionId: journal.id });
  verifyJsonFile(configPath, previous.configText);
  writeTextAtomic(tasksPath, previous.tasksText, { transactionId: journal.id });
  verifyJsonFile(tasksPath, previous.tasksText);
  validatePair?.({ ...previous, label: "recovery_previous" });
  enterPhase(leftover, "rolled_back", { recoveryResult, rolledBackAt: new Date().toISOString() });
  removeTransactionFolder(transactionFolder);
  return "rolled_back";
}

function completeRecoveredNextPair(
  leftover: Leftover<CoordinatedTransactionJournal>,
  next: PairTexts,
): RecoveryOutcome {
  const { dataFolder, validatePair, journal } = leftover;
  const { configPath, tasksPath } = getPaths(dataFolder);
  const recoveryResult = "completed_coordinated_pair";
  if (readTextIfExists(configPath) !== next.configText) {
    writeTextAtomic(configPath, next.configText, { transactionId: journal.id });
    enterPhase(leftover, "config_committed", { recoveryResult });
  }
  if (readTextIfExists(tasksPath) !== next.tasksText) {
    writeTextAtomic(tasksPath, next.tasksText, { transactionId: journal.id });
    enterPhase(leftover, "tasks_committed", { recoveryResult });
  }
  verifyJsonFile(configPath, next.configText);
  verifyJsonFile(tasksPath, next.tasksText);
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
