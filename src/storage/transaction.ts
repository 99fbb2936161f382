import path from "node:path";
import { errorCode, errorMessage } from "../../model/coded-error.ts";
import { isPlainObject, type JsonObject } from "../../model/json.ts";
import { parseJsonText, verifyJsonFile, writeTextAtomic } from "./atomic-json.ts";
import { disk } from "./disk.ts";
import { createIdentifier } from "./identifiers.ts";
import { getPaths } from "./paths.ts";
import { removeFileWithRetries } from "./retries.ts";
import { isStored } from "./stored-text.ts";
import {
  ALLOWED_COORDINATED_TRANSACTION_TYPES,
  CONFIG_NEXT_FILE_NAME,
  CONFIG_PREVIOUS_FILE_NAME,
  COORDINATED_TRANSACTION_VERSION,
  type CoordinatedPhase,
  type CoordinatedTransactionJournal,
  type CoordinatedTransactionType,
  JOURNAL_FILE_NAME,
  prepareTransaction,
  removeTransactionFolder,
  TASKS_NEXT_FILE_NAME,
  TASKS_PREVIOUS_FILE_NAME,
  updateJournalPhase,
  type ValidatePair,
} from "./transaction-journal.ts";

interface PairTexts {
  configText: string;
  tasksText: string;
}

export interface CoordinatedTransactionOptions {
  type: CoordinatedTransactionType;
  previousConfigText: string;
  nextConfigText: string;
  previousTasksText: string;
  nextTasksText: string;
  /** False when "tasks.json" does not change. */
  writeTasks?: boolean;
  metadata?: JsonObject;
  dataFolder: string;
  transactionId?: string;
  validatePair?: ValidatePair;
  /** Called right after each phase is in the journal; a hook that raises makes the transaction fail there. */
  onPhase?: (phase: CoordinatedPhase, context: CoordinatedTransactionContext) => void;
  /** False leaves a failed transaction to the next start. */
  rollbackOnError?: boolean;
}

export interface CoordinatedTransactionContext {
  dataFolder: string;
  transactionFolder: string;
  transactionId: string;
  configPath: string;
  tasksPath: string;
  previous: PairTexts;
  next: PairTexts;
  validatePair: ValidatePair | undefined;
  writeTasks: boolean;
  /** The latest journal as written. */
  journal: CoordinatedTransactionJournal;
}

/**
 * Replaces "config.json" and "tasks.json" together: both or, after a failure, neither. Unless a hook fails at the very end,
 * an error means that neither has changed; one with a `rollbackError` leaves that to the next start.
 */
export function runConfigTasksTransaction(options: CoordinatedTransactionOptions): {
  transactionId: string;
  /** "reconciled_committed": something failed on the way, but both files hold the next texts. */
  commitOutcome: "verified" | "reconciled_committed";
} {
  // The previous texts must last too: after a failed write, a power cut could put another one beside the journal.
  disk.flushFolder(options.dataFolder);
  const context = createPreparedConfigTasksTransaction(options);
  const { transactionId } = context;
  try {
    disk.flushFolder(context.transactionFolder);
    options.onPhase?.("prepared", context);
    commitNextPair(context, options.onPhase);
  } catch (error) {
    if (context.journal.phase === "completed") {
      // A hook has failed over a change that is made. The journal stays, and must not come back in an earlier phase.
      disk.flushFolder(context.transactionFolder);
    } else if (options.rollbackOnError !== false && rollBackAfter(error, context, options.onPhase) === "next") {
      return { transactionId, commitOutcome: "reconciled_committed" };
    }
    throw error;
  }
  removeTransactionFolder(context.transactionFolder);
  return { transactionId, commitOutcome: "verified" };
}

export function createPreparedConfigTasksTransaction(
  options: CoordinatedTransactionOptions,
): CoordinatedTransactionContext {
  const { type, validatePair, metadata = {}, dataFolder } = options;
  const previous: PairTexts = { configText: options.previousConfigText, tasksText: options.previousTasksText };
  const next: PairTexts = { configText: options.nextConfigText, tasksText: options.nextTasksText };
  if (!ALLOWED_COORDINATED_TRANSACTION_TYPES.includes(type)) {
    throw new TypeError(`Неподдерживаемый тип coordinated transaction: ${type}`);
  }
  // A start must be able to read them back.
  parseJsonText(previous.configText, CONFIG_PREVIOUS_FILE_NAME);
  parseJsonText(next.configText, CONFIG_NEXT_FILE_NAME);
  parseJsonText(previous.tasksText, TASKS_PREVIOUS_FILE_NAME);
  parseJsonText(next.tasksText, TASKS_NEXT_FILE_NAME);
  validatePair?.({ ...previous, label: "previous" });
  validatePair?.({ ...next, label: "next" });

  const transactionId = options.transactionId || createIdentifier("txn");
  const { transactionFolder, journal } = prepareTransaction<CoordinatedTransactionJournal>(
    dataFolder,
    transactionId,
    (writeCopies, createdAt) => ({
      transactionVersion: COORDINATED_TRANSACTION_VERSION,
      id: transactionId,
      type,
      phase: "prepared",
      createdAt,
      updatedAt: createdAt,
      targets: {
        "config.json": writeCopies(
          [CONFIG_PREVIOUS_FILE_NAME, previous.configText],
          [CONFIG_NEXT_FILE_NAME, next.configText],
        ),
        "tasks.json": writeCopies(
          [TASKS_PREVIOUS_FILE_NAME, previous.tasksText],
          [TASKS_NEXT_FILE_NAME, next.tasksText],
        ),
      },
      metadata,
    }),
  );
  const writeTasks = options.writeTasks !== false;
  return {
    ...getPaths(dataFolder),
    transactionFolder,
    transactionId,
    previous,
    next,
    validatePair,
    writeTasks,
    journal,
  };
}

type PhaseHook = CoordinatedTransactionOptions["onPhase"];

/** The journal must last by now. A start takes the same steps to finish what a stopped program has begun. */
export function commitNextPair(context: CoordinatedTransactionContext, onPhase?: PhaseHook): void {
  const { configPath, tasksPath, transactionId, writeTasks, next } = context;
  writeIfDifferent(configPath, next.configText, transactionId);
  enterPhase(context, onPhase, "config_committed");
  if (writeTasks) writeIfDifferent(tasksPath, next.tasksText, transactionId);
  enterPhase(context, onPhase, "tasks_committed", { tasksWriteRequired: writeTasks });
  // Both new names last before the journal says so: a finished journal is never applied again.
  disk.flushFolder(context.dataFolder);
  verifyJsonFile(configPath, next.configText);
  verifyJsonFile(tasksPath, next.tasksText);
  context.validatePair?.({ ...next, label: "verified_next" });
  enterPhase(context, onPhase, "verified");
  enterPhase(context, onPhase, "completed", { completedAt: new Date().toISOString() });
}

type SettledPair = "previous" | "next";

/**
 * Brings the previous pair back, and tells which one the files hold then. Null when that fails too and leaves something to
 * settle: the error says so, and the journal stays for the next start.
 */
function rollBackAfter(error: unknown, context: CoordinatedTransactionContext, onPhase: PhaseHook): SettledPair | null {
  try {
    rollbackConfigTasksTransaction(context, errorCode(error) ?? errorMessage(error), onPhase);
    // A restore over damaged files has no other pair to go back to.
    return isSamePair(context.previous, context.next) ? "next" : "previous";
  } catch (rollbackError) {
    const settled = dropNeedlessJournal(context);
    if (settled === "previous" && context.journal.phase !== "rolled_back") onPhase?.("rolled_back", context);
    if (!settled && error instanceof Error) {
      const details = "details" in error && isPlainObject(error.details) ? error.details : {};
      Object.assign(error, {
        rollbackError,
        details: { ...details, transactionId: context.transactionId, rollbackError: errorMessage(rollbackError) },
      });
    }
    return settled;
  }
}

export function rollbackConfigTasksTransaction(
  context: CoordinatedTransactionContext,
  reason: string,
  onPhase?: PhaseHook,
): void {
  const { configPath, tasksPath, transactionId, writeTasks, previous } = context;
  enterPhase(context, onPhase, "rollback_started", {
    rollbackStartedAt: new Date().toISOString(),
    rollbackReason: reason || "runtime_error",
  });
  writeIfDifferent(configPath, previous.configText, transactionId);
  if (writeTasks) writeIfDifferent(tasksPath, previous.tasksText, transactionId);
  disk.flushFolder(context.dataFolder);
  verifyJsonFile(configPath, previous.configText);
  verifyJsonFile(tasksPath, previous.tasksText);
  context.validatePair?.({ ...previous, label: "rollback_previous" });
  enterPhase(context, onPhase, "rolled_back", { rolledBackAt: new Date().toISOString() });
  // Should the journal come back after its removal, it must not make the change after all.
  disk.flushFolder(context.transactionFolder);
  removeTransactionFolder(context.transactionFolder);
}

/**
 * A disk that is full or locked refuses the rollback as it refused the change: mostly before anything has changed, or when
 * everything has and only the journal can't be closed. Then there is nothing to settle, and the program can go on.
 */
function dropNeedlessJournal(context: CoordinatedTransactionContext): SettledPair | null {
  const { transactionFolder, previous, next } = context;
  const isNext = holdsPair(context, next);
  if (!isNext && !holdsPair(context, previous)) return null;
  try {
    disk.flushFolder(context.dataFolder);
    // A journal that stayed would be carried out at the next start, over whatever has changed since.
    removeFileWithRetries(path.join(transactionFolder, JOURNAL_FILE_NAME));
    disk.flushFolder(transactionFolder);
  } catch {
    return null;
  }
  removeTransactionFolder(transactionFolder);
  return isNext ? "next" : "previous";
}

function isSamePair(previous: PairTexts, next: PairTexts): boolean {
  return previous.configText === next.configText && previous.tasksText === next.tasksText;
}

function holdsPair({ configPath, tasksPath }: CoordinatedTransactionContext, { configText, tasksText }: PairTexts) {
  return holdsText(configPath, configText) && holdsText(tasksPath, tasksText);
}

/** A file that is right already is spared: at that moment the disk may be full, or another program hold the file. */
function writeIfDifferent(file: string, text: string, transactionId: string): void {
  if (!holdsText(file, text)) writeTextAtomic(file, text, { transactionId, lasting: false });
}

function holdsText(file: string, text: string): boolean {
  try {
    return isStored(file, text);
  } catch {
    return false;
  }
}

function enterPhase(
  context: CoordinatedTransactionContext,
  onPhase: PhaseHook,
  phase: CoordinatedPhase,
  added?: Partial<CoordinatedTransactionJournal>,
): void {
  context.journal = updateJournalPhase(context.transactionFolder, context.journal, phase, added);
  onPhase?.(phase, context);
}
