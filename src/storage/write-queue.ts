/*
 * Runs the writes of a data folder one at a time, in the order of admission. Each admitted
 * executor is chained to the promise of the one before it, so the queue is a promise tail plus a
 * few variables that its closures share. An exclusive operation also sets a reservation as it is
 * admitted: what was admitted earlier still runs first, while newcomers are refused until it has
 * ended. An executor must not await a normal write that it enqueues on its own queue, since each
 * would wait for the other.
 */
import path from "node:path";
import { CodedError } from "../../model/coded-error.ts";
import { createIdentifier } from "./identifiers.ts";

/** What an executor learns about itself. */
export interface DataWriteOperation {
  id: string;
  type: string;
  exclusive: boolean;
}

export type DataWriteExecutor<Result> = (operation: DataWriteOperation) => Result | Promise<Result>;

export interface ExclusiveReservation {
  id: string;
  type: string;
  state: "reserved" | "active";
  reservedAt: string;
  startedAt: string | null;
}

export interface DataWriteQueueStatus {
  queueName: string;
  /** Admitted and not yet started. */
  pendingCount: number;
  activeOperation: (DataWriteOperation & { startedAt: string }) | null;
  exclusiveOperation: ExclusiveReservation | null;
}

export interface DataWriteQueue {
  /** Runs the executor after everything admitted before it; a refused admission is raised inside the call. */
  enqueue<Result>(executor: DataWriteExecutor<Result>, options?: { type?: string }): Promise<Result>;
  /** As `enqueue`, and from this call until the operation has ended nothing else is admitted. */
  enqueueExclusive<Result>(
    executor: DataWriteExecutor<Result>,
    options?: { id?: string; type?: string },
  ): Promise<Result>;
  getStatus(): DataWriteQueueStatus;
}

export class DataWriteQueueError extends CodedError {
  static override readonly statusCode = 503;
}

const queues = new Map<string, DataWriteQueue>();

/** The one queue of a data folder: whoever changes its files does so here. */
export function getDataWriteQueue(dataFolder: string): DataWriteQueue {
  // Resolving makes relative and absolute spellings of one folder share a queue; two queues would
  // run their writes side by side.
  const queueName = path.resolve(dataFolder || "default");
  let queue = queues.get(queueName);
  if (!queue) {
    queue = createDataWriteQueue({ queueName });
    queues.set(queueName, queue);
  }
  return queue;
}

export function createDataWriteQueue({ queueName = "default" }: { queueName?: string } = {}): DataWriteQueue {
  let lastAdmitted: Promise<unknown> = Promise.resolve();
  let pendingCount = 0;
  let active: DataWriteQueueStatus["activeOperation"] = null;
  let reservation: ExclusiveReservation | null = null;

  function admit<Result>(executor: DataWriteExecutor<Result>, operation: DataWriteOperation): Promise<Result> {
    pendingCount += 1;
    // Even on an idle queue the executor starts after this call has returned, so the operation
    // counts as pending first.
    const result = lastAdmitted.then(() => run(executor, operation));
    // A failure belongs to its own caller. Unhandled here it would end the process.
    lastAdmitted = result.catch(() => {});
    return result;
  }

  async function run<Result>(executor: DataWriteExecutor<Result>, operation: DataWriteOperation): Promise<Result> {
    const startedAt = new Date().toISOString();
    // Only one reservation can exist at a time, so an exclusive operation finds its own here.
    const reserved = operation.exclusive ? reservation : null;
    pendingCount -= 1;
    active = { ...operation, startedAt };
    if (reserved) Object.assign(reserved, { state: "active", startedAt });
    try {
      // Without the await, the finally block would run while an asynchronous executor was still at
      // work, and lift the reservation too early.
      return await executor(operation);
    } finally {
      active = null;
      if (reserved) reservation = null;
    }
  }

  return {
    enqueue(executor, { type = "data_write" } = {}) {
      assertExecutor(executor);
      if (reservation) throw reservedError(reservation);
      return admit(executor, { id: createIdentifier("data_write"), type, exclusive: false });
    },
    enqueueExclusive(executor, { id, type = "exclusive_data_write" } = {}) {
      if (reservation) throw conflictError(reservation);
      assertExecutor(executor);
      const operation = { id: id || createIdentifier("exclusive_write"), type, exclusive: true };
      const reservedAt = new Date().toISOString();
      // Set in the same synchronous call as the admission, so no other write slips in between.
      // With two writes enqueued just before, pendingCount becomes 3 and the state stays
      // "reserved" until both have settled, even if they fail.
      reservation = { id: operation.id, type, state: "reserved", reservedAt, startedAt: null };
      return admit(executor, operation);
    },
    // The operations are copied, so a caller can't alter the queue's state through them.
    getStatus: () => ({
      queueName,
      pendingCount,
      activeOperation: active && { ...active },
      exclusiveOperation: reservation && { ...reservation },
    }),
  };
}

function assertExecutor(executor: unknown): void {
  if (typeof executor !== "function") throw new TypeError("Data write operation должна быть функцией.");
}

function reservedError(reservation: ExclusiveReservation): DataWriteQueueError {
  return new DataWriteQueueError(
    "DATA_WRITE_EXCLUSIVE_RESERVED",
    "Новая normal write отклонена: exclusive data operation уже зарезервирована.",
    reservationDetails(reservation),
  );
}

function conflictError(reservation: ExclusiveReservation): DataWriteQueueError {
  return new DataWriteQueueError(
    "DATA_WRITE_EXCLUSIVE_CONFLICT",
    "Другая exclusive data operation уже выполняется или ожидает выполнения.",
    reservationDetails(reservation),
    409,
  );
}

/**
 * Picks out plain values, so the error keeps the state of the moment of refusal when the
 * reservation later turns "active".
 */
function reservationDetails({ id, type, state, reservedAt }: ExclusiveReservation) {
  return { activeExclusiveOperation: { id, type, state, reservedAt } };
}
