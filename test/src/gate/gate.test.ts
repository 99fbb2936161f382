import assert from "node:assert/strict";
import test from "node:test";
import type { GateCapabilities, RecoveryGateSnapshot } from "../../../model/health.ts";
import { createRecoveryGate, RecoveryGateError } from "../../../src/gate/gate.ts";

const NORMAL_WORK = [
  ...(["dashboard", "taskBoard", "taskTracker", "taskWidget"] as const),
  ...(["aiBridge", "aiBridgePrompt", "aiBridgeImport", "normalMutations"] as const),
];
const RECOVERY_WORK = [
  ...(["recoveryCenter", "recoveryCatalog", "recoveryPreview", "recoveryApply", "diagnostics"] as const),
  ...(["diagnosticBundle", "startupRetry", "authoritativeReloadRetry", "protectedSnapshot"] as const),
];

/** The flags that are on, "1" for each, in the order in which the health answer shows them. */
function flags({ capabilities }: RecoveryGateSnapshot): string {
  assert.deepEqual(Object.keys(capabilities), [...NORMAL_WORK, ...RECOVERY_WORK]);
  const read = (names: readonly (keyof GateCapabilities)[]) => names.map((name) => Number(capabilities[name])).join("");
  return `${read(NORMAL_WORK)} ${read(RECOVERY_WORK)}`;
}

function refusal(action: () => unknown): RecoveryGateError {
  try {
    action();
  } catch (error) {
    assert.ok(error instanceof RecoveryGateError);
    return error;
  }
  assert.fail("The gate let it pass.");
}

test("each state allows what is safe in it", () => {
  const gate = createRecoveryGate();
  assert.equal(flags(gate.getSnapshot()), "00000000 110011001");
  assert.equal(flags(gate.enterNormal()), "11111111 111111001");
  const recoveryStates = {
    transaction_recovery_required: "110011101",
    config_invalid: "111111101",
    tasks_invalid: "111111101",
    semantic_pair_invalid: "111111101",
    task_store_blocked: "111111101",
    write_queue_unavailable: "111011101",
    filesystem_unavailable: "100000100",
    protection_unavailable: "111000100",
    authoritative_reload_failed: "110011111",
    recovery_only: "110011101",
    "a state of the future": "111111101",
  };
  for (const [primaryState, expected] of Object.entries(recoveryStates)) {
    assert.equal(flags(gate.enterRecovery({ primaryState })), `00000000 ${expected}`, primaryState);
  }
  gate.enterNormal();
  gate.beginRecoveryOperation();
  assert.equal(flags(gate.getSnapshot()), "00000000 110011001");
});

test("every transition raises the version, the return of an earlier state too", () => {
  let time = 0;
  const gate = createRecoveryGate({ now: () => new Date(time++) });
  const first = gate.getSnapshot();
  assert.deepEqual([first.gateVersion, first.startedAt], [1, first.updatedAt]);
  gate.beginStartup({ authoritativeState: { config: { status: "ready" } } });
  const before = gate.enterRecovery({ primaryState: "config_invalid", degradedCapabilities: ["diagnostics"] });
  const { id } = gate.beginRecoveryOperation({ type: "unified_restore" });
  const after = gate.failRecoveryOperation(id);
  assert.deepEqual(after, { ...before, gateVersion: before.gateVersion + 2, updatedAt: after.updatedAt });
  assert.ok(after.updatedAt > before.updatedAt);
  assert.equal(after.startedAt, first.startedAt);
});

test("one restore runs at a time, and only its own end counts", () => {
  const gate = createRecoveryGate();
  assert.equal(refusal(() => gate.beginRecoveryOperation()).code, "RECOVERY_STATE_CHANGED");
  gate.enterNormal();
  const operation = gate.beginRecoveryOperation({ type: "unified_restore" });
  assert.match(operation.id, /^recovery_[0-9a-f]{32}$/);
  assert.deepEqual([operation.previousMode, operation.previousPrimaryState], ["normal", "healthy"]);

  const running = gate.getSnapshot();
  const conflict = refusal(() => gate.beginRecoveryOperation());
  assert.deepEqual([conflict.code, conflict.statusCode], ["RECOVERY_OPERATION_CONFLICT", 409]);
  assert.equal(conflict.details?.operationId, operation.id);
  const stale = refusal(() => gate.completeRecoveryOperation("another", { returnToNormal: true }));
  assert.equal(stale.code, "RECOVERY_OPERATION_CONTEXT_STALE");
  assert.deepEqual(gate.getSnapshot(), running);
  assert.match(refusal(gate.assertNormalMutationAllowed).message, /пока выполняется Recovery/);

  // Another part of the program that closes the gate takes the restore its right to open it.
  gate.enterRecovery({ primaryState: "task_store_blocked" });
  assert.equal(gate.getActiveRecoveryOperation(), null);
  const late = refusal(() => gate.completeRecoveryOperation(operation.id, { returnToNormal: true }));
  assert.equal(late.code, "RECOVERY_OPERATION_CONTEXT_STALE");
});

test("a restore ends as its verdict on the data says", () => {
  const authoritativeState = { config: { status: "ready" } } as const;
  const issue = { code: "CONFIG_INVALID", message: "…", sourceCode: null, retryable: true };
  const cases = [
    { outcome: { authoritativeResult: { ok: true, authoritativeState } }, ends: ["normal", "healthy", 0] },
    { outcome: { returnToNormal: true }, ends: ["normal", "healthy", 0] },
    {
      outcome: { authoritativeResult: { ok: false, primaryState: "config_invalid", blockingIssues: [issue] } },
      ends: ["recovery", "config_invalid", 1],
    },
    { outcome: {}, ends: ["recovery", "tasks_invalid", 1] },
  ];
  for (const { outcome, ends } of cases) {
    const gate = createRecoveryGate();
    gate.enterRecovery({ primaryState: "tasks_invalid" });
    const { id } = gate.beginRecoveryOperation();
    const { mode, primaryState, blockingIssues } = gate.completeRecoveryOperation(id, outcome);
    assert.deepEqual([mode, primaryState, blockingIssues.length], ends);
    assert.equal(gate.getActiveRecoveryOperation(), null);
  }
});

test("a closed gate names its state and the refused operation", () => {
  const gate = createRecoveryGate();
  const { code, statusCode, details, message } = refusal(() => gate.assertAiBridgeAllowed("overview"));
  assert.deepEqual([code, statusCode], ["RECOVERY_GATE_BLOCKED", 503]);
  assert.match(message, /в Recovery Mode/);
  assert.deepEqual(details, {
    mode: "starting",
    primaryState: "startup_checks_running",
    gateVersion: 1,
    retryable: false,
    operation: "overview",
    capability: "aiBridge",
  });
  assert.equal(refusal(gate.assertNormalMutationAllowed).details?.operation, null);
  gate.enterNormal({ capabilities: { aiBridgeImport: false } });
  gate.assertNormalMutationAllowed();
  refusal(() => gate.assertAiBridgeAllowed("import", "aiBridgeImport"));
});

test("issues are always complete, and nobody changes the gate from outside", () => {
  const gate = createRecoveryGate();
  const missing = { message: "Обычный режим запуска заблокирован.", sourceCode: null, retryable: true };
  assert.deepEqual(gate.enterRecovery().blockingIssues, [{ code: "RECOVERY_GATE_BLOCKED", ...missing }]);

  const issues = [{ code: "TASKS_MISSING", sourceCode: "" }];
  const snapshot = gate.enterRecovery({ blockingIssues: issues });
  const expected = structuredClone(snapshot);
  assert.deepEqual(snapshot.blockingIssues, [{ code: "TASKS_MISSING", ...missing }]);
  snapshot.capabilities.normalMutations = true;
  snapshot.blockingIssues.pop();
  assert.deepEqual(gate.getSnapshot(), expected);
});
