import assert from "node:assert/strict";
import test from "node:test";
import express from "express";
import { classifyAiBridgePublicError } from "../../../model/ai-bridge/error-classification.ts";
import { CodedError } from "../../../model/coded-error.ts";
import { createAiBridgeRouter } from "../../../src/ai-bridge/routes.ts";
import { serve } from "../http-client.ts";

test("a failure is answered with its own status, and logged when the server is at fault", async (context) => {
  const log = context.mock.method(console, "error", () => {}).mock;
  let failure: unknown;
  const foundationService = {
    getOverview: () => {
      throw failure;
    },
  };
  const { send } = await serve(context, express().use(createAiBridgeRouter({ foundationService })));
  const ask = async (error: unknown) => {
    failure = error;
    const { status, text } = await send({ path: "/overview" });
    return [status, JSON.parse(text).error, log.callCount()];
  };

  const limit = { category: "limit", uiState: "error", retryAction: "edit_input", recoveryRequired: false };
  assert.deepEqual(await ask(new CodedError("A_LIMIT", "Много", { limit: 1 }, 422)), [
    422,
    { code: "A_LIMIT", message: "Много", details: { limit: 1 }, ...limit },
    0,
  ]);
  const failed = { category: "persistence", uiState: "failed", retryAction: "create_new_preview" };
  assert.deepEqual(await ask(new Error("open /home/ivan/config.json")), [
    500,
    {
      code: "AI_BRIDGE_OPERATION_FAILED",
      message: "open [redacted-path]",
      details: null,
      ...failed,
      recoveryRequired: false,
    },
    1,
  ]);
  assert.equal(log.calls[0]?.arguments[0].code, "INTERNAL_ERROR");
});

test("the page is told by an error's code what it can offer", () => {
  const cases = {
    recovery_gate_blocked: "recovery blocked open_recovery",
    AI_TASK_IMPORT_COMMIT_STATE_AMBIGUOUS: "recovery uncertain open_recovery",
    DATA_WRITE_EXCLUSIVE_RESERVED: "concurrency reserved retry_apply",
    AI_TASK_IMPORT_PREVIEW_TOKEN_EXPIRED: "preview expired create_new_preview",
    AI_CARDS_PREVIEW_REPLAYED: "preview consumed create_new_preview",
    AI_TASK_IMPORT_DOMAIN_VALIDATION_FAILED: "persistence failed create_new_preview",
    AI_BRIDGE_CONTEXT_CHECKSUM_MISMATCH: "stale_state stale create_new_preview",
    AI_CARDS_APPLY_CONFIRMATION_REQUIRED: "confirmation conflict edit_input",
    AI_TASK_IMPORT_TEXT_TOO_LARGE: "limit error edit_input",
    AI_CARDS_IMPORT_JSON_INVALID: "input error edit_input",
    TASKS_REVISION_CONFLICT: "internal error none",
    "": "persistence failed create_new_preview",
  };
  for (const [code, expected] of Object.entries(cases)) {
    const { category, uiState, retryAction, recoveryRequired } = classifyAiBridgePublicError({ code });
    assert.equal(`${category} ${uiState} ${retryAction}`, expected);
    assert.equal(recoveryRequired, category === "recovery");
  }
});
