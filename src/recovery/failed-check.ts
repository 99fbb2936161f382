import { CodedError, errorCode, errorMessage } from "../../model/coded-error.ts";
import type { BlockingIssue, GateState } from "../../model/health.ts";
import { TRANSACTION_RECOVERY_CODE } from "../storage/transaction-journal.ts";

/** What was being checked when a failure came up. */
export type CheckStage =
  "filesystem" | "transactions" | "config" | "tasks" | "semantic" | "task_store" | "queue" | "reload" | "authoritative";

export class AuthoritativeStateError extends CodedError {
  static override readonly statusCode = 503;
  readonly stage: CheckStage;

  constructor(code: string, message: string, details: unknown = null, stage: CheckStage = "authoritative") {
    super(code, message, details);
    this.stage = stage;
  }
}

/** The state in which the gate holds the program, and the one issue that it tells the user. */
export interface FailureClass {
  primaryState: GateState;
  blockingIssues: [BlockingIssue];
}

interface StageClass {
  primaryState: GateState;
  code: string;
  message: string;
  /** The error itself says more to the user than the general message. */
  tellsError?: true;
  /** For an error of that code the issue has a code of its own. */
  missingFile?: { sourceCode: string; code: string };
}

const RELOAD_FAILED: StageClass = {
  primaryState: "authoritative_reload_failed",
  code: "AUTHORITATIVE_RELOAD_FAILED",
  message: "Authoritative state после Recovery не подтверждён.",
};

const STAGE_CLASSES: Record<CheckStage, StageClass> = {
  filesystem: {
    primaryState: "filesystem_unavailable",
    code: "FILESYSTEM_UNAVAILABLE",
    message: "Filesystem недоступен для authoritative validation.",
  },
  transactions: {
    primaryState: "transaction_recovery_required",
    code: "TRANSACTION_RECOVERY_FAILED",
    message: "Transaction recovery не завершён.",
  },
  config: {
    primaryState: "config_invalid",
    code: "CONFIG_INVALID",
    message: "Config не прошёл structural validation.",
    tellsError: true,
    missingFile: { sourceCode: "CONFIG_MISSING", code: "CONFIG_MISSING" },
  },
  tasks: {
    primaryState: "tasks_invalid",
    code: "TASKS_INVALID",
    message: "Tasks не прошли structural validation.",
    tellsError: true,
    missingFile: { sourceCode: "TASKS_FILE_MISSING", code: "TASKS_MISSING" },
  },
  semantic: {
    primaryState: "semantic_pair_invalid",
    code: "SEMANTIC_PAIR_INVALID",
    message: "Config + Tasks не прошли semantic validation.",
    tellsError: true,
  },
  task_store: {
    primaryState: "task_store_blocked",
    code: "TASK_STORE_BLOCKED",
    message: "Task Store не принял authoritative state.",
    tellsError: true,
  },
  queue: {
    primaryState: "write_queue_unavailable",
    code: "WRITE_QUEUE_UNAVAILABLE",
    message: "Shared data-write queue недоступна.",
    tellsError: true,
  },
  reload: RELOAD_FAILED,
  authoritative: RELOAD_FAILED,
};

/** They tell of the disk, not of the data, whatever was being checked. */
const FILESYSTEM_CODES = ["EACCES", "EBUSY", "EMFILE", "ENFILE", "ENOSPC", "EPERM", "EROFS"];

export function classifyFailure(error: unknown, stage: CheckStage = stageOf(error)): FailureClass {
  const sourceCode = errorCode(error);
  const { primaryState, code, message, tellsError, missingFile } = STAGE_CLASSES[judgingStage(sourceCode, stage)];
  const issue: BlockingIssue = {
    code: missingFile && missingFile.sourceCode === sourceCode ? missingFile.code : code,
    message: (tellsError && errorMessage(error)) || message,
    sourceCode,
    retryable: true,
  };
  return { primaryState, blockingIssues: [issue] };
}

/** The stage that the error itself names, else the given one. */
export function stageOf(error: unknown, stage: CheckStage = "authoritative"): CheckStage {
  return error instanceof AuthoritativeStateError ? error.stage : stage;
}

function judgingStage(sourceCode: string | null, stage: CheckStage): CheckStage {
  if (stage === "filesystem" || FILESYSTEM_CODES.includes(sourceCode ?? "")) return "filesystem";
  return sourceCode === TRANSACTION_RECOVERY_CODE ? "transactions" : stage;
}
