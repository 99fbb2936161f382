import assert from "node:assert/strict";
import path from "node:path";
import { afterEach, beforeEach, test } from "node:test";
import express from "express";
import { createRecoveryRouter } from "../../../src/recovery/routes.ts";
import { writeTextAtomic } from "../../../src/storage/atomic-json.ts";
import { createPreparedConfigTransaction } from "../../../src/storage/config-transaction.ts";
import { type Disk, replaceDisk } from "../../../src/storage/disk.ts";
import { serve } from "../http-client.ts";
import { createMemoryDisk } from "../storage/memory-disk.ts";
import { createPair, dataFolder, startRecovery, writePair } from "./set-up.ts";

const pair = createPair();
let restoreDisk: () => void;
beforeEach(() => {
  restoreDisk = replaceDisk(createMemoryDisk());
  writePair(pair);
});
afterEach(() => restoreDisk());

test("the recovery center can look, try and restore", async (context) => {
  const app = express().use(express.json(), createRecoveryRouter({ service: startRecovery() }));
  const { send } = await serve(context, app);
  const call = async (method: string, path: string, body?: unknown) => {
    const text = body === undefined ? "" : JSON.stringify(body);
    const headers = text ? { "Content-Type": "application/json", "Content-Length": Buffer.byteLength(text) } : {};
    const answer = await send({ method, path, headers, body: text });
    return { status: answer.status, ...JSON.parse(answer.text) };
  };

  const { data: overview } = await call("GET", "/overview");
  assert.deepEqual([overview.gate.mode, overview.recoverySources.total], ["normal", 1]);
  assert.deepEqual([overview.capabilities.applyRestore, overview.capabilities.manualSnapshot], [true, false]);
  const { data: catalog } = await call("GET", "/snapshots");
  const sourceId = catalog.sources[0].id;
  const { data: preview } = await call("POST", "/preview", { sourceId });
  const { data: result } = await call("POST", "/apply", { sourceId, previewToken: preview.previewToken });
  assert.equal(result.authoritativeResult.primaryState, "healthy");

  const refusals: [body: unknown, path: string, status: number, code: string][] = [
    [undefined, "/preview", 400, "RECOVERY_SOURCE_ID_REQUIRED"],
    [undefined, "/apply", 400, "RECOVERY_SOURCE_ID_REQUIRED"],
    [[], "/apply", 400, "RECOVERY_APPLY_PAYLOAD_INVALID"],
    [{ sourceId, previewToken: "1" }, "/apply", 400, "RECOVERY_PREVIEW_TOKEN_INVALID"],
  ];
  for (const [body, path, status, code] of refusals) {
    const answer = await call("POST", path, body);
    assert.deepEqual([answer.status, answer.ok, answer.error.code], [status, false, code]);
  }

  // An interrupted change is for the next start to settle.
  const texts = { previousText: pair.config, nextText: pair.config };
  const { transactionFolder } = createPreparedConfigTransaction({
    dataFolder,
    type: "config_backup_restore",
    ...texts,
  });
  const { previewToken } = (await call("POST", "/preview", { sourceId })).data;
  const apply = () => call("POST", "/apply", { sourceId, previewToken });
  assert.equal((await apply()).error.code, "RECOVERY_TRANSACTION_CONFLICT");
  assert.equal((await call("GET", "/overview")).data.transactions.pending, 1);
  writeTextAtomic(path.join(transactionFolder, "transaction.json"), "{");
  assert.equal((await apply()).error.code, "RECOVERY_TRANSACTION_CONFLICT");

  const log = context.mock.method(console, "error", () => {});
  const restoreRead = replaceDisk((real: Disk) => ({
    ...real,
    read: (file) => {
      throw Object.assign(new Error(`EIO: i/o error, open '${path.resolve(file)}'`), { code: "EIO" });
    },
  }));
  const { status, error } = await call("GET", "/overview");
  restoreRead();
  assert.deepEqual([status, error.code, error.message], [500, "EIO", "EIO: i/o error, open '[redacted-path]'"]);
  assert.equal(log.mock.calls[0]?.arguments[0].scope, "recovery_api");
});
