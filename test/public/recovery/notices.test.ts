import assert from "node:assert/strict";
import { test } from "node:test";
import { createOperationNotice, type Notice } from "../../../public/recovery/notices.ts";
import { TasksApiError } from "../../../public/tasks/api-error.ts";

test("only a restore that may have begun to write is told as uncertain", () => {
  const cases: [code: string, details: object | null, outcome: Notice["outcome"]][] = [
    ["RECOVERY_PREVIEW_STALE", { reasons: ["tasks_changed"] }, "not-started"],
    ["RECOVERY_TRANSACTION_CONFLICT", null, "not-started"],
    ["RECOVERY_PROTECTED_SNAPSHOT_FAILED", null, "safely-stopped"],
    ["RECOVERY_APPLY_FAILED", { commitState: "rolled_back" }, "safely-stopped"],
    ["RECOVERY_APPLY_FAILED", null, "uncertain"],
    ["RECOVERY_API_NETWORK_ERROR", null, "uncertain"],
  ];
  for (const [code, details, outcome] of cases) {
    assert.equal(createOperationNotice(new TasksApiError("", { code, details })).outcome, outcome, code);
  }
});
