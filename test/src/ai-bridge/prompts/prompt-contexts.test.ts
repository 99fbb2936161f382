import assert from "node:assert/strict";
import test from "node:test";
import {
  createAiBridgeCardsPromptRegistryService,
  type PromptContextPackage,
} from "../../../../src/ai-bridge/prompts/prompt-contexts.ts";
import { createRecoveryGate } from "../../../../src/gate/gate.ts";

const HOUR = 60 * 60 * 1000;

test("what a prompt's references mean is kept for an hour, and not told while the data are in doubt", () => {
  let time = Date.parse("2030-01-15T10:00:00Z");
  const recoveryGate = createRecoveryGate();
  recoveryGate.enterNormal();
  const { create, read } = createAiBridgeCardsPromptRegistryService({ recoveryGate, now: () => new Date(time) });
  const { token, expiresAt } = create({ domain: "cards" } as PromptContextPackage);
  assert.equal(expiresAt, "2030-01-15T11:00:00.000Z");

  recoveryGate.enterRecovery();
  assert.throws(() => read(token), { code: "RECOVERY_GATE_BLOCKED" });
  recoveryGate.enterNormal();
  time += HOUR - 1;
  assert.equal(read(token).payload.domain, "cards");
  time += 1;
  assert.throws(() => read(token), { code: "AI_CARDS_IMPORT_PROMPT_CONTEXT_EXPIRED", statusCode: 409 });
  time += HOUR;
  assert.throws(() => read(token), { code: "AI_CARDS_IMPORT_PROMPT_CONTEXT_TOKEN_NOT_FOUND", statusCode: 404 });
});
