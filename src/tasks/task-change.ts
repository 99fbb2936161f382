/** The change of "tasks.json" alone: what every task, status and settings operation goes through. */

import { errorCode } from "../../model/coded-error.ts";
import type { DashboardConfig } from "../../model/dashboard.ts";
import { cloneJson, isPlainObject } from "../../model/json.ts";
import type { TaskState } from "../../model/tasks/state.ts";
import { normalizeAndValidateTasksState } from "../../model/tasks/validate.ts";
import { verifyJsonFile, writeTextAtomic } from "../storage/atomic-json.ts";
import { settleFailedWrite } from "./failed-write.ts";
import { TaskStoreError } from "./store-error.ts";
import {
  assertExpectedRevision,
  assertSameRevision,
  judgeStoredPair,
  type StoreParts,
  type TakenSnapshot,
  takeSnapshot,
} from "./store-parts.ts";
import { copyState, type StoredPair } from "./stored-pair.ts";
import { serializeTasksState } from "./tasks-text.ts";

export type TaskChangePhase =
  | "queued"
  | "preflight_validated"
  | "candidate_validated"
  | "backup_created"
  | "write_started"
  | "committed"
  | "reconciled_committed"
  | "not_committed"
  | "rolled_back"
  | "ambiguous";

export interface StoreMutationOptions {
  /** The revision that the change was built on. */
  expectedRevision: number;
  /** Names the change for the gate, in its snapshot and in the storage status. */
  reason?: string;
  protectedSnapshot?: boolean;
  /** What a failed write means: "verified_or_fail_closed" finds out what the file holds, and blocks when it can't tell. */
  commitPolicy?: "standard" | "verified_or_fail_closed";
  preflight?: (context: StoreMutationContext) => unknown;
  /** Edits the working copy, or returns another state. */
  mutate?: (draft: TaskState, context: StoreMutationContext) => unknown;
  onPhase?: (phase: TaskChangePhase, info?: unknown) => void;
  /** Raising stops the change at that point. */
  assertAllowedInsideQueue?: (point: "queued" | "before_backup" | "before_write") => void;
}

/** Each look at a document gives a copy of its own. */
export interface StoreMutationContext {
  readonly config: DashboardConfig;
  readonly configChecksum: string;
  readonly currentState: TaskState;
  readonly currentTasksText: string;
}

export interface StoreMutationResult {
  readonly state: TaskState;
  revision: number;
  commitOutcome: "verified" | "reconciled_committed";
  snapshot: TakenSnapshot;
}

/** Runs inside the write queue. Nothing is written before the new state has passed every rule and a snapshot is taken. */
export async function changeTasks(parts: StoreParts, options: StoreMutationOptions): Promise<StoreMutationResult> {
  const { expectedRevision, onPhase = () => {}, assertAllowedInsideQueue: assertAllowed = () => {} } = options;
  const { files, status } = parts;
  status.assertReady();
  onPhase("queued");
  assertAllowed("queued");
  assertExpectedRevision(expectedRevision);
  const previous = files.read();
  assertSameRevision(expectedRevision, previous.state.revision);

  const context = createContext(previous);
  await options.preflight?.(context);
  onPhase("preflight_validated");
  const draft = copyState(previous.state);
  const returned = await options.mutate?.(draft, context);
  const next = createNextPair(previous, returned === undefined ? draft : returned);
  onPhase("candidate_validated");

  assertAllowed("before_backup");
  const reason = (options.reason || "task_mutation").trim();
  const snapshot = protect(parts, previous, { reason, protected: options.protectedSnapshot });
  onPhase("backup_created", snapshot);
  assertAllowed("before_write");
  onPhase("write_started");

  const facts = { lastSnapshotPath: snapshot.directoryPath, lastMutationReason: reason };
  try {
    const transactionId = `tasks_revision_${next.state.revision}`;
    writeTextAtomic(files.tasksPath, next.tasksText.bytes, { transactionId });
    verifyJsonFile(files.tasksPath, next.tasksText.bytes);
    files.remember(next);
    status.markReady(next.state, facts);
    onPhase("committed");
    // The next snapshot names the checksum of this text. There is time for it once the answer is on its way.
    setImmediate(() => next.tasksText.checksum);
    return createResult(next, "verified", snapshot);
  } catch (error) {
    if (options.commitPolicy !== "verified_or_fail_closed") {
      judgeStoredPair(parts);
      throw error;
    }
    settleFailedWrite(error, parts, { previous, next }, onPhase);
    status.markReady(next.state, { ...facts, lastCommitOutcome: "reconciled_committed" });
    onPhase("reconciled_committed");
    return createResult(next, "reconciled_committed", snapshot);
  }
}

function createContext({ config, configText, state, tasksText }: StoredPair): StoreMutationContext {
  return {
    configChecksum: configText.checksum,
    get config() {
      return cloneJson(config);
    },
    get currentState() {
      return copyState(state);
    },
    get currentTasksText() {
      return tasksText.text;
    },
  };
}

/** Whatever revision the change has put there, the next one follows. */
function createNextPair(previous: StoredPair, candidate: unknown): StoredPair {
  if (!isPlainObject(candidate)) {
    const message = "Task mutation должна вернуть state-объект или изменить draft.";
    throw new TaskStoreError("TASKS_MUTATION_RESULT_INVALID", message);
  }
  candidate.revision = previous.state.revision + 1;
  const state = normalizeAndValidateTasksState(candidate, { config: previous.config, previous: previous.state });
  return { ...previous, state, tasksText: serializeTasksState(state) };
}

function protect(parts: StoreParts, pair: StoredPair, options: { reason: string; protected?: boolean }): TakenSnapshot {
  try {
    return takeSnapshot(parts, pair, options);
  } catch (error) {
    const message = "Не удалось создать unified snapshot перед Task mutation.";
    const details = { mutationPhase: "backup", causeCode: errorCode(error) };
    throw new TaskStoreError("TASKS_SNAPSHOT_FAILED", message, details, 500, error);
  }
}

function createResult(
  { state }: StoredPair,
  commitOutcome: StoreMutationResult["commitOutcome"],
  snapshot: TakenSnapshot,
): StoreMutationResult {
  return {
    get state() {
      return copyState(state);
    },
    revision: state.revision,
    commitOutcome,
    snapshot,
  };
}
