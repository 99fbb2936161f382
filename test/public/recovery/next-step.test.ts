import assert from "node:assert/strict";
import { test } from "node:test";
import { createInitialState, type RecoveryState } from "../../../public/recovery/state.ts";
import { getRecoveryStatePresentation } from "../../../public/recovery/verdict.ts";

const WHOLE = { status: { validity: "valid" }, composition: { tasks: true } };
const SETTINGS = { status: { validity: "valid" }, composition: { tasks: false } };
const DAMAGED = { status: { validity: "invalid" }, composition: { tasks: true } };

/** A closed program, as far as the next step depends on it. */
function inRecovery({
  tasks = "invalid",
  code = "RECOVERY_SOURCE_JSON_INVALID",
  sources = [WHOLE],
  issue = "TASKS_INVALID",
  recoveryApply = true,
}): RecoveryState {
  return {
    ...createInitialState(),
    mandatory: true,
    runtime: { blockingIssues: [{ code: issue, sourceCode: null }], capabilities: { recoveryApply } },
    overview: {
      currentState: { config: { status: "ready" }, tasks: { status: tasks, code }, runtimeTaskStorage: {} },
      transactions: { invalid: 0, pending: 0 },
    },
    catalog: { sources },
  } as unknown as RecoveryState;
}

test("whatever keeps the program closed, its user is told a next step that leads on", () => {
  const cases: [situation: Parameters<typeof inRecovery>[0], nextStep: RegExp][] = [
    [{}, /^Перейдите к резервным копиям/],
    [{ sources: [SETTINGS, DAMAGED] }, /^Подходящих резервных копий нет/],
    [{ sources: [SETTINGS], code: "TASK_PROJECT_DETACHED_FLAG_INVALID" }, /^Перейдите к резервным копиям/],
    [{ tasks: "ready" }, /^Перезапустите Quillet/], // put right meanwhile: an older copy would cost the newest data
    [{ recoveryApply: false }, /^Перезапустите Quillet/],
    [{ issue: "TRANSACTION_RECOVERY_FAILED", recoveryApply: false }, /перенесите папку «transactions»/],
  ];
  for (const [situation, nextStep] of cases) {
    assert.match(getRecoveryStatePresentation(inRecovery(situation)).nextStep, nextStep, JSON.stringify(situation));
  }
});

test("a cause that only the user can end is named", () => {
  const state = inRecovery({ issue: "FILESYSTEM_UNAVAILABLE" });
  Object.assign(state.runtime?.blockingIssues[0] ?? {}, { sourceCode: "EACCES" });
  assert.match(getRecoveryStatePresentation(state).message, /закрыты для записи/);
});
