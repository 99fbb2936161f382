import assert from "node:assert/strict";
import { test } from "node:test";
import { createDataWriteQueue, DataWriteQueueError, getDataWriteQueue } from "../../../src/storage/write-queue.ts";

test("operations run one at a time in the order of admission, whatever fails", async () => {
  const queue = createDataWriteQueue();
  const events: string[] = [];
  const operation =
    (name: string, fails = false) =>
    async () => {
      events.push(`${name} starts`);
      await new Promise((resolve) => setImmediate(resolve));
      events.push(`${name} ends`);
      if (fails) throw new Error(name);
      return name;
    };
  const results = [queue.enqueue(operation("a")), queue.enqueue(operation("b", true)), queue.enqueue(operation("c"))];
  assert.deepEqual(events, []);
  assert.equal(queue.getStatus().pendingCount, 3);
  const settled = await Promise.allSettled(results);
  assert.deepEqual(
    settled.map((result) => (result.status === "fulfilled" ? result.value : String(result.reason))),
    ["a", "Error: b", "c"],
  );
  assert.deepEqual(events, ["a starts", "a ends", "b starts", "b ends", "c starts", "c ends"]);
});

test("a failure that nobody waits for does not end the process", async (t) => {
  const unhandled = t.mock.fn();
  process.on("unhandledRejection", unhandled);
  const queue = createDataWriteQueue();
  const fail = () => {
    throw new Error("lost");
  };
  queue.enqueue(fail);
  queue.enqueueExclusive(fail);
  await new Promise((resolve) => setTimeout(resolve, 5));
  process.off("unhandledRejection", unhandled);
  assert.equal(unhandled.mock.callCount(), 0);
  assert.equal(await queue.enqueue(() => "goes on"), "goes on");
});

test("an exclusive operation waits for earlier writes and keeps later ones out until it has ended", async () => {
  const queue = createDataWriteQueue({ queueName: "test" });
  const events: string[] = [];
  const earlier = queue.enqueue(() => events.push("earlier"));
  const exclusive = queue.enqueueExclusive(
    (operation) => {
      events.push("exclusive");
      const { activeOperation, exclusiveOperation, ...rest } = queue.getStatus();
      assert.deepEqual(operation, { id: "restore-1", type: "unified_restore", exclusive: true });
      assert.deepEqual(rest, { queueName: "test", pendingCount: 0 });
      assert.deepEqual(activeOperation, { ...operation, startedAt: exclusiveOperation?.startedAt });
      assert.equal(exclusiveOperation?.id, "restore-1");
      assert.equal(exclusiveOperation?.state, "active");
      throw new Error("failed");
    },
    { id: "restore-1", type: "unified_restore" },
  );

  const refusal = (code: string, statusCode: number) => (error: unknown) => {
    assert.ok(error instanceof DataWriteQueueError);
    const { reservedAt, ...reservation } = (error.details as { activeExclusiveOperation: Record<string, unknown> })
      .activeExclusiveOperation;
    assert.deepEqual([error.code, error.statusCode, typeof reservedAt], [code, statusCode, "string"]);
    assert.deepEqual(reservation, { id: "restore-1", type: "unified_restore", state: "reserved" });
    return true;
  };
  assert.throws(() => queue.enqueue(() => {}), refusal("DATA_WRITE_EXCLUSIVE_RESERVED", 503));
  assert.throws(() => queue.enqueueExclusive(() => {}), refusal("DATA_WRITE_EXCLUSIVE_CONFLICT", 409));

  await earlier;
  await assert.rejects(exclusive, /failed/);
  assert.deepEqual(events, ["earlier", "exclusive"]);
  assert.equal(queue.getStatus().exclusiveOperation, null);
  await queue.enqueue(() => {});
});

test("one folder has one queue, however it is spelled", () => {
  assert.equal(getDataWriteQueue("/some/folder"), getDataWriteQueue("/some/./folder/"));
  assert.notEqual(getDataWriteQueue("/some/folder"), getDataWriteQueue("/some/other"));
});
