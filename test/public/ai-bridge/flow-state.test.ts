import assert from "node:assert/strict";
import test from "node:test";
import { getErrorPresentation } from "../../../public/ai-bridge/error-texts.ts";
import {
  createApplyRegister,
  createRequestController,
  normalizeStatus,
  statusFromApiError,
} from "../../../public/ai-bridge/flow-state.ts";

test("a failure leaves the status that the server names, or the flow's own", () => {
  const statuses = [
    statusFromApiError({ uiState: "STALE" }),
    statusFromApiError({ uiState: "toString", isRecoveryGateBlocked: true }),
    statusFromApiError(null, "invalid"),
    normalizeStatus("applied"),
    normalizeStatus(undefined),
    normalizeStatus("toString"),
  ];
  assert.deepEqual(statuses, ["stale", "blocked", "error", "success", "idle", "toString"]);
});

test("the screen stays locked until the last apply has ended, whatever a listener does", (context) => {
  context.mock.method(console, "error", () => {});
  const { setApplyBusy, subscribeApplyBusy } = createApplyRegister();
  const heard: boolean[] = [];
  subscribeApplyBusy(() => {
    throw new Error("a broken listener");
  });
  subscribeApplyBusy((isBusy) => heard.push(isBusy));
  for (const [flow, busy] of [
    ["task-import", true],
    ["task-import", true],
    ["cards-import", true],
    ["task-import", false],
    ["cards-import", false],
  ] as const) {
    setApplyBusy(flow, busy);
  }
  assert.deepEqual(heard, [true, true, true, false]);
});

test("only the newest request of a flow counts", () => {
  const { begin, isCurrent, finish } = createRequestController();
  const first = begin();
  const second = begin();
  assert.deepEqual([first.signal.aborted, second.signal.aborted], [true, false]);
  assert.deepEqual([finish(first.generation), isCurrent(second.generation)], [false, true]);
  assert.equal(finish(second.generation), true);
  begin();
  assert.equal(second.signal.aborted, false, "what has been answered is not called back");
});

test("a failure is told by the first rule that fits it", () => {
  const texts = { status: "ready", inputTitle: "Ввод", title: "Общее" };
  const cases = [
    [{ uiState: "uncertain" }, "blocked", "Нужно проверить состояние Quillet"],
    [{ uiState: "stale", recoveryRequired: true }, "blocked", "Сначала завершите восстановление"],
    [{ uiState: "error", code: "TASKS_STORAGE_BLOCKED" }, "blocked", "Сначала завершите восстановление"],
    [{ category: "concurrency" }, "warning", "Другая операция ещё выполняется"],
    [{ uiState: "consumed" }, "warning", "Этот результат уже использован"],
    [{ category: "stale_state" }, "warning", "Результат проверки больше не актуален"],
    [{ category: "persistence" }, "error", "Операцию не удалось завершить"],
    [{ uiState: "conflict" }, "warning", "Ввод"],
    [{ category: "limit" }, "error", "Ввод"],
    [null, "error", "Общее"],
  ] as const;
  for (const [error, kind, title] of cases) {
    const presentation = getErrorPresentation(error, texts);
    assert.deepEqual([presentation.kind, presentation.title], [kind, title], JSON.stringify(error));
  }
});

test("the reason of a failure stands in view only for whoever can mend it", () => {
  const message = "Причина.";
  const cases: [error: object, isShown: boolean][] = [
    [{ code: "AI_TASK_PROMPT_SETTING_INVALID", status: 400 }, true],
    [{ code: "AI_TASK_IMPORT_TEXT_TOO_LARGE", status: 413 }, true],
    [{}, true], // a file that was chosen
    [{ code: "AI_CARDS_IMPORT_SOURCE_INVALID", status: 503 }, false],
    [{ code: "AI_BRIDGE_API_NETWORK_ERROR", status: 0 }, true], // nothing answers any more
  ];
  for (const [error, isShown] of cases) {
    const presentation = getErrorPresentation({ ...error, message }, { status: "error" });
    assert.equal(presentation.message.includes(message), isShown, JSON.stringify(error));
    assert.equal(presentation.technicalMessage, message);
  }
});
