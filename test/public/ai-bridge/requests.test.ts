import assert from "node:assert/strict";
import test from "node:test";
import type { AiBridgeApiError } from "../../../public/ai-bridge/api-error.ts";
import { getErrorPresentation } from "../../../public/ai-bridge/error-texts.ts";
import { createAiBridgeApi, requestAiBridge } from "../../../public/ai-bridge/requests.ts";
import { createClient } from "../../../public/requests.ts";
import type { PageApiError } from "../../../public/ui/api-error.ts";

function createWorld(respond: (signal: AbortSignal | null | undefined) => Promise<Response> | Response) {
  const reported: PageApiError[] = [];
  const sent: string[] = [];
  const client = createClient({
    reportRefusal: (error) => reported.push(error),
    async send(path, { signal }) {
      sent.push(path);
      return respond(signal);
    },
  });
  return { client, api: createAiBridgeApi(client), reported, sent };
}

const failureOf = (request: Promise<unknown>) =>
  request.then(
    () => assert.fail("The request did not fail."),
    (error: AiBridgeApiError) => error,
  );

test("nothing but the AI bridge's own routes is ever asked", async () => {
  const { client, sent, reported } = createWorld(() => Response.json({ ok: true, data: null }));
  for (const path of ["https://example.com/api/ai-bridge/overview", "/api/tasks/state", "/api/ai-bridge"]) {
    assert.equal((await failureOf(requestAiBridge(client, path))).code, "AI_BRIDGE_EXTERNAL_REQUEST_FORBIDDEN");
  }
  assert.deepEqual([sent, reported], [[], []]);
});

test("a refusal reaches the runtime first, and keeps what the server says of it", async () => {
  const details = { mode: "recovery", gateVersion: 7 };
  const classification = {
    category: "recovery",
    uiState: "blocked",
    retryAction: "open_recovery",
    recoveryRequired: true,
  };
  const { api, reported } = createWorld(() =>
    Response.json(
      { ok: false, error: { code: "RECOVERY_GATE_BLOCKED", message: "Закрыто.", details, ...classification } },
      { status: 503 },
    ),
  );
  const error = await failureOf(api.getOverview());
  assert.equal(reported[0], error);
  const { category, uiState, retryAction, recoveryRequired } = error;
  assert.deepEqual({ category, uiState, retryAction, recoveryRequired }, classification);
  assert.deepEqual([error.isRecoveryGateBlocked, error.mode, error.details], [true, null, details]);
});

test("whoever has a full disk is told so", async () => {
  const error = { code: "AI_CARDS_APPLY_BACKUP_FAILED", category: "persistence", details: { causeCode: "ENOSPC" } };
  const { api } = createWorld(() => Response.json({ ok: false, error }, { status: 500 }));
  const { message } = getErrorPresentation(await failureOf(api.getOverview()));
  assert.match(message, /На диске не хватило места/);
});

test("an answer that nobody waits for is told from a lost one", async () => {
  const { api, reported } = createWorld((signal) => {
    signal?.throwIfAborted();
    throw new TypeError("Failed to fetch");
  });
  const codes = await Promise.all([
    failureOf(api.getContextCatalog("tasks", { signal: AbortSignal.abort() })),
    failureOf(api.getContextCatalog("tasks", { signal: new AbortController().signal })),
  ]);
  assert.deepEqual(
    codes.map(({ code }) => code),
    ["AI_BRIDGE_API_REQUEST_ABORTED", "AI_BRIDGE_API_NETWORK_ERROR"],
  );
  assert.deepEqual(reported, []);
});
