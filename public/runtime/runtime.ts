import type { DashboardConfig } from "../../model/dashboard.ts";
import type { GateMode, HealthReport } from "../../model/health.ts";
import { cloneJson, isPlainObject } from "../../model/json.ts";
import { getErrorMessage, textOrNull } from "../ui/api-error.ts";
import { type Capabilities, NORMAL_MODE_OFF, normalizeCapabilities, type RuntimeCapabilities } from "./capabilities.ts";
import { normalizeHealth } from "./health.ts";
import type { RuntimePanel } from "./panel.ts";

/** Milliseconds between the tries of the start. */
const STARTUP_RETRY_DELAYS: readonly number[] = [300, 600, 1200, 2000, 3000];

/** What the page knows of the server's mode. */
export interface RuntimeState {
  phase: "idle" | "checking" | "transitioning" | "ready" | "error";
  mode: GateMode;
  primaryState: string;
  gateVersion: number | null;
  health: HealthReport | null;
  capabilities: RuntimeCapabilities;
  mandatoryRecovery: boolean;
  lastError: unknown;
  startupAttempt: number;
  transitionVersion: number;
}

/** A confirmed restore, as far as the page reads it. */
export interface RestoreResult {
  authoritativeResult?: { ok: boolean; mode: string; primaryState: string };
  config?: DashboardConfig;
  configChecksum?: string;
  tasks?: unknown;
}

/** What the screens do when the server's mode changes. */
export interface RuntimeCallbacks {
  initializeSafeShell(): void;
  deactivateNormal(transition: { health: HealthReport; reason: string }): void;
  onStarting(health: HealthReport): void;
  enterRecovery(health: HealthReport, transition: { mandatory: true; reason: string }): void;
  activateNormal(transition: {
    health: HealthReport;
    applyResult: RestoreResult | null;
    reason: string;
  }): Promise<unknown>;
  exitRecovery(transition: { health: HealthReport }): void;
  onRuntimeError(error: unknown): void;
}

export type Runtime = ReturnType<typeof createRuntime>;

export interface RuntimeSurroundings {
  capabilities: Capabilities;
  getHealth(): Promise<HealthReport>;
  /** Shows a panel in place of the screens; null takes it away. */
  showPanel(panel: RuntimePanel | null): void;
  wait(milliseconds: number): Promise<unknown>;
}

interface Transition {
  reason?: string;
  applyResult?: RestoreResult | null;
  /** The start tries again by itself; after any other failed switch of modes the user must be given a way on. */
  isStart?: boolean;
}

/**
 * Makes the page follow the server's recovery gate. Nothing of the dashboard, the tasks or the AI bridge starts before
 * the server's state is known; the screens themselves are reached only through the callbacks given to `init`.
 */
export function createRuntime(around: RuntimeSurroundings) {
  const callbacks: Partial<RuntimeCallbacks> = {};
  const { capabilities } = around;
  const state: Omit<RuntimeState, "capabilities"> = {
    phase: "idle",
    mode: "starting",
    primaryState: "startup_checks_running",
    gateVersion: null,
    health: null,
    mandatoryRecovery: false,
    lastError: null,
    startupAttempt: 0,
    transitionVersion: 0,
  };
  /** What `init` and `retry` answer with. */
  let startup: Promise<RuntimeState> | null = null;
  let isStarting = false;
  let healthRead: Promise<HealthReport> | null = null;
  let healthRefresh: Promise<RuntimeState | undefined> | null = null;
  let lastTransition: Promise<unknown> = Promise.resolve();

  function getState(): RuntimeState {
    return { ...state, health: cloneJson(state.health), capabilities: capabilities.getAll() };
  }

  function showFailure(error: unknown, panel: Omit<RuntimePanel, "kind" | "onRetry">): void {
    state.phase = "error";
    state.lastError = error;
    around.showPanel({ ...panel, kind: "error", onRetry: () => void retry().catch(() => {}) });
  }

  function readHealth(): Promise<HealthReport> {
    healthRead ??= around.getHealth().finally(() => {
      healthRead = null;
    });
    return healthRead;
  }

  // The start

  function start(reason: string): Promise<RuntimeState> {
    if (startup && isStarting) return startup;
    isStarting = true;
    startup = tryToStart(reason).finally(() => {
      isStarting = false;
    });
    return startup;
  }

  async function tryToStart(reason: string): Promise<RuntimeState> {
    state.phase = "checking";
    state.lastError = null;
    for (const [index, delay] of [...STARTUP_RETRY_DELAYS, null].entries()) {
      state.startupAttempt = index + 1;
      const isDecided = await tryOnce(reason, delay === null);
      if (isDecided || delay === null) break;
      await around.wait(delay);
    }
    return getState();
  }

  /** True when the page is in the mode that the server wants. */
  async function tryOnce(reason: string, isLastTry: boolean): Promise<boolean> {
    try {
      const health = await readHealth();
      await transitionToHealth(health, { reason, isStart: true });
      if (health.mode !== "starting") return true;
      if (isLastTry) {
        showFailure(null, {
          title: "Проверки запуска всё ещё выполняются",
          message: "Автоматические проверки остановлены, чтобы не создавать бесконечный цикл повторных попыток.",
          primaryState: state.primaryState,
        });
      }
    } catch (error) {
      callbacks.onRuntimeError?.(error);
      if (isLastTry) {
        showCheckFailure(error);
      } else {
        state.phase = "checking";
        state.lastError = error;
        around.showPanel({
          kind: "starting",
          title: "Повторяем проверку Quillet",
          message: isAnswered(error)
            ? "Данные пока не читаются. Обычный интерфейс остаётся заблокированным, пока они не будут в порядке."
            : "Health API временно недоступен. Обычный интерфейс остаётся заблокированным до получения актуального ответа.",
        });
      }
    }
    return false;
  }

  function showCheckFailure(error: unknown): void {
    showFailure(error, {
      title: "Не удалось проверить состояние Quillet",
      message: getErrorMessage(error, "Health API недоступен. Обычный интерфейс не запущен для защиты данных."),
      isDataFault: isAnswered(error),
    });
  }

  // Transitions

  /** Runs one transition at a time. Of those that wait for their turn only the newest still counts. */
  function queueTransition(run: () => Promise<void>): Promise<RuntimeState | undefined> {
    state.transitionVersion += 1;
    const version = state.transitionVersion;
    const transition = lastTransition.then(async () => {
      if (version !== state.transitionVersion) return undefined;
      await run();
      return getState();
    });
    lastTransition = transition.catch(() => {});
    return transition;
  }

  async function transitionToHealth(answer: unknown, transition: Transition = {}): Promise<RuntimeState | undefined> {
    const health = normalizeHealth(answer);
    if (isOutdated(health)) return getState();
    return queueTransition(async () => {
      state.health = health;
      state.mode = health.mode;
      state.primaryState = health.primaryState;
      state.gateVersion = health.gateVersion;
      state.lastError = null;
      state.mandatoryRecovery = health.mode === "recovery";
      capabilities.change(health.capabilities);
      const reason = transition.reason ?? health.mode;
      if (health.mode === "starting") showStarting(health, reason);
      else if (health.mode === "recovery") enterRecovery(health, reason);
      else await enterNormal(health, reason, transition);
      // A server that has been started anew under an open page is waited for like at the start.
      if (health.mode === "starting" && !transition.isStart) void start(reason);
    });
  }

  /** Gate versions only rise, as long as the server is not started anew. */
  function isOutdated(health: HealthReport): boolean {
    if (state.gateVersion === null || health.gateVersion === null) return false;
    return health.gateVersion < state.gateVersion && health.startedAt === state.health?.startedAt;
  }

  function showStarting(health: HealthReport, reason: string): void {
    state.phase = "checking";
    callbacks.deactivateNormal?.({ health: cloneJson(health), reason });
    callbacks.onStarting?.(cloneJson(health));
    around.showPanel({
      kind: "starting",
      title: "Quillet завершает проверку данных",
      message: "Dashboard и Task Tracker пока не запускаются. Ожидаем завершения проверок запуска.",
      primaryState: health.primaryState,
    });
  }

  function enterRecovery(health: HealthReport, reason: string): void {
    state.phase = "ready";
    around.showPanel(null);
    callbacks.deactivateNormal?.({ health: cloneJson(health), reason });
    callbacks.enterRecovery?.(cloneJson(health), { mandatory: true, reason });
  }

  async function enterNormal(health: HealthReport, reason: string, transition: Transition): Promise<void> {
    state.phase = "transitioning";
    around.showPanel({
      kind: "transition",
      title: "Запускаем Dashboard",
      message: "Актуальное состояние подтверждено. Подключаем обычный интерфейс без перезагрузки страницы.",
      primaryState: health.primaryState,
    });
    try {
      await callbacks.activateNormal?.({
        health: cloneJson(health),
        applyResult: transition.applyResult ?? null,
        reason,
      });
    } catch (error) {
      if (!transition.isStart) showCheckFailure(error);
      throw error;
    }
    callbacks.exitRecovery?.({ health: cloneJson(health) });
    around.showPanel(null);
    state.phase = "ready";
  }

  function refreshHealth({ reason = "health-refresh" }: { reason?: string } = {}): Promise<RuntimeState | undefined> {
    healthRefresh ??= readHealth()
      .then((health) => transitionToHealth(health, { reason }))
      .finally(() => {
        healthRefresh = null;
      });
    return healthRefresh;
  }

  function init({ callbacks: given }: { callbacks?: Partial<RuntimeCallbacks> } = {}): Promise<RuntimeState> {
    Object.assign(callbacks, given);
    if (startup) return startup;
    callbacks.initializeSafeShell?.();
    return start("startup");
  }

  function retry(): Promise<RuntimeState> {
    return startup ? start("manual-retry") : init();
  }

  return {
    init,
    retry,

    refreshHealth,

    /** True when the error is a refusal of the recovery gate, which is then followed up here. */
    handleApiError(error: unknown): boolean {
      if (!isPlainObject(error) || error.code !== "RECOVERY_GATE_BLOCKED") return false;
      capabilities.change(NORMAL_MODE_OFF);
      refreshHealth({ reason: "recovery-gate-blocked" }).catch((failure) => {
        showFailure(failure, {
          title: "Защитный шлюз Recovery Center заблокировал обычный интерфейс",
          message:
            "Не удалось обновить актуальное состояние. Заблокированная операция не будет повторена автоматически.",
          primaryState: textOrNull(error.primaryState),
        });
      });
      return true;
    },

    async handleRecoveryApplyResult(result: RestoreResult): Promise<RuntimeState | undefined> {
      const restored = result.authoritativeResult;
      if (restored?.ok !== true || restored.mode !== "normal" || restored.primaryState !== "healthy") {
        throw new Error("применение восстановления не подтвердил переход в обычный режим.");
      }
      state.phase = "transitioning";
      state.mandatoryRecovery = true;
      capabilities.change(NORMAL_MODE_OFF);
      around.showPanel({
        kind: "transition",
        title: "Восстановление завершено",
        message: "Подтверждаем новое состояние защитного шлюза и обновляем Dashboard и Task Tracker.",
        primaryState: restored.primaryState,
      });

      let health: HealthReport;
      try {
        // A read that is on its way already may tell the state from before the restore.
        health = await around.getHealth();
      } catch (error) {
        callbacks.onRuntimeError?.(error);
        showFailure(error, {
          title: "Восстановление применено, но обычный режим не подтверждён",
          message:
            "Проверка актуального состояния недоступна. Recovery Center остаётся обязательным, обычные действия заблокированы.",
        });
        throw error;
      }
      const isConfirmed =
        health.mode === "normal" && health.primaryState === "healthy" && health.capabilities.dashboard === true;
      if (isConfirmed) return transitionToHealth(health, { reason: "recovery-apply-success", applyResult: result });
      await transitionToHealth(health, { reason: "recovery-apply-confirmation" });
      throw new Error("Защитный шлюз локального сервера не подтвердил обычный режим после применения восстановления.");
    },

    transitionToHealth,
    normalizeCapabilities,
    getState,
  };
}

/** The server is there: what it refuses to give are the data. */
function isAnswered(error: unknown): boolean {
  return isPlainObject(error) && Number(error.status) > 0;
}
