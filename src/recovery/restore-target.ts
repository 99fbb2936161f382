/**
 * The two documents that a restore would write. The preview calculates them and the restore does so again: equal copies
 * and equal current data must give equal texts.
 */

import type { DashboardConfig } from "../../model/dashboard.ts";
import type { ReconciliationOutlook } from "../../model/reconciliation.ts";
import type { RestoreBlockedReason } from "../../model/recovery.ts";
import type { ProjectResolutions } from "../../model/tasks/api.ts";
import type { TaskState } from "../../model/tasks/state.ts";
import { type LegacyMigrationResult, migrateLegacyConfig } from "../dashboard/legacy-config.ts";
import { serializeDocument } from "../storage/stored-text.ts";
import { buildReconciliationPlan, reconcileLegacyTasks } from "../tasks/legacy-reconciliation.ts";
import type { StoredPair } from "../tasks/stored-pair.ts";
import { serializeTasksState } from "../tasks/tasks-text.ts";
import type { CurrentState } from "./current-state.ts";
import type { CopiedDocuments } from "./earlier-copy.ts";

/** What a copy of the dashboard alone comes to. */
export interface LegacyMigrationPreview {
  migration: LegacyMigrationResult;
  /** Null without valid current tasks. */
  reconciliationPlan: ReconciliationOutlook | null;
  /** What was decided about missing projects. */
  resolutions: ProjectResolutions;
  targetPair: StoredPair | null;
  blockedReason: RestoreBlockedReason | null;
}

/**
 * A copy of both documents is restored as it is, but for two counters. They rise above every value that was in use, so
 * that no page takes the restored tasks for ones that it knows, and no number is given twice.
 */
export function createRebasedTargetPair(
  { config, state: copiedState }: { config: DashboardConfig; state: TaskState },
  { counters }: CurrentState,
): StoredPair {
  const revision = Math.max(counters.revision ?? 0, copiedState.revision) + 1;
  const nextTaskNumber = Math.max(counters.nextTaskNumber, copiedState.nextTaskNumber);
  const state = { ...copiedState, revision, nextTaskNumber };
  return { config, configText: serializeDocument(config, "workspaces"), state, tasksText: serializeTasksState(state) };
}

/** A copy of the dashboard alone is brought into the present form, and the current tasks are fitted to it. */
export function createLegacyMigrationPreview(
  { rawConfig, checksums }: CopiedDocuments,
  { config: currentConfig, state: currentState, counters }: CurrentState,
  { projectResolutions, timestamp }: { projectResolutions: unknown; timestamp: string },
): LegacyMigrationPreview {
  const migration = migrateLegacyConfig(rawConfig, { sourceChecksum: checksums.config, currentConfig });
  const { config, configText } = migration;
  const block = (blockedReason: RestoreBlockedReason, reconciliationPlan: ReconciliationOutlook | null) => {
    return { migration, reconciliationPlan, resolutions: {}, targetPair: null, blockedReason };
  };
  if (!currentState) return block("RECOVERY_LEGACY_TASKS_UNAVAILABLE", null);
  if (!projectResolutions) {
    const plan = buildReconciliationPlan(currentConfig, currentState, config);
    if (plan.requiresResolution) return block("RECOVERY_LEGACY_RESOLUTION_REQUIRED", plan);
  }
  const { state, tasksText, plan } = reconcileLegacyTasks({
    currentConfig,
    currentState,
    targetConfig: config,
    projectResolutions,
    timestamp,
    runtimeRevision: counters.revision,
    runtimeNextTaskNumber: counters.nextTaskNumber,
  });
  const targetPair = { config, configText, state, tasksText };
  return { migration, reconciliationPlan: plan, resolutions: plan.resolutions, targetPair, blockedReason: null };
}
