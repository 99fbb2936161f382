import type { DashboardConfig } from "../../model/dashboard.ts";
import { isPlainObject } from "../../model/json.ts";
import type { RecoveryPreview, RecoveryWarning, RestoreBlockedReason } from "../../model/recovery.ts";
import type { TaskState } from "../../model/tasks/state.ts";
import type { StoredPair } from "../tasks/stored-pair.ts";
import { openRecoverySource } from "./catalog.ts";
import { type CurrentState, inspectCurrentState } from "./current-state.ts";
import type { CopiedDocuments, EarlierCopy } from "./earlier-copy.ts";
import { createConfigDelta, createTasksDelta } from "./preview-changes.ts";
import { RecoveryError } from "./recovery-error.ts";
import {
  createLegacyMigrationPreview,
  createRebasedTargetPair,
  type LegacyMigrationPreview,
} from "./restore-target.ts";
import type { RecoveryParts } from "./service.ts";
import { summarizeConfig, summarizeTasks } from "./summaries.ts";

/** A restore as far as it can be told beforehand. */
interface RestorePlan extends Pick<RecoveryPreview, "mode" | "legacy" | "warnings"> {
  config: DashboardConfig;
  /** Null while the restore can't be applied. */
  targetPair: StoredPair | null;
  blockedReason: RestoreBlockedReason | null;
}

/** Shows what a restore would change, and gives the token with which it can be applied. Nothing is written. */
export async function previewRestore(
  { dataFolder, gate, tasksStore, tokens, now }: RecoveryParts,
  sourceId: unknown,
  legacyOptions: unknown,
): Promise<RecoveryPreview> {
  gate.assertRecoveryPreviewAllowed();
  if (typeof sourceId !== "string" || sourceId.trim() === "") {
    const message = "Для recovery preview требуется sourceId.";
    throw new RecoveryError("RECOVERY_SOURCE_ID_REQUIRED", message, null, 400);
  }
  const { descriptor: source, documents } = await openValidSource(dataFolder, sourceId.trim());
  // A restore may have begun while the copies were read. From here on nothing comes between.
  const gateState = gate.assertRecoveryPreviewAllowed();
  const current = inspectCurrentState(dataFolder, tasksStore.getTasksStorageStatus());
  const previewTime = now().toISOString();
  const { state } = documents;
  const projectResolutions = isPlainObject(legacyOptions) ? legacyOptions.projectResolutions : null;
  const plan = state
    ? planSnapshotRestore({ ...documents, state }, current)
    : planDashboardRestore(documents, current, { projectResolutions, timestamp: previewTime });
  const { mode, config, targetPair, legacy, blockedReason } = plan;

  const issued =
    targetPair &&
    tokens.create({
      sourceId: source.id,
      previewGateVersion: gateState.gateVersion,
      previewGateMode: gateState.mode,
      previewGatePrimaryState: gateState.primaryState,
      sourceType: source.sourceType,
      sourceChecksums: documents.checksums,
      currentConfigChecksum: current.report.config.checksum,
      currentTasksChecksum: current.report.tasks.checksum,
      currentTaskRevision: current.counters.revision,
      targetConfigChecksum: targetPair.configText.checksum,
      targetTasksChecksum: targetPair.tasksText.checksum,
      legacyMigrationTimestamp: previewTime,
      legacyProjectResolutions: legacy?.resolutions ?? {},
    });
  return {
    generatedAt: issued?.payload.createdAt ?? previewTime,
    previewExpiresAt: issued?.payload.expiresAt ?? null,
    previewToken: issued?.token ?? null,
    mode,
    source,
    currentState: current.report,
    target: { config: summarizeConfig(config), tasks: targetPair && summarizeTasks(targetPair.state) },
    changes: {
      config: createConfigDelta(current.config, config),
      tasks: targetPair && createTasksDelta(current.state, targetPair.state),
    },
    legacy,
    warnings: [...source.warnings, ...plan.warnings],
    apply: { available: targetPair !== null, blockedReason, requiredCheckpoint: state ? "Stage 9B" : "Stage 9D" },
  };
}

async function openValidSource(
  dataFolder: string,
  sourceId: string,
): Promise<EarlierCopy & { documents: CopiedDocuments }> {
  const copy = await openRecoverySource(dataFolder, sourceId);
  if (!copy) throw new RecoveryError("RECOVERY_SOURCE_NOT_FOUND", "Recovery source не найден.", { sourceId }, 404);
  const { documents, descriptor } = copy;
  if (documents) return { ...copy, documents };
  const message = "Recovery source повреждён или не поддерживается.";
  const details = { sourceId, sourceError: descriptor.validationError };
  throw new RecoveryError("RECOVERY_SOURCE_NOT_PREVIEWABLE", message, details, 422);
}

function planSnapshotRestore(documents: CopiedDocuments & { state: TaskState }, current: CurrentState): RestorePlan {
  const targetPair = createRebasedTargetPair(documents, current);
  const { revision, nextTaskNumber } = targetPair.state;
  const message = `Task revision будет повышена до ${revision}, nextTaskNumber — до ${nextTaskNumber}.`;
  return {
    mode: "unified_snapshot",
    config: targetPair.config,
    targetPair,
    blockedReason: null,
    legacy: null,
    warnings: [{ code: "RECOVERY_REVISION_REBASED", message }],
  };
}

function planDashboardRestore(
  documents: CopiedDocuments,
  current: CurrentState,
  options: { projectResolutions: unknown; timestamp: string },
): RestorePlan {
  const outcome = createLegacyMigrationPreview(documents, current, options);
  const { migration, reconciliationPlan: plan, targetPair, blockedReason } = outcome;
  return {
    mode: "legacy_config_migration",
    config: migration.config,
    targetPair,
    blockedReason,
    legacy: {
      sourceCompleteness: "config_only",
      schemaProfile: migration.report.schemaProfile,
      migration: migration.report,
      projectChanges: plan && {
        disappearing: plan.disappearing,
        appearing: plan.appearing,
        preserved: plan.preserved,
      },
      affectedTasks: plan?.affectedTasks ?? [],
      replacementProjects: plan?.replacementProjects ?? [],
      resolutionsRequired: blockedReason === "RECOVERY_LEGACY_RESOLUTION_REQUIRED",
      resolutions: outcome.resolutions,
    },
    warnings: [
      {
        code: "RECOVERY_LEGACY_CONFIG_ONLY",
        message:
          "Источник содержит только Config. Текущие Tasks будут сохранены и согласованы с target Project catalog.",
      },
      warnOfTasks(outcome),
    ],
  };
}

/** What becomes of the current tasks. */
function warnOfTasks({ targetPair, blockedReason }: LegacyMigrationPreview): RecoveryWarning {
  if (targetPair) {
    const message = `Текущие Tasks сохранены. Revision будет повышена до ${targetPair.state.revision}.`;
    return { code: "RECOVERY_LEGACY_TASKS_PRESERVED", message };
  }
  if (blockedReason === "RECOVERY_LEGACY_RESOLUTION_REQUIRED") {
    const message = "Для связанных задач требуется выбрать keep, unlink или replace для каждого исчезающего проекта.";
    return { code: blockedReason, message };
  }
  const message =
    "Текущий Task Store недоступен. Config-only source нельзя безопасно применить без authoritative Tasks state.";
  return { code: "RECOVERY_LEGACY_TASKS_UNAVAILABLE", message };
}
