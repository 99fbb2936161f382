import assert from "node:assert/strict";
import test from "node:test";
import type { CodedError } from "../../../../model/coded-error.ts";
import type { JsonObject } from "../../../../model/json.ts";
import { validateCardsPromptRequest, validateTaskPromptRequest } from "../../../../src/ai-bridge/prompts/request.ts";

const checksum = "a1".repeat(32);
const binding = { taskRevision: 1, configChecksum: checksum, sourceChecksum: checksum };

function body(domain: "tasks" | "cards", settings: unknown, changes: JsonObject = {}): JsonObject {
  return { contextRequest: { domain, binding }, expectedContextChecksum: checksum, settings, ...changes };
}

/** The code after its prefix, and the field at fault. */
function refusalOf(domain: "tasks" | "cards", request: unknown): string {
  const validate = domain === "tasks" ? validateTaskPromptRequest : validateCardsPromptRequest;
  try {
    validate(request);
    return "accepted";
  } catch (error) {
    const { code, details, statusCode } = error as CodedError;
    const { field = "" } = (details ?? {}) as { field?: string };
    return `${statusCode} ${code.replace(domain === "tasks" ? "AI_TASK_PROMPT_" : "AI_CARDS_PROMPT_", "")} ${field}`.trim();
  }
}

const goal = "План";

test("a request for a prompt that tells nothing but its goal gets the usual settings", () => {
  const request = body(
    "tasks",
    { goal: " План: token=abcdef \u0007" },
    { expectedContextChecksum: ` ${checksum.toUpperCase()} ` },
  );
  const { expectedContextChecksum, settings, warnings } = validateTaskPromptRequest(request);
  assert.equal(expectedContextChecksum, checksum);
  assert.deepEqual(settings, {
    goal: "План: token=[redacted-secret]",
    maxTasks: 10,
    detailLevel: "balanced",
    decomposition: "when-helpful",
    includeAcceptanceCriteria: true,
    language: "same-as-goal",
    useSelectedProjects: true,
    allowedStatusRefs: undefined,
    defaultStatusRef: "",
    allowedPriorities: undefined,
    defaultPriority: "",
    dateMode: undefined,
    dateReference: null,
    additionalGuidance: "",
  });
  assert.deepEqual(
    warnings.map(({ field }) => field),
    ["settings.goal"],
  );
  assert.deepEqual(validateCardsPromptRequest(body("cards", { goal })).settings, {
    goal,
    maxCards: 3,
    maxLinksPerCard: 20,
    allowEmptyCardProposal: false,
    allowedOperations: ["propose_new_card", "update_existing_card", "add_links_to_existing_card"],
    additionalGuidance: "",
  });
});

test("lists come without repeats, in an order that does not depend on the request", () => {
  const tasks = validateTaskPromptRequest(body("tasks", { goal, allowedStatusRefs: [" b ", "a", "b"] }));
  assert.deepEqual(tasks.settings.allowedStatusRefs, ["a", "b"]);
  const allowedOperations = ["add_links_to_existing_card", "propose_new_card", "propose_new_card"];
  const cards = validateCardsPromptRequest(body("cards", { goal, allowedOperations }));
  assert.deepEqual(cards.settings.allowedOperations, ["propose_new_card", "add_links_to_existing_card"]);
});

test("the first fault decides how a request is refused", () => {
  const nested = (depth: number): unknown => (depth === 0 ? "" : [nested(depth - 1)]);
  const cases: [domain: "tasks" | "cards", request: unknown, refusal: string][] = [
    ["tasks", [], "400 REQUEST_INVALID"],
    ["tasks", body("tasks", { goal: nested(8) }), "400 REQUEST_DEPTH_EXCEEDED"],
    ["tasks", body("tasks", { goal: nested(7) }), "400 SETTING_INVALID settings.goal"],
    ["tasks", body("tasks", { constructor: 1 }, { other: 1 }), "400 REQUEST_KEY_FORBIDDEN constructor"],
    ["tasks", body("tasks", {}, { other: 1 }), "400 REQUEST_FIELD_UNKNOWN request.other"],
    ["tasks", body("tasks", { goal: "я".repeat(40_000) }), "413 REQUEST_TOO_LARGE"],
    ["tasks", body("tasks", {}, { contextRequest: undefined }), "400 AI_BRIDGE_SELECTION_INVALID"],
    ["tasks", body("cards", {}), "400 DOMAIN_INVALID"],
    [
      "tasks",
      body("tasks", {}, { expectedContextChecksum: { toString: 1 } }),
      "400 CHECKSUM_INVALID expectedContextChecksum",
    ],
    ["tasks", body("tasks", null), "400 SETTINGS_INVALID"],
    ["tasks", body("tasks", { maxCards: 1 }), "400 REQUEST_FIELD_UNKNOWN settings.maxCards"],
    ["tasks", body("tasks", undefined), "400 GOAL_REQUIRED settings.goal"],
    ["tasks", body("tasks", { goal: " \u0007 ", detailLevel: 1 }), "400 GOAL_REQUIRED settings.goal"],
    ["tasks", body("tasks", { maxTasks: "10" }), "400 SETTING_INVALID settings.maxTasks"],
    ["tasks", body("tasks", { goal: "x".repeat(2001) }), "413 SETTING_TOO_LONG settings.goal"],
    ["tasks", body("tasks", { goal, dateMode: null }), "400 SETTING_INVALID settings.dateMode"],
    ["tasks", body("tasks", { goal, dateReference: "2025-02-29" }), "400 SETTING_INVALID settings.dateReference"],
    ["tasks", body("tasks", { goal, dateReference: 0 }), "400 SETTING_INVALID settings.dateReference"],
    [
      "tasks",
      body("tasks", { goal, allowedPriorities: ["low", " "] }),
      "400 SETTING_INVALID settings.allowedPriorities",
    ],
    [
      "tasks",
      body("tasks", { goal, allowedPriorities: Array(5).fill("low") }),
      "422 SETTING_LIMIT_EXCEEDED settings.allowedPriorities",
    ],
    ["cards", body("cards", { maxCards: 61 }), "400 SETTING_INVALID settings.maxCards"],
    ["cards", body("cards", { goal, maxCards: 16 }), "400 SETTING_LIMIT_EXCEEDED settings.maxLinksPerCard"],
    ["cards", body("cards", { goal, maxCards: 60, maxLinksPerCard: 5 }), "accepted"],
    ["cards", body("cards", { goal, allowedOperations: [] }), "400 SETTING_INVALID settings.allowedOperations"],
    [
      "cards",
      body("cards", { goal, allowedOperations: ["propose_empty_card"] }),
      "400 SETTING_INVALID settings.allowedOperations",
    ],
  ];
  for (const [domain, request, refusal] of cases) assert.equal(refusalOf(domain, request), refusal);
});
