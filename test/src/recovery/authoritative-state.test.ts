import assert from "node:assert/strict";
import { test } from "node:test";
import type { TaskStorageStatus } from "../../../model/health.ts";
import { createRecoveryGate } from "../../../src/gate/gate.ts";
import { createAuthoritativeStateService, type ValidationOptions } from "../../../src/recovery/authoritative-state.ts";
import { createStartupService } from "../../../src/recovery/startup.ts";
import { replaceDisk } from "../../../src/storage/disk.ts";
import { getDataWriteQueue } from "../../../src/storage/write-queue.ts";
import { createTasksStore } from "../../../src/tasks/store.ts";
import { createMemoryDisk } from "../storage/memory-disk.ts";

const dataFolder = "/data";
const wrong = "0".repeat(64);

interface Question extends ValidationOptions {
  /** What the task store says after it has read the files. */
  reloaded?: Partial<TaskStorageStatus>;
}

/** What a restore asks after it has written, and the verdict that it must get. */
const questions: [what: string, question: Question, primaryState: string, sourceCode?: string][] = [
  ["what it wrote", { expectedRevision: 1 }, "healthy"],
  [
    "another configuration",
    { expectedConfigChecksum: wrong },
    "authoritative_reload_failed",
    "AUTHORITATIVE_CONFIG_CHECKSUM_MISMATCH",
  ],
  [
    "another task file",
    { expectedTasksChecksum: wrong },
    "authoritative_reload_failed",
    "AUTHORITATIVE_TASKS_CHECKSUM_MISMATCH",
  ],
  ["another revision", { expectedRevision: 2 }, "authoritative_reload_failed", "AUTHORITATIVE_REVISION_MISMATCH"],
  [
    "a task store that stayed behind",
    { reloaded: { status: "ready", revision: 7 } },
    "authoritative_reload_failed",
    "AUTHORITATIVE_TASK_STORE_REVISION_MISMATCH",
  ],
  [
    "a task store that refused the files",
    { reloaded: { status: "blocked", code: "INVALID_JSON" } },
    "authoritative_reload_failed",
    "INVALID_JSON",
  ],
  [
    "a task store that can't reach the files",
    { reloaded: { status: "blocked", code: "EPERM" } },
    "filesystem_unavailable",
    "EPERM",
  ],
  ["another operation at work", { operationId: "other" }, "write_queue_unavailable", "WRITE_QUEUE_STATE_INVALID"],
];

test("a restore is confirmed only when the disk, the task store and the write queue agree with it", async (context) => {
  context.after(replaceDisk(createMemoryDisk()));
  const tasksStore = createTasksStore({ dataFolder });
  createStartupService({ dataFolder, tasksStore, recoveryGate: createRecoveryGate() }).runStartup();
  const dataWriteQueue = getDataWriteQueue(dataFolder);

  for (const [what, { reloaded, ...question }, primaryState, sourceCode] of questions) {
    const reloadTaskStorage = () => ({ ...tasksStore.reloadTasksStorage(), ...reloaded });
    const service = createAuthoritativeStateService({ dataFolder, dataWriteQueue, reloadTaskStorage });
    const verdict = await dataWriteQueue.enqueueExclusive(({ id: operationId }) =>
      service.validate({ operationId, ...question }),
    );
    assert.deepEqual([verdict.primaryState, verdict.blockingIssues[0]?.sourceCode], [primaryState, sourceCode], what);
    assert.equal(verdict.ok, primaryState === "healthy", what);
  }
});
