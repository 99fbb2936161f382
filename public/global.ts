/**
 * The page's global objects, on which its modules offer one another their operations.
 *
 * `main.ts` publishes them with `publish("TamselTasks", { store })`. A module reaches another one with
 * `page.TamselTasks?.store?.load()`: whatever is not loaded yet, or not at all, is simply not there. Each member has its
 * type here, so that this file is the map of who offers what to whom.
 */

import type { DashboardConfig } from "../model/dashboard.ts";
import type { GateCapabilities, GateMode, HealthReport } from "../model/health.ts";
import type { TasksApi } from "./tasks/api.ts";
import type { TaskStore } from "./tasks/store.ts";
import type { HeaderKit } from "./ui/header-kit.ts";
import type { Notification } from "./ui/notifications.ts";

export interface PageGlobals {
  TamselRuntime: TamselRuntime;
  TamselTasks: TamselTasks;
  TamselAiBridge: TamselAiBridge;
  TamselRecovery: TamselRecovery;
  TamselOnboarding: TamselOnboarding;
  TamselSharedHeader: HeaderKit;
  TamselCardNotes: typeof import("./dashboard/notes/card-notes.ts");
}

/** What has been published so far. */
export const page = globalThis as { readonly [Name in keyof PageGlobals]?: Partial<PageGlobals[Name]> };

/** Adds members to a global object, creating it when this is its first module. */
export function publish<Name extends keyof PageGlobals>(name: Name, members: Partial<PageGlobals[Name]>): void {
  const globals = globalThis as { [Key in keyof PageGlobals]?: Partial<PageGlobals[Key]> };
  globals[name] = Object.assign(globals[name] ?? {}, members);
}

/** Named flags; one counts as on only when it is exactly true. */
export type RuntimeCapabilities = Partial<GateCapabilities>;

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

export interface RuntimeCallbacks {
  initializeSafeShell(): void;
  setCapabilities(capabilities: RuntimeCapabilities, state: RuntimeState): void;
  suspendNormalMutations(error: unknown): void;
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

export interface TamselRuntime {
  init(options?: { callbacks?: Partial<RuntimeCallbacks> }): Promise<RuntimeState>;
  retry(): Promise<RuntimeState>;
  refreshHealth(options?: { reason?: string }): Promise<RuntimeState | undefined>;
  /** True when the error is a refusal of the recovery gate, which the runtime then follows up. */
  handleApiError(error: unknown): boolean;
  handleRecoveryApplyResult(result: RestoreResult): Promise<RuntimeState | undefined>;
  transitionToHealth(
    health: unknown,
    options?: { reason?: string; applyResult?: RestoreResult | null },
  ): Promise<RuntimeState | undefined>;
  normalizeCapabilities(value: unknown): RuntimeCapabilities;
  getState(): RuntimeState;
}

export interface TamselTasks {
  TasksApiError: typeof import("./tasks/api-error.ts").TasksApiError;
  api: TasksApi;
  store: TaskStore;
  projectLifecycle: {
    run(operation: unknown, options?: Record<string, unknown>): Promise<ProjectLifecycleOutcome>;
  };
  init(options: { dashboardScreenId: string; tasksScreenId: string; autoLoad?: boolean }): unknown;
  openBoard(opener?: HTMLElement | null): boolean;
  setRuntimeCapabilities(capabilities: RuntimeCapabilities): RuntimeCapabilities;
  suspend(): void;
  createWidgetSlot(options: { title?: string; icon?: string }): HTMLElement;
}

export interface ProjectLifecycleOutcome {
  status: "cancelled" | "applied";
  preview: unknown;
  result: { config: DashboardConfig; [member: string]: unknown } | null;
}

export interface TamselAiBridge {
  init(options: {
    dashboardScreenId: string;
    tasksScreenId: string;
    recoveryScreenId: string;
    aiBridgeScreenId: string;
    callbacks: { reloadAuthoritativeAfterCardsApply(result: unknown): Promise<unknown> };
  }): boolean;
  open(opener?: HTMLElement | null): Promise<boolean>;
  isOpen(): boolean;
  setRuntimeCapabilities(capabilities: RuntimeCapabilities): RuntimeCapabilities;
  suspend(): void;
}

export interface RecoveryCenterCallbacks {
  beforeOpen(options: { mandatory: boolean }): void;
  afterClose(): void;
  reloadAuthoritativeState(result: RestoreResult | null): Promise<unknown>;
  onApplySuccess(result: RestoreResult): Promise<unknown>;
  onApplyFailure(error: unknown): Promise<unknown>;
  refreshAuthoritativeHealth(options: { reason: string }): Promise<unknown>;
  notify(notification: Notification): unknown;
}

export interface TamselRecovery {
  init(options: {
    dashboardScreenId: string;
    tasksScreenId: string;
    recoveryScreenId: string;
    callbacks: Partial<RecoveryCenterCallbacks>;
  }): boolean;
  open(opener?: HTMLElement | null, options?: Record<string, unknown>): boolean;
  enterMandatory(health: HealthReport): void;
  exitMandatory(options?: { close?: boolean }): void;
}

export interface TamselOnboarding {
  start(
    screenId: string,
    options?: { force?: boolean; auto?: boolean; trigger?: HTMLElement | null; root?: HTMLElement | null },
  ): boolean;
  getTour(screenId: string): unknown;
  hasActiveTour(): boolean;
  notifyScreenReady(screenId: string, options?: { root?: HTMLElement | null; autoStart?: boolean }): boolean;
  leaveScreen(screenId?: string): boolean;
}
