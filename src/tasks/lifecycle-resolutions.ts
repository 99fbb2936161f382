/** What the user decided for the projects that leave, checked and carried out. */

import type { DashboardConfig } from "../../model/dashboard.ts";
import type { ProjectCatalogEntry, ProjectResolutions } from "../../model/tasks/api.ts";
import { collectProjectCatalog, collectReferencedProjectIds } from "../../model/tasks/selectors.ts";
import type { TaskState } from "../../model/tasks/state.ts";
import { assertRecord, normalizeResolution, refuse } from "./lifecycle-input.ts";
import { syncProjectAppearance } from "./project-links.ts";
import { resolveProjects } from "./project-resolutions.ts";

/** One valid resolution for each leaving project and no other. */
export function normalizeResolutions(
  raw: unknown,
  { disappearing, nextConfig }: { disappearing: { id: string }[]; nextConfig: DashboardConfig },
): ProjectResolutions {
  assertRecord(raw, "PROJECT_LIFECYCLE_RESOLUTIONS_INVALID", "resolutions");
  const leavingIds = disappearing.map(({ id }) => id);
  const unexpectedIds = Object.keys(raw).filter((id) => !leavingIds.includes(id));
  if (unexpectedIds.length > 0) {
    const message = "resolutions содержит проекты, которые не исчезают в этой операции.";
    refuse("PROJECT_LIFECYCLE_RESOLUTION_PROJECT_UNEXPECTED", message, { projectIds: unexpectedIds }, 422);
  }
  const missingIds = leavingIds.filter((id) => !Object.hasOwn(raw, id));
  if (missingIds.length > 0) {
    const message = "Для каждого исчезающего проекта требуется resolution.";
    refuse("PROJECT_LIFECYCLE_RESOLUTION_MISSING", message, { projectIds: missingIds }, 422);
  }
  const nextCatalog = collectProjectCatalog(nextConfig);
  return Object.fromEntries(
    leavingIds.map((projectId) => {
      const resolution = normalizeResolution(raw[projectId], projectId);
      if (resolution.action === "replace") assertReplacement(projectId, resolution.replacementProjectId, nextCatalog);
      return [projectId, resolution];
    }),
  );
}

/** Changes the tasks and what is remembered of the projects; answers the tasks whose list of projects changed. */
export function applyLifecycleResolutions(
  state: TaskState,
  preview: { disappearing: ProjectCatalogEntry[]; appearing: ProjectCatalogEntry[]; nextConfig: DashboardConfig },
  resolutions: ProjectResolutions,
  timestamp: string,
): string[] {
  const updatedTaskIds = resolveProjects(state, preview.disappearing, resolutions, timestamp);
  const shownIds = [...collectReferencedProjectIds(state), ...preview.appearing.map(({ id }) => id)];
  syncProjectAppearance(state, preview.nextConfig, shownIds);
  return updatedTaskIds;
}

function assertReplacement(
  projectId: string,
  replacementProjectId: string,
  nextCatalog: Map<string, ProjectCatalogEntry>,
): void {
  const details = { projectId, replacementProjectId };
  if (replacementProjectId === projectId) {
    refuse("PROJECT_LIFECYCLE_REPLACEMENT_INVALID", "Project нельзя заменить самим собой.", details, 422);
  }
  if (!nextCatalog.has(replacementProjectId)) {
    const message = `Replacement project ${replacementProjectId} не существует после операции.`;
    refuse("PROJECT_LIFECYCLE_REPLACEMENT_NOT_FOUND", message, details, 422);
  }
}
