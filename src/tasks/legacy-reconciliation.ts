/**
 * Fits the current tasks to a dashboard that is restored without tasks of its own. Equal inputs give byte-equal output:
 * the recovery calculates once for its preview and again for the restore, and compares.
 */

import { CodedError } from "../../model/coded-error.ts";
import type { DashboardConfig } from "../../model/dashboard.ts";
import { cloneJson, isPlainObject, ownMember } from "../../model/json.ts";
import type { MissingProjectEntry, PreservedProjectEntry, ReconciliationOutlook } from "../../model/reconciliation.ts";
import type { ProjectCatalogEntry, ProjectResolution, ProjectResolutions } from "../../model/tasks/api.ts";
import { collectProjectCatalog, collectReferencedProjectIds } from "../../model/tasks/selectors.ts";
import type { TaskState } from "../../model/tasks/state.ts";
import { normalizeAndValidateTasksState } from "../../model/tasks/validate.ts";
import type { StoredText } from "../storage/stored-text.ts";
import { getProjectColor, syncProjectAppearance } from "./project-links.ts";
import { collectAffectedTasks, resolveProjects } from "./project-resolutions.ts";
import { serializeTasksState } from "./tasks-text.ts";

type Catalog = Map<string, ProjectCatalogEntry>;

export interface WorkingReconciliationPlan extends ReconciliationOutlook {
  targetCatalog: Catalog;
}

export interface LegacyReconciliationOptions {
  /** Null when the current dashboard is missing or invalid. */
  currentConfig: DashboardConfig | null;
  currentState: TaskState | null;
  targetConfig: DashboardConfig;
  projectResolutions: unknown;
  timestamp: string;
  /** The highest values that the running program has used: the file may be older. */
  runtimeRevision?: number | null;
  runtimeNextTaskNumber?: number | null;
}

export interface LegacyReconciliationResult {
  state: TaskState;
  tasksText: StoredText;
  plan: ReconciliationOutlook & {
    resolutions: ProjectResolutions;
    /** Tasks whose list of projects changes. */
    updatedTaskIds: string[];
  };
}

class LegacyTaskReconciliationError extends CodedError {
  static override readonly statusCode = 422;
}

export function reconcileLegacyTasks(options: LegacyReconciliationOptions): LegacyReconciliationResult {
  const { currentConfig, currentState, targetConfig, runtimeRevision, runtimeNextTaskNumber } = options;
  if (!currentState) {
    const message = "Текущий Tasks state недоступен для config-only recovery.";
    throw new LegacyTaskReconciliationError("RECOVERY_LEGACY_TASKS_UNAVAILABLE", message, null, 503);
  }
  const state = cloneJson(currentState);
  const { targetCatalog, ...outlook } = buildReconciliationPlan(currentConfig, state, targetConfig);
  const resolutions = normalizeResolutions(options.projectResolutions, { ...outlook, targetCatalog });
  const timestamp = readTimestamp(options.timestamp);
  const updatedTaskIds = resolveProjects(state, outlook.disappearing, resolutions, timestamp);

  const referencedIds = collectReferencedProjectIds(state);
  for (const [projectId, record] of Object.entries(state.projectAppearance)) {
    if (targetCatalog.has(projectId)) record.detached = false;
    else if (!referencedIds.has(projectId)) delete state.projectAppearance[projectId];
  }
  syncProjectAppearance(state, targetConfig, referencedIds);

  // Above every value that was ever in use, so that no page takes the restored tasks for the ones that it knows.
  state.revision = Math.max(state.revision, runtimeRevision ?? 0) + 1;
  state.nextTaskNumber = Math.max(state.nextTaskNumber, runtimeNextTaskNumber ?? 1);

  const reconciled = normalizeAndValidateTasksState(state, { config: targetConfig });
  return {
    state: reconciled,
    tasksText: serializeTasksState(reconciled),
    plan: { ...outlook, resolutions, updatedTaskIds },
  };
}

export function buildReconciliationPlan(
  currentConfig: DashboardConfig | null,
  currentState: TaskState,
  targetConfig: DashboardConfig,
): WorkingReconciliationPlan {
  const currentCatalog = collectProjectCatalog(currentConfig);
  const targetCatalog = collectProjectCatalog(targetConfig);
  const missingIds = [...collectReferencedProjectIds(currentState)].filter((id) => !targetCatalog.has(id));
  const { affectedTasks, relatedTaskIdsByProject } = collectAffectedTasks(
    currentState,
    missingIds.map((id) => ({ id })),
  );
  const targetProjects = [...targetCatalog.values()];
  return {
    targetCatalog,
    disappearing: missingIds.map((id) => {
      const relatedTaskIds = relatedTaskIdsByProject.get(id) ?? [];
      return describeMissingProject(id, currentCatalog.get(id), currentState, relatedTaskIds);
    }),
    appearing: targetProjects.filter(({ id }) => !currentCatalog.has(id)),
    preserved: targetProjects.flatMap((after) => {
      const before = currentCatalog.get(after.id);
      return before ? [compareProject(before, after)] : [];
    }),
    affectedTasks,
    replacementProjects: targetProjects.map((project) => ({
      ...project,
      color: getProjectColor(currentState, project.id),
    })),
    requiresResolution: missingIds.length > 0,
  };
}

/** Looser than for a change on the dashboard: nothing is asked when nothing leaves, and extra members are ignored. */
export function normalizeResolutions(
  raw: unknown,
  { disappearing, targetCatalog }: Pick<WorkingReconciliationPlan, "disappearing" | "targetCatalog">,
): ProjectResolutions {
  const projectIds = disappearing.map(({ id }) => id);
  if (projectIds.length === 0) return {};
  const code = "RECOVERY_LEGACY_RESOLUTION_REQUIRED";
  if (!isPlainObject(raw)) {
    const message = "Для исчезающих проектов требуется projectResolutions.";
    throw new LegacyTaskReconciliationError(code, message, { projectIds }, 409);
  }
  const missingIds = projectIds.filter((id) => !Object.hasOwn(raw, id));
  const unexpectedIds = Object.keys(raw).filter((id) => !projectIds.includes(id));
  if (missingIds.length + unexpectedIds.length > 0) {
    const message = "projectResolutions не соответствует исчезающим проектам.";
    throw new LegacyTaskReconciliationError(code, message, { missingIds, unexpectedIds }, 409);
  }
  return Object.fromEntries(projectIds.map((id) => [id, normalizeResolution(raw[id], id, targetCatalog)]));
}

function normalizeResolution(raw: unknown, projectId: string, targetCatalog: Catalog): ProjectResolution {
  const { action, replacementProjectId: replacement } = isPlainObject(raw) ? raw : {};
  if (action === "keep" || action === "unlink") return { action };
  if (action !== "replace") {
    const message = `Некорректное resolution для ${projectId}.`;
    throw new LegacyTaskReconciliationError("RECOVERY_LEGACY_RESOLUTION_INVALID", message, { projectId });
  }
  const replacementProjectId = typeof replacement === "string" ? replacement.trim() : "";
  if (targetCatalog.has(replacementProjectId)) return { action, replacementProjectId };
  const message = `Replacement project для ${projectId} не найден в target Config.`;
  const details = { projectId, replacementProjectId: replacement || null };
  throw new LegacyTaskReconciliationError("RECOVERY_LEGACY_REPLACEMENT_NOT_FOUND", message, details);
}

function describeMissingProject(
  id: string,
  project: ProjectCatalogEntry | undefined,
  state: TaskState,
  relatedTaskIds: string[],
): MissingProjectEntry {
  const remembered = ownMember(state.projectAppearance, id);
  return {
    id,
    title: project?.title || remembered?.lastKnownTitle || id,
    icon: project?.icon || remembered?.lastKnownIcon || "📦",
    workspaceId: project?.workspaceId ?? null,
    archived: project?.archived ?? false,
    color: getProjectColor(state, id),
    detached: !project,
    relatedTaskCount: relatedTaskIds.length,
    relatedTaskIds,
  };
}

function compareProject(before: ProjectCatalogEntry, after: ProjectCatalogEntry): PreservedProjectEntry {
  return {
    id: after.id,
    before,
    after,
    renamed: before.title !== after.title || before.icon !== after.icon,
    moved: before.workspaceId !== after.workspaceId,
    archivedChanged: before.archived !== after.archived,
  };
}

function readTimestamp(timestamp: string): string {
  const moment = new Date(typeof timestamp === "string" ? timestamp : Number.NaN);
  if (!Number.isNaN(moment.getTime())) return moment.toISOString();
  const message = "Legacy reconciliation timestamp invalid.";
  throw new LegacyTaskReconciliationError("RECOVERY_LEGACY_MIGRATION_FAILED", message, null, 500);
}
