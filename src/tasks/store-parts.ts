/** What reading and both kinds of change share. */

import { CodedError } from "../../model/coded-error.ts";
import type { RecoveryGate } from "../gate/gate.ts";
import type { SnapshotManifest } from "../storage/snapshot-folders.ts";
import { type CreateSnapshotOptions, createUnifiedSnapshot } from "../storage/snapshots.ts";
import { TaskStoreError } from "./store-error.ts";
import type { StorageStatus } from "./store-status.ts";
import type { StoredPair, StoredPairReader } from "./stored-pair.ts";

export type StoreGate = Pick<RecoveryGate, "assertNormalMutationAllowed" | "enterRecovery" | "getSnapshot">;

export interface StoreParts {
  dataFolder: string;
  /** Null for a store of its own: nobody is asked, nobody is told. */
  gate: StoreGate | null;
  files: StoredPairReader;
  status: StorageStatus;
}

export interface TakenSnapshot {
  directoryPath: string;
  manifest: SnapshotManifest;
}

/**
 * Reads both files and notes whether they may be used. A disk that can't be read for a moment, or a file that another
 * program holds, says nothing about the data: that refuses this one request, and the store goes on.
 */
export function readUsablePair({ files, status }: StoreParts): StoredPair {
  try {
    const pair = files.read();
    status.markReady(pair.state);
    return pair;
  } catch (error) {
    if (error instanceof CodedError) status.markBlocked(error);
    throw error;
  }
}

/** After a failed write what lies on the disk decides whether the store goes on; the write's own error is raised. */
export function judgeStoredPair(parts: StoreParts): void {
  try {
    readUsablePair(parts);
  } catch {
    // The status tells it.
  }
}

export function takeSnapshot(
  { dataFolder }: StoreParts,
  { configText, tasksText }: StoredPair,
  options: Pick<CreateSnapshotOptions, "reason" | "protected">,
): TakenSnapshot {
  const { directoryPath, manifest } = createUnifiedSnapshot({ dataFolder, configText, tasksText, ...options });
  return { directoryPath, manifest };
}

export function assertExpectedRevision(expectedRevision: unknown): void {
  if (Number.isInteger(expectedRevision) && (expectedRevision as number) >= 1) return;
  const message = "Для Task mutation нужен положительный expectedRevision.";
  throw new TaskStoreError("TASKS_EXPECTED_REVISION_INVALID", message, { expectedRevision }, 400);
}

export function assertSameRevision(expectedRevision: unknown, actualRevision: number): void {
  if (expectedRevision === actualRevision) return;
  const message = "Task state изменился. Требуется загрузить актуальную revision.";
  throw new TaskStoreError("TASKS_REVISION_CONFLICT", message, { expectedRevision, actualRevision }, 409);
}
