import type { GateMode, HealthReport } from "../../model/health.ts";
import { cloneJson, isPlainObject } from "../../model/json.ts";
import { normalizeCapabilities } from "./capabilities.ts";

const MODES: readonly unknown[] = ["starting", "normal", "recovery"] satisfies GateMode[];

export const isGateMode = (mode: unknown): mode is GateMode => MODES.includes(mode);

/** A health answer that the runtime can rely on; one without a known mode is refused. */
export function normalizeHealth(answer: unknown): HealthReport {
  if (!isPlainObject(answer) || !isGateMode(answer.mode)) {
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
