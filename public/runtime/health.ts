import type { GateMode, HealthReport } from "../../model/health.ts";
import { cloneJson, isPlainObject } from "../../model/json.ts";
import type { RuntimeCapabilities } from "../global.ts";

/** Off while nobody knows whether normal work is allowed. */
export const NORMAL_MODE_OFF: Readonly<RuntimeCapabilities> = {
  dashboard: false,
  taskBoard: false,
  taskWidget: false,
  aiBridge: false,
  aiBridgePrompt: false,
  aiBridgeImport: false,
  normalMutations: false,
};

/** What the page may do before the server has said anything. */
export const DEFAULT_CAPABILITIES: Readonly<RuntimeCapabilities> = {
  ...NORMAL_MODE_OFF,
  recoveryCenter: true,
  recoveryCatalog: false,
  recoveryPreview: false,
  recoveryApply: false,
  diagnostics: false,
  protectedSnapshot: false,
};

export function normalizeCapabilities(value: unknown): RuntimeCapabilities {
  const given = isPlainObject(value) ? value : {};
  return {
    ...DEFAULT_CAPABILITIES,
    ...given,
    taskBoard: given.taskBoard === true || given.taskTracker === true,
    diagnostics: given.diagnostics === true || given.diagnosticBundle === true,
  };
}

const MODES: readonly unknown[] = ["starting", "normal", "recovery"] satisfies GateMode[];

/** A health answer that the runtime can rely on; one without a known mode is refused. */
export function normalizeHealth(answer: unknown): HealthReport {
  if (!isPlainObject(answer) || !MODES.includes(answer.mode)) {
    throw new Error("Актуальное состояние имеет неверный режим запуска.");
  }
  const health = cloneJson(answer);
  return {
    ...health,
    primaryState: String(health.primaryState || "recovery_only"),
    gateVersion: Number.isInteger(health.gateVersion) ? health.gateVersion : null,
    blockingIssues: Array.isArray(health.blockingIssues) ? health.blockingIssues : [],
    degradedCapabilities: Array.isArray(health.degradedCapabilities) ? health.degradedCapabilities.map(String) : [],
    capabilities: normalizeCapabilities(health.capabilities),
  } as unknown as HealthReport;
}
