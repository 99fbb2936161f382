import assert from "node:assert/strict";
import { test } from "node:test";
import type { HealthReport } from "../../../model/health.ts";
import { createCapabilities } from "../../../public/runtime/capabilities.ts";
import { createRuntime, type RuntimeCallbacks } from "../../../public/runtime/runtime.ts";

const RESTORED = { authoritativeResult: { ok: true, mode: "normal", primaryState: "healthy" } };

/** A page whose server answers from a list; the last answer repeats. Everything that happens lands in `log`. */
function openRuntime(
  answers: (HealthReport | Error | Promise<HealthReport>)[],
  callbacks: Partial<RuntimeCallbacks> = {},
) {
  const log: string[] = [];
  let waited = 0;
  const runtime = createRuntime({
    capabilities: createCapabilities(),
    async getHealth() {
      const answer = answers.length > 1 ? answers.shift() : answers[0];
      if (!answer || answer instanceof Error) throw answer;
      return answer;
    },
    showPanel: (panel) => log.push(panel ? `${panel.kind}: ${panel.title}` : "no panel"),

    async wait(milliseconds) {
      waited += milliseconds;
    },
  });
  const init = () =>
    runtime.init({
      callbacks: {
        async activateNormal({ reason, applyResult }) {
          log.push(`dashboard (${reason}${applyResult ? ", restored" : ""})`);
        },
        enterRecovery: () => log.push("recovery center"),
        ...callbacks,
      },
    });
  return { runtime, log, init, waited: () => waited };
}

function health(mode: string, gateVersion = 1, capabilities = {}): HealthReport {
  const primaryState = mode === "normal" ? "healthy" : "config_invalid";
  return {
    mode,
    gateVersion,
    primaryState,
    startedAt: "today",
    capabilities: { dashboard: mode === "normal", normalMutations: mode === "normal", ...capabilities },
  } as unknown as HealthReport;
}

test("the start tries six times and then leaves it to the user", async () => {
  const silent = openRuntime([new Error("no server")]);
  assert.equal((await silent.init()).phase, "error");
  assert.equal(silent.waited(), 7100);
  assert.deepEqual([silent.log.length, silent.log.at(-1)], [6, "error: Не удалось проверить состояние Quillet"]);

  const slow = openRuntime([health("starting")]);
  assert.equal((await slow.init()).startupAttempt, 6);
  assert.equal(slow.log.at(-1), "error: Проверки запуска всё ещё выполняются");
  await slow.runtime.retry();
  assert.equal(slow.waited(), 14_200);
});

test("the start waits until the dashboard stands", async () => {
  let failures = 1;
  const { log, init } = openRuntime([new Error("not yet"), health("starting"), health("normal")], {
    async activateNormal() {
      failures -= 1;
      if (failures === 0) throw new Error("config.json is locked");
    },
  });
  assert.equal((await init()).phase, "ready");
  assert.deepEqual(log, [
    "starting: Повторяем проверку Quillet",
    "starting: Quillet завершает проверку данных",
    "transition: Запускаем Dashboard",
    "starting: Повторяем проверку Quillet",
    "transition: Запускаем Dashboard",
    "no panel",
  ]);
});

test("capabilities count only when they are exactly on", () => {
  const { runtime } = openRuntime([health("normal")]);
  const read = (value: unknown) => {
    const { taskBoard, diagnostics, recoveryCenter, dashboard } = runtime.normalizeCapabilities(value);
    return { taskBoard, diagnostics, recoveryCenter, dashboard };
  };
  const off = { taskBoard: false, diagnostics: false, recoveryCenter: true, dashboard: false };
  assert.deepEqual(read(["dashboard"]), off);
  assert.deepEqual(read({ taskTracker: true, diagnosticBundle: true }), { ...off, taskBoard: true, diagnostics: true });
  assert.deepEqual(read({ taskBoard: 1, taskTracker: "true" }), off);
});

test("an answer from before a change of the gate is ignored, one of a new server is not", async () => {
  const { runtime, init, log } = openRuntime([health("normal", 5)]);
  await init();
  log.length = 0;
  await runtime.transitionToHealth(health("recovery", 4));
  assert.deepEqual(log, []);
  await runtime.transitionToHealth({ ...health("recovery", 2), startedAt: "later" });
  assert.deepEqual(log, ["no panel", "recovery center"]);
});

test("a server that is started anew under the open page is waited for", async () => {
  let showDashboard = () => {};
  const shown = new Promise<void>((resolve) => (showDashboard = resolve));
  const answers = [health("normal"), health("starting", 2), health("starting", 2), health("normal", 3)];
  const { runtime, init } = openRuntime(answers, {
    async activateNormal({ health: { gateVersion } }) {
      if (gateVersion === 3) showDashboard();
    },
  });
  await init();
  await runtime.refreshHealth();
  await shown;
});

test("of the answers that come during a switch only the newest counts", async () => {
  let finish = () => {};
  const { runtime, init, log } = openRuntime([health("normal", 1)], {
    activateNormal: () => new Promise<void>((resolve) => (finish = resolve)),
  });
  const started = init();
  await new Promise(setImmediate);
  const answers = [health("starting", 2), health("normal", 3), health("recovery", 4)];
  const transitions = answers.map((answer) => runtime.transitionToHealth(answer));
  finish();
  const outcomes = await Promise.all(transitions);
  await started;
  assert.deepEqual(
    outcomes.map((state) => state?.gateVersion),
    [undefined, undefined, 4],
  );
  assert.equal(log.at(-1), "recovery center");
});

test("a refusal of the gate stops changes at once and asks the server for its state", async () => {
  const { runtime, init } = openRuntime([health("normal"), health("recovery", 2)]);
  await init();
  assert.equal(runtime.handleApiError({ code: "TASKS_STORAGE_BLOCKED" }), false);
  assert.equal(runtime.handleApiError({ code: "RECOVERY_GATE_BLOCKED" }), true);
  assert.equal(runtime.getState().capabilities.normalMutations, false);
  await runtime.refreshHealth();
  assert.equal(runtime.getState().mode, "recovery");
});

test("a switch that fails after the start leaves a way on", async () => {
  const { runtime, init, log } = openRuntime([health("normal")], {
    async activateNormal({ reason }) {
      if (reason === "health-refresh") throw new Error("config.json is locked");
    },
  });
  await init();
  await assert.rejects(runtime.refreshHealth(), /locked/);
  assert.equal(log.at(-1), "error: Не удалось проверить состояние Quillet");
  assert.equal((await runtime.retry()).phase, "ready");
});

test("a restore is confirmed only by what the server says after it", async () => {
  let answerEarlierRead = (_health: HealthReport) => {};
  const earlierRead = new Promise<HealthReport>((resolve) => (answerEarlierRead = resolve));
  const { runtime, init, log } = openRuntime([health("recovery", 1), earlierRead, health("normal", 3)]);
  await init();
  await assert.rejects(runtime.handleRecoveryApplyResult({}), /не подтвердил переход/);

  const refresh = runtime.refreshHealth();
  await runtime.handleRecoveryApplyResult(RESTORED);
  answerEarlierRead(health("recovery", 1));
  await refresh;
  assert.equal(runtime.getState().mode, "normal");
  assert.deepEqual(log.slice(-3), [
    "transition: Запускаем Dashboard",
    "dashboard (recovery-apply-success, restored)",
    "no panel",
  ]);
});

test("a restore that the server does not confirm keeps the page in recovery", async () => {
  const { runtime, init, log } = openRuntime([health("recovery", 1)]);
  await init();
  await assert.rejects(runtime.handleRecoveryApplyResult(RESTORED), /не подтвердил обычный режим/);
  assert.deepEqual([runtime.getState().mandatoryRecovery, log.at(-1)], [true, "recovery center"]);
});
