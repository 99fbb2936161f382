import { errorCode } from "../../model/coded-error.ts";
import { writeTextAtomic } from "../storage/atomic-json.ts";
import { disk } from "../storage/disk.ts";
import { readStoredText, type StoredText } from "../storage/stored-text.ts";
import { TaskStoreError } from "./store-error.ts";
import type { StoreParts } from "./store-parts.ts";
import type { StoredPair } from "./stored-pair.ts";
import type { StoreMutationOptions } from "./task-change.ts";

/**
 * Finds out what a failed write of "tasks.json" has left. Returns when the new text is there after all; otherwise it
 * raises, with the old text back in place or, when nobody can tell what the file holds, with the store blocked.
 */
export function settleFailedWrite(
  writeError: unknown,
  parts: StoreParts,
  { previous, next }: { previous: StoredPair; next: StoredPair },
  onPhase: NonNullable<StoreMutationOptions["onPhase"]>,
): void {
  const { files, status } = parts;
  const causeCode = errorCode(writeError);
  const found = readIgnoringErrors(files.tasksPath);

  if (previous.tasksText.equals(found)) {
    status.markReady(previous.state);
    onPhase("not_committed");
    const details = { mutationPhase: "write", commitState: "not_committed", causeCode };
    throw new TaskStoreError("TASKS_ATOMIC_WRITE_FAILED", "Atomic Task write не был зафиксирован.", details);
  }

  try {
    if (next.tasksText.equals(found)) {
      // The write may have failed while its name was being made to last.
      disk.flushFolder(parts.dataFolder);
      return;
    }
    rollBack(files.tasksPath, previous);
  } catch (rollbackError) {
    const ambiguous = new TaskStoreError(
      "TASKS_COMMIT_STATE_AMBIGUOUS",
      "Состояние Task commit неоднозначно. Требуется Recovery.",
      {
        mutationPhase: "ambiguous",
        persistedChecksum: found?.checksum ?? null,
        previousChecksum: previous.tasksText.checksum,
        nextChecksum: next.tasksText.checksum,
        operationCauseCode: causeCode,
        rollbackCauseCode: errorCode(rollbackError),
      },
      503,
    );
    status.markBlocked(ambiguous);
    onPhase("ambiguous");
    throw ambiguous;
  }
  status.markReady(previous.state);
  onPhase("rolled_back");
  const message = "Atomic Task write завершился ошибкой и был полностью откачен.";
  const details = { mutationPhase: "rollback", commitState: "rolled_back", causeCode };
  throw new TaskStoreError("TASKS_ATOMIC_WRITE_FAILED", message, details);
}

function readIgnoringErrors(file: string): StoredText | null {
  try {
    return readStoredText(file);
  } catch {
    return null;
  }
}

function rollBack(tasksPath: string, { tasksText, state }: StoredPair): void {
  writeTextAtomic(tasksPath, tasksText.bytes, { transactionId: `tasks_rollback_${state.revision}` });
  if (tasksText.equals(readStoredText(tasksPath))) return;
  const message = "Rollback checksum не совпал с исходным Tasks state.";
  throw new TaskStoreError("TASKS_ROLLBACK_CHECKSUM_MISMATCH", message);
}
