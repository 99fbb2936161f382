import type { RecoveryGateSnapshot } from "../../model/health.ts";
import type { PublicAuthoritativeResult } from "../../model/recovery.ts";
import type { AuthoritativeValidationResult } from "./authoritative-state.ts";

/** The verdict on the restored data as the page learns it. Without the gate's answer it is the verdict alone. */
export function createPublicAuthoritativeResult(
  { ok, primaryState, blockingIssues, authoritativeState, pair }: AuthoritativeValidationResult,
  checkedAt: Date,
  gate?: RecoveryGateSnapshot,
): PublicAuthoritativeResult {
  const { config, tasks } = authoritativeState;
  return {
    ok,
    mode: gate?.mode ?? (ok ? "normal" : "recovery"),
    primaryState: gate?.primaryState ?? primaryState,
    gateVersion: gate?.gateVersion ?? null,
    checkedAt: checkedAt.toISOString(),
    configChecksum: pair?.configChecksum ?? config?.checksum ?? null,
    tasksChecksum: pair?.tasksChecksum ?? tasks?.checksum ?? null,
    tasksRevision: pair?.state.revision ?? tasks?.revision ?? null,
    nextTaskNumber: pair?.state.nextTaskNumber ?? tasks?.nextTaskNumber ?? null,
    blockingIssues: gate?.blockingIssues ?? blockingIssues,
    degradedCapabilities: gate?.degradedCapabilities ?? [],
    capabilities: gate?.capabilities ?? null,
    authoritativeState,
  };
}
