import { randomUUID } from "node:crypto";
import path from "node:path";
import { errorCode, errorMessage } from "../../model/coded-error.ts";
import { isPlainObject, type JsonObject } from "../../model/json.ts";
import {
  checksumText,
  ensureFolder,
  parseJsonText,
  removeFileWithRetries,
  verifyJsonFile,
  writeTextAtomic,
} from "./atomic-json.ts";
import { disk } from "./disk.ts";
import { DATA_FOLDER, getPaths, getTransactionsFolder } from "./paths.ts";
import {
  ALLOWED_CONFIG_TRANSACTION_TYPES,
  ALLOWED_COORDINATED_TRANSACTION_TYPES,
  CONFIG_NEXT_FILE_NAME,
  CONFIG_PREVIOUS_FILE_NAME,
  CONFIG_TRANSACTION_VERSION,
  COORDINATED_TRANSACTION_VERSION,
  type ConfigPhase,
  type ConfigTransactionJournal,
  type ConfigTransactionType,
  type CoordinatedPhase,
  type CoordinatedTransactionJournal,
  type CoordinatedTransactionType,
  JOURNAL_FILE_NAME,
  removeTransactionFolder,
  TASKS_NEXT_FILE_NAME,
  TASKS_PREVIOUS_FILE_NAME,
  type TransactionCopies,
  type TransactionJournal,
  updateJournalPhase,
  writeJournal,
} from "./transaction-journal.ts";

/** Raises when the two texts are no consistent configuration and task file. */
export type ValidatePair = (pair: { configText: string; tasksText: string; label: string }) => void;

export interface ConfigTransactionOptions {
  type: ConfigTransactionType;
  previousText: string;
  nextText: string;
  metadata?: JsonObject;
  dataFolder?: string;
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

interface PairTexts {
  previousConfigText: string;
  nextConfigText: string;
  previousTasksText: string;
  nextTasksText: string;
}

export interface CoordinatedTransactionOptions extends PairTexts {
  type: CoordinatedTransactionType;
  /** False when "tasks.json" does not change. */
  writeTasks?: boolean;
  metadata?: JsonObject;
  dataFolder?: string;
  transactionId?: string;
  validatePair?: ValidatePair;
  /** As for a configuration-only transaction. */
  onPhase?: (phase: CoordinatedPhase, context: CoordinatedTransactionContext) => void;
  /** False leaves a failed transaction to the next start. */
  rollbackOnError?: boolean;
}

export interface CoordinatedTransactionContext extends PairTexts {
  dataFolder: string;
  transactionFolder: string;
  transactionId: string;
  configPath: string;
  tasksPath: string;
  validatePair: ValidatePair | undefined;
  writeTasks: boolean;
  /** The latest journal as written. */
  journal: CoordinatedTransactionJournal;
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

  options.onPhase?.("prepared", context);
  writeTextAtomic(targetPath, nextText, { transactionId });
  enterPhase("config_committed");
  verifyJsonFile(targetPath, context.journal.files.next.checksum);
  enterPhase("verified");
  enterPhase("completed", { completedAt: new Date().toISOString() });
  removeTransactionFolder(transactionFolder);
  return parseJsonText(nextText, "config.json");
}

/** Replaces "config.json" and "tasks.json" together: both or, after a failure, neither. */
export function runConfigTasksTransaction(options: CoordinatedTransactionOptions): {
  config: unknown;
  tasks: unknown;
  transactionId: string;
} {
  const context = createPreparedConfigTasksTransaction(options);
  try {
    options.onPhase?.("prepared", context);
    commitNextPair(context, options.onPhase);
  } catch (error) {
    if (context.journal.phase === "completed") {
      // The change is made. The journal stays, and must not come back in an earlier phase after later changes.
      disk.flushFolder(context.transactionFolder);
    } else if (options.rollbackOnError !== false) {
      rollBackAfter(error, context, options.onPhase);
    }
    throw error;
  }
  removeTransactionFolder(context.transactionFolder);
  return {
    config: parseJsonText(context.nextConfigText, "config.json"),
    tasks: parseJsonText(context.nextTasksText, "tasks.json"),
    transactionId: context.transactionId,
  };
}

export function createPreparedConfigTransaction(options: ConfigTransactionOptions): ConfigTransactionContext {
  const { type, previousText, nextText, metadata = {}, dataFolder = DATA_FOLDER } = options;
  if (!ALLOWED_CONFIG_TRANSACTION_TYPES.includes(type)) {
    throw new TypeError(`Неподдерживаемый тип config transaction: ${type}`);
  }
  assertJsonText(previousText, CONFIG_PREVIOUS_FILE_NAME);
  assertJsonText(nextText, CONFIG_NEXT_FILE_NAME);

  const transactionId = options.transactionId || createTransactionId();
  const transactionFolder = createTransactionFolder(dataFolder, transactionId);
  const journal = prepareJournal(transactionFolder, (createdAt): ConfigTransactionJournal => {
    const files = writeCopies(transactionFolder, transactionId, {
      previous: [CONFIG_PREVIOUS_FILE_NAME, previousText],
      next: [CONFIG_NEXT_FILE_NAME, nextText],
    });
    return {
      transactionVersion: CONFIG_TRANSACTION_VERSION,
      id: transactionId,
      type,
      phase: "prepared",
      createdAt,
      updatedAt: createdAt,
      targetFile: "config.json",
      files,
      metadata,
    };
  });
  const { configPath: targetPath } = getPaths(dataFolder);
  return { dataFolder, targetPath, transactionFolder, transactionId, previousText, nextText, journal };
}

export function createPreparedConfigTasksTransaction(
  options: CoordinatedTransactionOptions,
): CoordinatedTransactionContext {
  const { type, previousConfigText, nextConfigText, previousTasksText, nextTasksText } = options;
  const { validatePair, metadata = {}, dataFolder = DATA_FOLDER } = options;
  if (!ALLOWED_COORDINATED_TRANSACTION_TYPES.includes(type)) {
    throw new TypeError(`Неподдерживаемый тип coordinated transaction: ${type}`);
  }
  assertJsonText(previousConfigText, CONFIG_PREVIOUS_FILE_NAME);
  assertJsonText(nextConfigText, CONFIG_NEXT_FILE_NAME);
  assertJsonText(previousTasksText, TASKS_PREVIOUS_FILE_NAME);
  assertJsonText(nextTasksText, TASKS_NEXT_FILE_NAME);
  validatePair?.({ configText: previousConfigText, tasksText: previousTasksText, label: "previous" });
  validatePair?.({ configText: nextConfigText, tasksText: nextTasksText, label: "next" });

  const transactionId = options.transactionId || createTransactionId();
  const transactionFolder = createTransactionFolder(dataFolder, transactionId);
  const journal = prepareJournal(transactionFolder, (createdAt): CoordinatedTransactionJournal => {
    const targets = {
      "config.json": writeCopies(transactionFolder, transactionId, {
        previous: [CONFIG_PREVIOUS_FILE_NAME, previousConfigText],
        next: [CONFIG_NEXT_FILE_NAME, nextConfigText],
      }),
      "tasks.json": writeCopies(transactionFolder, transactionId, {
        previous: [TASKS_PREVIOUS_FILE_NAME, previousTasksText],
        next: [TASKS_NEXT_FILE_NAME, nextTasksText],
      }),
    };
    return {
      transactionVersion: COORDINATED_TRANSACTION_VERSION,
      id: transactionId,
      type,
      phase: "prepared",
      createdAt,
      updatedAt: createdAt,
      targets,
      metadata,
    };
  });
  const { configPath, tasksPath } = getPaths(dataFolder);
  return {
    dataFolder,
    transactionFolder,
    transactionId,
    configPath,
    tasksPath,
    previousConfigText,
    nextConfigText,
    previousTasksText,
    nextTasksText,
    validatePair,
    writeTasks: options.writeTasks !== false,
    journal,
  };
}

type PhaseHook = CoordinatedTransactionOptions["onPhase"];

function commitNextPair(context: CoordinatedTransactionContext, onPhase: PhaseHook): void {
  const { configPath, tasksPath, transactionId, writeTasks, nextConfigText, nextTasksText } = context;
  const { targets } = context.journal;
  writeTextAtomic(configPath, nextConfigText, { transactionId, lasting: false });
  enterPhase(context, onPhase, "config_committed");
  if (writeTasks) writeTextAtomic(tasksPath, nextTasksText, { transactionId, lasting: false });
  enterPhase(context, onPhase, "tasks_committed", { tasksWriteRequired: writeTasks });
  // Both new names last before the journal says so: a finished journal is never applied again.
  disk.flushFolder(context.dataFolder);
  verifyJsonFile(configPath, targets["config.json"].next.checksum);
  verifyJsonFile(tasksPath, targets["tasks.json"].next.checksum);
  context.validatePair?.({ configText: nextConfigText, tasksText: nextTasksText, label: "verified_next" });
  enterPhase(context, onPhase, "verified");
  enterPhase(context, onPhase, "completed", { completedAt: new Date().toISOString() });
}

/** Brings the previous pair back; when that fails too, the error says so and the journal stays for the next start. */
function rollBackAfter(error: unknown, context: CoordinatedTransactionContext, onPhase: PhaseHook): void {
  try {
    rollbackConfigTasksTransaction(context, onPhase, errorCode(error) ?? errorMessage(error));
  } catch (rollbackError) {
    if (!(error instanceof Error) || dropUnusedJournal(context)) return;
    const details = "details" in error && isPlainObject(error.details) ? error.details : {};
    Object.assign(error, {
      rollbackError,
      details: { ...details, transactionId: context.transactionId, rollbackError: errorMessage(rollbackError) },
    });
  }
}

function rollbackConfigTasksTransaction(
  context: CoordinatedTransactionContext,
  onPhase: PhaseHook,
  reason: string,
): void {
  const { configPath, tasksPath, transactionId, writeTasks, previousConfigText, previousTasksText } = context;
  const { targets } = context.journal;
  enterPhase(context, onPhase, "rollback_started", {
    rollbackStartedAt: new Date().toISOString(),
    rollbackReason: reason || "runtime_error",
  });
  writeTextAtomic(configPath, previousConfigText, { transactionId, lasting: false });
  if (writeTasks) writeTextAtomic(tasksPath, previousTasksText, { transactionId, lasting: false });
  disk.flushFolder(context.dataFolder);
  verifyJsonFile(configPath, targets["config.json"].previous.checksum);
  verifyJsonFile(tasksPath, targets["tasks.json"].previous.checksum);
  context.validatePair?.({ configText: previousConfigText, tasksText: previousTasksText, label: "rollback_previous" });
  enterPhase(context, onPhase, "rolled_back", { rolledBackAt: new Date().toISOString() });
  removeTransactionFolder(context.transactionFolder);
}

/**
 * A disk that is full or locked refuses the rollback as it refused the change, mostly before anything has changed. Then
 * there is nothing to settle, and the program can go on.
 */
function dropUnusedJournal({
  dataFolder,
  configPath,
  tasksPath,
  transactionFolder,
  journal,
}: CoordinatedTransactionContext) {
  try {
    verifyJsonFile(configPath, journal.targets["config.json"].previous.checksum);
    verifyJsonFile(tasksPath, journal.targets["tasks.json"].previous.checksum);
    disk.flushFolder(dataFolder);
    // A journal that stayed would bring the failed change back at the next start.
    removeFileWithRetries(path.join(transactionFolder, JOURNAL_FILE_NAME));
  } catch {
    return false;
  }
  removeTransactionFolder(transactionFolder);
  return true;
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

export function createTransactionId(): string {
  return `txn_${randomUUID().replaceAll("-", "")}`;
}

/** Refuses a text that a start could not read back, before anything is written. */
function assertJsonText(text: string, label: string): void {
  parseJsonText(text, label);
}

function createTransactionFolder(dataFolder: string, transactionId: string): string {
  const folder = path.join(getTransactionsFolder(dataFolder), transactionId);
  if (disk.stat(folder)) throw new Error(`Transaction уже существует: ${transactionId}`);
  ensureFolder(folder);
  return folder;
}

/** What a failed preparation leaves is of no use, and would take the last space of a disk that is full. */
function prepareJournal<Journal extends TransactionJournal>(
  transactionFolder: string,
  writeCopies: (createdAt: string) => Journal,
): Journal {
  try {
    const journal = writeCopies(new Date().toISOString());
    writeJournal(transactionFolder, journal);
    return journal;
  } catch (error) {
    removeTransactionFolder(transactionFolder);
    throw error;
  }
}

function writeCopies(
  transactionFolder: string,
  transactionId: string,
  copies: Record<"previous" | "next", [name: string, text: string]>,
): TransactionCopies {
  const write = ([name, text]: [string, string]) => {
    writeTextAtomic(path.join(transactionFolder, name), text, { transactionId, lasting: false });
    return { name, checksum: checksumText(text) };
  };
  return { previous: write(copies.previous), next: write(copies.next) };
}
