import type { WriteQueueFacts } from "../../model/health.ts";
import type { DataWriteQueue } from "../storage/write-queue.ts";
import { AuthoritativeStateError } from "./failed-check.ts";

export interface QueueExpectation {
  /** "idle": nothing runs or waits. "exclusive": nothing but the given exclusive operation. */
  profile?: WriteQueueFacts["profile"];
  operationId?: string | null;
}

export type QueueVerdict = { status: "ready" } & WriteQueueFacts;

/** Raises unless the queue is in the expected state. */
export function verifyQueueStatus(
  queue: Pick<DataWriteQueue, "getStatus">,
  { profile = "idle", operationId = null }: QueueExpectation = {},
): QueueVerdict {
  const { pendingCount, activeOperation: active, exclusiveOperation: exclusive } = queue.getStatus();
  const facts: WriteQueueFacts = {
    profile,
    pendingCount,
    activeOperation: active && { id: active.id, type: active.type, exclusive: active.exclusive },
    exclusiveOperation: exclusive && { id: exclusive.id, type: exclusive.type, state: exclusive.state },
  };
  const isExpected =
    profile === "idle"
      ? !active && !exclusive
      : operationId !== null &&
        active?.id === operationId &&
        active.exclusive &&
        exclusive?.id === operationId &&
        exclusive.state === "active";
  if (isExpected && pendingCount === 0) return { status: "ready", ...facts };

  const message =
    profile === "idle"
      ? "Shared data-write queue не находится в idle state."
      : "Shared data-write queue не подтверждает текущую exclusive operation.";
  throw new AuthoritativeStateError("WRITE_QUEUE_STATE_INVALID", message, { ...facts, operationId }, "queue");
}
