import assert from "node:assert/strict";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import test from "node:test";
import type { TaskStorageStatus } from "../../model/health.ts";
import { createRecoveryGate } from "../../src/gate/gate.ts";
import { type Call, serve } from "./http-client.ts";

// The stores fix their folder when they load.
const dataFolder = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-quillet-app-"));
process.env.TAMSEL_QUILLET_DATA_DIR = dataFolder;
const { createApp } = await import("../../src/app.ts");
test.after(() => fs.rmSync(dataFolder, { recursive: true, force: true }));

const JSON_TYPE = { "Content-Type": "application/json" };

function appIn(mode: "normal" | "recovery") {
  const gate = createRecoveryGate();
  if (mode === "normal") gate.enterNormal();
  else gate.enterRecovery({ primaryState: "config_invalid" });
  const app = createApp({ gateSnapshotProvider: gate.getSnapshot });
  app.post("/api/ai-bridge/echo", (request, response) => void response.json(request.body));
  return app;
}

test("the health answer has its members in order and tells nothing private", async (context) => {
  const gate = createRecoveryGate();
  let storage: TaskStorageStatus | null = {
    status: "ready",
    code: null,
    message: null,
    details: { tasks: ["private"] },
    revision: 3,
    lastKnownRevision: 3,
    lastKnownNextTaskNumber: 8,
    fileExists: true,
    initializedAt: "2025-01-01T00:00:00.000Z",
    initialSnapshotPath: "/home/me/data",
    created: false,
  };
  const app = createApp({
    gateSnapshotProvider: gate.getSnapshot,
    taskStorageStatusProvider: () => storage as TaskStorageStatus,
  });
  const { send } = await serve(context, app);
  gate.beginStartup();
  const snapshot = gate.enterNormal();
  const { status, text } = await send({ path: "/api/health" });
  assert.equal(status, 200);
  const { taskStorage, ...report } = JSON.parse(text);
  assert.deepEqual(Object.entries(report), [
    ["status", "healthy"],
    ["app", "Tamsel Quillet"],
    ["version", "1.1.3"],
    ["developmentStage", "v1.1.1"],
    ["serverBuild", "RELEASE_V1_1_1"],
    ["mode", "normal"],
    ["ready", true],
    ["primaryState", "healthy"],
    ["gateVersion", 3],
    ["startedAt", snapshot.startedAt],
    ["updatedAt", snapshot.updatedAt],
    ["blockingIssues", []],
    ["degradedCapabilities", []],
    ["authoritativeState", {}],
    ["capabilities", snapshot.capabilities],
  ]);
  assert.deepEqual(Object.entries(taskStorage), [
    ["status", "ready"],
    ["code", null],
    ["message", null],
    ["revision", 3],
    ["lastKnownRevision", 3],
    ["lastKnownNextTaskNumber", 8],
    ["fileExists", true],
    ["initializedAt", "2025-01-01T00:00:00.000Z"],
    ["created", false],
  ]);

  storage = null;
  assert.deepEqual(JSON.parse((await send({ path: "/api/health" })).text).taskStorage, {});
});

test("recovery mode lets only the health and recovery requests in", async (context) => {
  const { send } = await serve(context, appIn("recovery"));
  const passing: Call[] = [
    { path: "/api/health?from=page" },
    { method: "HEAD", path: "/api/health" },
    { path: "/api/recovery/overview" },
    { path: "/api/recovery/snapshots" },
    { method: "POST", path: "/api/recovery/preview" },
    { method: "POST", path: "/api/recovery/apply" },
    { path: "/api" },
    { path: "/" },
  ];
  for (const call of passing) assert.notEqual((await send(call)).status, 503, call.path);

  const refused: Call[] = [
    { method: "POST", path: "/api/health" },
    { path: "/api/recovery/preview" },
    { path: "/api/config" },
    { path: "/api/tasks/state" },
    { method: "PUT", path: "/api/config", headers: JSON_TYPE, body: "{ not JSON" },
    { method: "POST", path: "/api/ai-bridge/tasks/prompt", headers: JSON_TYPE, body: "{ not JSON" },
  ];
  for (const call of refused) {
    const { status, text } = await send(call);
    assert.equal(status, 503, call.path);
    assert.deepEqual(JSON.parse(text), {
      ok: false,
      error: {
        code: "RECOVERY_GATE_BLOCKED",
        message: "Операция недоступна, пока приложение находится в Recovery Mode.",
        mode: "recovery",
        primaryState: "config_invalid",
        gateVersion: 2,
        retryable: false,
        category: "recovery",
        uiState: "blocked",
        retryAction: "open_recovery",
        recoveryRequired: true,
      },
    });
  }
});

test("no other spelling of an address gets past the guards", async (context) => {
  const normal = await serve(context, appIn("normal"));
  const recovery = await serve(context, appIn("recovery"));
  const foreign = { Host: "evil.example" };
  // Each with the answers in normal mode, in recovery mode, and to a foreign caller.
  const spellings = [
    ["/api/health", 200, 200, 403],
    ["/api/health/", 200, 503, 403],
    ["/API/health", 200, 503, 403],
    ["/api/HEALTH?x", 200, 503, 403],
    ["http://127.0.0.1/Api/health", 200, 503, 403],
    ["/api/health#x", 200, 200, 403],
    ["/%61pi/health", 404, 404, 404],
    ["//api/health", 404, 404, 404],
    ["/x/../api/health", 404, 404, 404],
    ["/api//health", 404, 503, 403],
    ["/api/%68ealth", 404, 503, 403],
  ] as const;
  for (const [path, ...expected] of spellings) {
    const answers = [
      await normal.send({ path }),
      await recovery.send({ path }),
      await normal.send({ path, headers: foreign }),
    ];
    assert.deepEqual(
      answers.map(({ status }) => status),
      expected,
      path,
    );
  }
});

test("only the page and local tools may call the API", async (context) => {
  const { port, send } = await serve(context, appIn("normal"));
  const own = `127.0.0.1:${port}`;
  const cases: [number, Record<string, string>][] = [
    [200, { Host: own }],
    [200, { Host: `LocalHost:${port}`, Origin: `http://localhost:${port}`, "Sec-Fetch-Site": "same-origin" }],
    [200, { Host: own, "Sec-Fetch-Site": "none" }],
    [403, { Host: "127.0.0.1" }],
    [403, { Host: `127.0.0.1:${port + 1}` }],
    [403, { Host: `evil.example:${port}` }],
    [403, { Host: own, "Sec-Fetch-Site": "cross-site" }],
    [403, { Host: own, "Sec-Fetch-Site": "same-site" }],
    [403, { Host: own, Origin: `http://127.0.0.1:${port + 1}` }],
    [403, { Host: own, Origin: `https://127.0.0.1:${port}` }],
    [403, { Host: own, Origin: "null" }],
  ];
  for (const [expected, headers] of cases) {
    const { status, text, headers: answered } = await send({ path: "/api/health", headers });
    assert.equal(status, expected, JSON.stringify(headers));
    if (expected === 403) assert.equal(JSON.parse(text).error.code, "API_CALLER_FORBIDDEN");
    assert.equal(answered["access-control-allow-origin"], undefined);
  }
  // A foreign name may show the page, which then gets nothing from the API.
  assert.notEqual((await send({ path: "/", headers: { Host: "evil.example" } })).status, 403);
});

test("a refused request is answered before its body arrives", async (context) => {
  const normal = await serve(context, appIn("normal"));
  const recovery = await serve(context, appIn("recovery"));
  const call = { method: "PUT", path: "/api/config", body: '{"workspaces":[', unfinished: true };
  const headers = { ...JSON_TYPE, "Content-Length": 12_000_000 };
  assert.equal((await recovery.send({ ...call, headers })).status, 503);
  assert.equal((await normal.send({ ...call, headers: { ...headers, Origin: "http://evil.example" } })).status, 403);
});

test("each address takes bodies up to its own limit", async (context) => {
  const { send } = await serve(context, appIn("normal"));
  const jsonOf = (bytes: number) => JSON.stringify({ text: "x".repeat(bytes - 11) });
  const post = (path: string, body: string) => send({ method: "POST", path, body, headers: JSON_TYPE });
  const bridge = "/api/ai-bridge/echo";

  assert.equal((await post("/api/no-such-route", jsonOf(102_400))).status, 404);
  const large = await post("/api/no-such-route", jsonOf(102_401));
  assert.deepEqual([large.status, large.headers["content-type"]], [413, "text/html; charset=utf-8"]);
  assert.doesNotMatch(large.text, /node_modules/);

  const largest = jsonOf(2_359_296);
  assert.equal((await post(bridge, largest)).text, largest);
  assert.equal((await send({ method: "POST", path: bridge })).text, "{}");
  const classified = { uiState: "error", retryAction: "edit_input", recoveryRequired: false };
  const tooLarge = await post(bridge, jsonOf(3_000_000));
  assert.equal(tooLarge.status, 413);
  assert.deepEqual(JSON.parse(tooLarge.text), {
    ok: false,
    error: {
      code: "AI_BRIDGE_REQUEST_TOO_LARGE",
      message: "AI Bridge request превышает допустимый размер.",
      details: { maxBytes: 2_359_296 },
      category: "limit",
      ...classified,
    },
  });
  const deep = `{"value":${"[".repeat(20_000)}${"]".repeat(20_000)}}`;
  assert.equal((await post("/api/open", deep)).status, 400);
  for (const body of ["{ not JSON", '"text"', deep]) {
    const malformed = await post(bridge, body);
    assert.equal(malformed.status, 400);
    assert.deepEqual(JSON.parse(malformed.text), {
      ok: false,
      error: {
        code: "AI_BRIDGE_REQUEST_INVALID",
        message: "Request body должен быть корректным JSON-объектом.",
        details: null,
        category: "input",
        ...classified,
      },
    });
  }

  // The store refuses these, because the process's own gate is still closed; what counts is that they reach it.
  const save = (bytes: number) => send({ method: "PUT", path: "/api/config", headers: JSON_TYPE, body: jsonOf(bytes) });
  assert.equal((await save(16 * 1024 * 1024)).status, 503);
  assert.equal((await save(16 * 1024 * 1024 + 1)).status, 413);
});
