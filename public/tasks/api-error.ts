import { PageApiError, type PageApiErrorOptions } from "../ui/api-error.ts";

/** After these nobody can say yet which data are in force. */
const UNCERTAIN_RESTORES = [
  "RECOVERY_RELOAD_FAILED",
  "RECOVERY_RELOAD_UNAVAILABLE",
  "RECOVERY_AUTHORITATIVE_VERIFICATION_FAILED",
  "RECOVERY_AUTHORITATIVE_RETRY_FAILED",
  "RECOVERY_ROLLBACK_INCOMPLETE",
];

/** Every failure of the task screens, from a request or of the page's own making. */
export class TasksApiError extends PageApiError {
  constructor(message = "", options: PageApiErrorOptions = {}) {
    super(message || "Операция Task API завершилась ошибкой.", "TASK_API_FAILED", options);
    this.name = "TasksApiError";
  }

  get isStorageBlocked(): boolean {
    return this.code === "TASKS_STORAGE_BLOCKED";
  }

  /**
   * The server may have made the change all the same: nothing proves the contrary but its own refusal. A disk that another
   * program holds for a moment, for one, can fail after the tasks were written.
   */
  get isOutcomeUnknown(): boolean {
    return !this.isRecoveryGateBlocked && !this.isStorageBlocked && !(this.status >= 400 && this.status < 500);
  }

  get isRevisionConflict(): boolean {
    return this.code === "TASKS_REVISION_CONFLICT";
  }

  get isConfigConflict(): boolean {
    return this.code === "CONFIG_CHECKSUM_CONFLICT";
  }

  get isPreviewStale(): boolean {
    return this.code === "PROJECT_LIFECYCLE_PREVIEW_STALE";
  }

  get isRecoveryPreviewStale(): boolean {
    return this.code === "RECOVERY_PREVIEW_STALE";
  }

  get isRecoveryUnavailable(): boolean {
    return this.code === "RECOVERY_OPERATION_UNAVAILABLE";
  }

  get isRecoveryStateUncertain(): boolean {
    return UNCERTAIN_RESTORES.includes(this.code);
  }
}

/** What the page refuses by itself. */
export function refusal(code: string, message: string, details?: object, status?: number): TasksApiError {
  return new TasksApiError(message, { code, details, status });
}

/** The same error, or one that carries what another part of the page has raised. */
export function toTasksApiError(failure: unknown): TasksApiError {
  if (failure instanceof TasksApiError) return failure;
  const message = failure instanceof Error ? failure.message : "";
  return new TasksApiError(message || "Task operation failed.", { cause: failure });
}
