/*
 * Starts the real server inside the test process and checks what a start prints and what its
 * health route answers. `start` silences the console with mocks, waits until the server listens,
 * asks for its health and hands back the answer with the captured lines, which each test then
 * judges. The tests share one temporary data folder, so the one that expects a fresh folder has to
 * stay first.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import fs from "node:fs";
import type { AddressInfo } from "node:net";
import os from "node:os";
import path from "node:path";
import test, { type TestContext } from "node:test";
import type { ServerOptions } from "../../server.ts";
import { send } from "./http-client.ts";

// The stores fix their folder when they load.
const dataFolder = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-quillet-start-"));
process.env.TAMSEL_QUILLET_DATA_DIR = dataFolder;
process.env.TAMSEL_QUILLET_LEGACY_CONFIG_PATH = path.join(dataFolder, "no-legacy-config.json");
/**
 * A static import would be evaluated before the two assignments above, and the stores would settle
 * on another folder.
 */
const { startServer } = await import("../../server.ts");
test.after(() => fs.rmSync(dataFolder, { recursive: true, force: true }));

/** Starts on a free port, and reads what the start says and what the health answer is then. */
async function start(context: TestContext, options: ServerOptions = {}) {
  const log = context.mock.method(console, "log", () => {}).mock;
  const errors = context.mock.method(console, "error", () => {}).mock;
  const { server, startupResult } = startServer({ port: 0, ...options });
  // Registered before the first assertion, so a test that fails closes its server too.
  context.after(() => void server.close());
  // The server must not listen yet: `once` hears only later events and would wait forever for one
  // that has passed.
  assert.equal(server.listening, false);
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const health = JSON.parse((await send(port, { path: "/api/health" })).text);
  const lines = (mock: typeof log) => mock.calls.map((call) => call.arguments[0]);
  return { port, startupResult, health, output: lines(log), errors: lines(errors) };
}

test("a fresh folder starts in normal mode", async (context) => {
  const { port, health, output, errors } = await start(context);
  assert.deepEqual(output, [
    "Stable card ID migration: initialized.",
    "Task storage: created, revision 1.",
    "Recovery Gate: Normal Mode.",
    "Server build: RELEASE_V1_1_1",
    `Tamsel Quillet запущен: http://127.0.0.1:${port}`,
  ]);
  assert.deepEqual(errors, []);
  const { status, mode, ready, primaryState, gateVersion, taskStorage } = health;
  assert.deepEqual([status, mode, ready, primaryState, gateVersion], ["healthy", "normal", true, "healthy", 3]);
  assert.deepEqual([taskStorage.status, taskStorage.created, taskStorage.revision], ["ready", true, 1]);
});

test("the cookies of other local programs, as many as a browser keeps, don't lock the page out", async (context) => {
  const { port } = await start(context);
  // 180 cookies of 4096 bytes, sent as one of 737,280 characters. Node's default limit for all
  // headers is 16 KiB, and a server that kept it would answer 431.
  const Cookie = `a=${"x".repeat(180 * 4096)}`;
  assert.equal((await send(port, { path: "/api/health", headers: { Cookie } })).status, 200);
});

test("a start that breaks off still serves the page, in recovery mode", async (context) => {
  // The code of the error has to arrive as `sourceCode`; an error without one gives null there.
  for (const [error, sourceCode] of [
    [Object.assign(new Error("no access"), { code: "EACCES" }), "EACCES"],
    [new Error("no code"), null],
  ] as const) {
    const startupRunner = () => {
      throw error;
    };
    const { startupResult, health, errors } = await start(context, { startupRunner });
    assert.equal(startupResult.ok, false);
    assert.deepEqual([health.mode, health.primaryState], ["recovery", "recovery_only"]);
    const message = "Startup orchestration завершился непредвиденной ошибкой.";
    const code = "STARTUP_ORCHESTRATION_FAILED";
    assert.deepEqual(health.blockingIssues, [{ code, message, sourceCode, retryable: true }]);
    // Just the last two lines count, as others may be printed before them.
    assert.deepEqual(errors.slice(-2), ["Recovery Gate: Recovery Mode (recovery_only).", `${code}: ${message}`]);
  }
});
