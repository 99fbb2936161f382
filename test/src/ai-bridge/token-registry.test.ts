import assert from "node:assert/strict";
import { test } from "node:test";
import { createImportPreviews } from "../../../src/ai-bridge/import-previews.ts";
import { createRecoveryGate } from "../../../src/gate/gate.ts";

const MINUTE = 60_000;
const checksum = (letter: string) => letter.repeat(64);

function setUp() {
  const clock = { time: Date.parse("2030-01-15T10:00:00Z") };
  const gate = createRecoveryGate();
  gate.enterNormal();
  const limits = { ttlMs: 10 * MINUTE, maxEntries: 3, maxEntryBytes: 200, maxTotalBytes: 400 };
  const options = { recoveryGate: gate, limits, now: () => new Date(clock.time) };
  const previews = createImportPreviews<{ previewChecksum: string; text: string }>("cards", options);
  const create = (text = "") => previews.create({ previewChecksum: checksum("a"), text }).token;
  return { previews, create, gate, clock };
}

const refusal = (ending: string, details?: object) => ({
  code: `AI_CARDS_IMPORT_PREVIEW_${ending}`,
  ...(details && { details }),
});

test("a token lives for ten minutes, is remembered as expired for ten more, and then is unknown", () => {
  const { previews, create, clock } = setUp();
  const token = create();
  clock.time += 10 * MINUTE - 1;
  assert.equal(previews.read(token).state, "active");
  clock.time += 1;
  assert.throws(() => previews.read(token), refusal("TOKEN_EXPIRED", { state: "expired" }));
  clock.time += 10 * MINUTE;
  for (const unknown of [token, "a".repeat(39), `${"a".repeat(42)}+`]) {
    assert.throws(() => previews.read(unknown), refusal("TOKEN_NOT_FOUND"));
  }
});

test("one operation at a time holds an entry, which then outlives its time", () => {
  const { previews, create, gate, clock } = setUp();
  const [applied, stuck] = [create(), create()];
  for (const token of [applied, stuck]) previews.reserve(token);
  clock.time += 60 * MINUTE;
  assert.throws(() => previews.reserve(applied), refusal("RESERVED", { state: "reserved", terminalReason: null }));

  gate.enterRecovery();
  previews.close(applied, "consumed", "applied");
  assert.throws(() => previews.release(stuck, "stopped"), { code: "RECOVERY_GATE_BLOCKED" });
  gate.enterNormal();
  for (const token of [applied, stuck]) assert.throws(() => previews.read(token), refusal("TOKEN_EXPIRED"));
});

test("a released entry can be used again, a closed one tells why not", () => {
  const { previews, create } = setUp();
  const token = create();
  const { operationId } = previews.reserve(token);
  previews.release(token, "backup_failed");
  assert.notEqual(previews.reserve(token).operationId, operationId);
  previews.close(token, "uncertain", "lost");
  const details = { state: "uncertain", terminalReason: "lost" };
  assert.throws(() => previews.read(token), { ...refusal("UNCERTAIN", details), statusCode: 503 });
  assert.throws(() => previews.close(token, "consumed", "applied"), refusal("UNCERTAIN"));
});

test("a payload is replaced only by somebody who has seen the latest one", () => {
  const { previews, create } = setUp();
  const token = create("first");
  const change = (text: string) => ({ previewChecksum: checksum("b"), text });
  assert.throws(() => previews.update(token, checksum("a"), change("я".repeat(100))), refusal("ENTRY_TOO_LARGE"));
  previews.read(token).payload.text = "changed copy";
  assert.equal(previews.read(token).payload.text, "first");
  assert.equal(previews.update(token, checksum("A"), change("second")).payload.text, "second");
  assert.throws(() => previews.update(token, checksum("a"), change("third")), refusal("STALE"));
});

test("the registry takes no more entries and bytes than it may", () => {
  const { previews, create, clock } = setUp();
  const first = create("x".repeat(90));
  create("x".repeat(90));
  assert.throws(() => create("x".repeat(10)), refusal("REGISTRY_MEMORY_LIMIT", { maxTotalBytes: 400 }));
  clock.time += 10 * MINUTE;
  for (let count = 0; count < 3; count += 1) create();
  assert.throws(() => create(), refusal("REGISTRY_FULL", { maxEntries: 3 }));
  assert.throws(() => previews.read(first), refusal("TOKEN_EXPIRED"));
});
