import assert from "node:assert/strict";
import test from "node:test";
import { validateContextPreviewRequest } from "../../../../src/ai-bridge/context/request.ts";

const checksum = "a".repeat(64);
const binding = { taskRevision: 3, configChecksum: checksum, sourceChecksum: checksum };

/** Lists around each other: the innermost stands at the depth of the first plus `count` - 1. */
const nest = (count: number): unknown => (count === 0 ? "x" : [nest(count - 1)]);

test("a request is completed and brought into order", () => {
  const request = validateContextPreviewRequest({
    domain: " cards ",
    binding: { ...binding, configChecksum: ` ${checksum.toUpperCase()} ` },
    selection: { taskIds: [" b ", "a", "b", "B"], cardIds: ["c".repeat(160)] },
    options: { includeProjectColors: true, includeCardMetadata: false },
  });
  assert.deepEqual(request, {
    domain: "cards",
    binding,
    selection: {
      taskIds: ["B", "a", "b"],
      projectIds: [],
      workspaceIds: [],
      cardIds: ["c".repeat(160)],
      cardLinkSelectors: [],
      taskAttachmentSelectors: [],
      includeRelatedProjects: false,
    },
    options: {
      includeWorkspaceMetadata: true,
      includeCardMetadata: false,
      includeProjectStatuses: true,
      includeProjectColors: true,
      includeProjectRelationSummary: false,
      includeLocalReferenceMetadata: false,
    },
  });
});

test("a faulty request is refused for the first fault in the order of the checks", () => {
  const valid = { domain: "tasks", binding };
  const looped: Record<string, unknown> = { ...valid };
  looped.selection = looped;
  const large = { ...valid, selection: { odd: "x".repeat(65_536) } };
  const cases: [unknown, string, unknown?][] = [
    [{ ...valid, extra: JSON.parse('{"__proto__": 1}') }, "SELECTION_KEY_FORBIDDEN", { field: "__proto__" }],
    [{ ...valid, selection: { taskIds: nest(6) } }, "SELECTION_DEPTH_EXCEEDED", { maxDepth: 6 }],
    [{ ...valid, selection: { taskIds: nest(5) } }, "SELECTION_SELECTOR_INVALID", { field: "selection.taskIds" }],
    [looped, "SELECTION_STRUCTURE_INVALID"],
    [{ ...valid, extra: new Date() }, "SELECTION_STRUCTURE_INVALID"],
    [[], "SELECTION_INVALID"],
    [undefined, "SELECTION_INVALID"],
    [{ toString: "x".repeat(70_000) }, "SELECTION_FIELD_UNKNOWN", { field: "request.toString" }],
    [large, "SELECTION_REQUEST_TOO_LARGE", { maxBytes: 65_536, actualBytes: JSON.stringify(large).length }],
    [{}, "DOMAIN_INVALID", { domain: "" }],
    [{ domain: { toString: 1 } }, "DOMAIN_INVALID", { domain: '{"toString":1}' }],
    [{ domain: "tasks" }, "CONTEXT_BINDING_INVALID"],
    [{ ...valid, binding: { ...binding, x: 1 } }, "SELECTION_FIELD_UNKNOWN", { field: "binding.x" }],
    [
      { ...valid, binding: { ...binding, taskRevision: "3" } },
      "CONTEXT_BINDING_INVALID",
      { field: "binding.taskRevision" },
    ],
    [
      { ...valid, binding: { ...binding, sourceChecksum: "a" } },
      "CONTEXT_BINDING_INVALID",
      { field: "binding.sourceChecksum" },
    ],
    [{ ...valid, selection: null }, "SELECTION_INVALID"],
    [
      { ...valid, selection: { includeRelatedProjects: 1 } },
      "SELECTION_FIELD_INVALID",
      { field: "selection.includeRelatedProjects" },
    ],
    [{ ...valid, selection: { cardIds: null } }, "SELECTION_FIELD_INVALID", { field: "selection.cardIds" }],
    [
      { ...valid, selection: { taskIds: Array(201).fill("a") } },
      "SELECTION_LIMIT_EXCEEDED",
      { field: "selection.taskIds", limit: 200, actual: 201 },
    ],
    [
      { ...valid, selection: { cardIds: [`${"c".repeat(160)} `] } },
      "SELECTION_SELECTOR_INVALID",
      { field: "selection.cardIds" },
    ],
    [{ ...valid, options: null }, "CONTEXT_OPTIONS_INVALID"],
    [{ ...valid, options: { valueOf: true } }, "SELECTION_FIELD_UNKNOWN", { field: "options.valueOf" }],
    [
      { ...valid, options: { includeProjectColors: "true" } },
      "CONTEXT_OPTIONS_INVALID",
      { field: "options.includeProjectColors" },
    ],
  ];
  for (const [request, code, details = null] of cases) {
    assert.throws(() => validateContextPreviewRequest(request), { code: `AI_BRIDGE_${code}`, details });
  }
});
