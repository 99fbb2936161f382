import { errorCode, errorMessage } from "../../model/coded-error.ts";
import type { TaskStorageStatus } from "../../model/health.ts";
import { cloneJson } from "../../model/json.ts";
import type { TaskState } from "../../model/tasks/state.ts";
import { disk } from "../storage/disk.ts";
import { TaskStoreError } from "./store-error.ts";

/** What one step has to tell. The next step's record says nothing of it. */
export type StepFacts = Partial<
  Omit<TaskStorageStatus, "status" | "code" | "message" | "details" | "revision" | "fileExists" | "initializedAt">
>;

export type StorageStatus = ReturnType<typeof createStorageStatus>;

/** Whether the task storage may be used, and why not: all that the store remembers besides what it has read. */
export function createStorageStatus(tasksPath: string) {
  let status: TaskStorageStatus = {
    status: "uninitialized",
    code: null,
    message: null,
    details: null,
    revision: null,
    lastKnownRevision: null,
    lastKnownNextTaskNumber: null,
    fileExists: exists(tasksPath),
    initializedAt: null,
  };

  return {
    get: () => cloneJson(status),

    assertReady(): void {
      if (status.status === "ready") return;
      const message = "Task Tracker storage заблокирован. Исправьте tasks.json или восстановите backup.";
      const details = { storageCode: status.code, storageMessage: status.message };
      throw new TaskStoreError("TASKS_STORAGE_BLOCKED", message, details, 503);
    },

    markReady({ revision, nextTaskNumber }: TaskState, facts: StepFacts = {}): void {
      status = {
        status: "ready",
        code: null,
        message: null,
        details: null,
        revision,
        lastKnownRevision: Math.max(status.lastKnownRevision ?? 0, revision),
        lastKnownNextTaskNumber: Math.max(status.lastKnownNextTaskNumber ?? 0, nextTaskNumber),
        fileExists: true,
        initializedAt: status.initializedAt ?? new Date().toISOString(),
        ...facts,
      };
    },

    markBlocked(error: unknown, facts: StepFacts = {}): void {
      status = {
        status: "blocked",
        code: errorCode(error) ?? "TASKS_STORAGE_BLOCKED",
        message: errorMessage(error),
        details: (error as { details?: unknown } | null)?.details ?? null,
        revision: null,
        lastKnownRevision: status.lastKnownRevision,
        lastKnownNextTaskNumber: status.lastKnownNextTaskNumber,
        fileExists: exists(tasksPath),
        initializedAt: status.initializedAt ?? new Date().toISOString(),
        ...facts,
      };
    },
  };
}

/** Never raises: the store is made as the program loads, before the start can tell what is wrong with the folder. */
function exists(file: string): boolean {
  try {
    return disk.stat(file) !== null;
  } catch {
    return false;
  }
}
