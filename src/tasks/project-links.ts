/** The projects that tasks belong to: cards of the dashboard, or what is remembered of a card that is gone. */

import { CodedError } from "../../model/coded-error.ts";
import type { DashboardConfig } from "../../model/dashboard.ts";
import { ownMember } from "../../model/json.ts";
import type { ProjectCatalogEntry, ProjectEntry } from "../../model/tasks/api.ts";
import { collectProjectCatalog, collectReferencedProjectIds } from "../../model/tasks/selectors.ts";
import { PROJECT_COLORS, type ProjectColor, type TaskState } from "../../model/tasks/state.ts";

type Appearances = Pick<TaskState, "projectAppearance">;

export class TaskProjectError extends CodedError {
  static override readonly statusCode = 422;
}

/** Refuses the first project that is neither on the dashboard nor expressly allowed; answers the dashboard's projects. */
export function assertAssignableProjectIds(
  projectIds: string[],
  config: DashboardConfig,
  { allowedDetachedIds = [] }: { allowedDetachedIds?: string[] } = {},
): Map<string, ProjectCatalogEntry> {
  const catalog = collectProjectCatalog(config);
  const projectId = projectIds.find((id) => !catalog.has(id) && !allowedDetachedIds.includes(id));
  if (projectId === undefined) return catalog;
  const message = `Проект ${projectId} не найден среди project-карточек Quillet.`;
  throw new TaskProjectError("PROJECT_NOT_FOUND", message, { projectId }, 404);
}

/** Every project of the dashboard, then the gone ones that tasks still name. */
export function buildProjectPayload(
  state: Pick<TaskState, "projectAppearance" | "tasks">,
  config: DashboardConfig,
): ProjectEntry[] {
  const catalog = collectProjectCatalog(config);
  const present = [...catalog.values()].map((project) => ({
    ...project,
    detached: false,
    color: getProjectColor(state, project.id),
  }));
  const detached = [...collectReferencedProjectIds(state)].flatMap((id) => {
    const record = catalog.has(id) ? undefined : ownMember(state.projectAppearance, id);
    if (!record) return [];
    const { lastKnownTitle: title, lastKnownIcon: icon } = record;
    return { id, title, icon, workspaceId: null, archived: false, detached: true, color: getProjectColor(state, id) };
  });
  return [...present, ...detached];
}

/** The colour that the user chose, or the project's own. */
export function getProjectColor({ projectAppearance }: Appearances, projectId: string): ProjectColor {
  const color = ownMember(projectAppearance, projectId)?.color?.trim() as ProjectColor | "" | undefined;
  return color || getDeterministicProjectColor(projectId);
}

/** The colour that a project has until the user chooses one: the same on every computer. */
function getDeterministicProjectColor(projectId: string | null | undefined): ProjectColor {
  // 32-bit FNV-1a.
  let hash = 2166136261;
  for (const character of projectId ?? "") hash = Math.imul(hash ^ character.charCodeAt(0), 16777619);
  return PROJECT_COLORS[(hash >>> 0) % PROJECT_COLORS.length] as ProjectColor;
}

/** Brings what is remembered of the projects up to date with the dashboard. */
export function syncProjectAppearance(state: Appearances, config: DashboardConfig, projectIds: Iterable<string>): void {
  const catalog = collectProjectCatalog(config);
  for (const projectId of projectIds) {
    const record = ownMember(state.projectAppearance, projectId);
    const project = catalog.get(projectId);
    if (project) {
      state.projectAppearance[projectId] = {
        ...record,
        color: getProjectColor(state, projectId),
        lastKnownTitle: project.title,
        lastKnownIcon: project.icon,
        detached: false,
      };
    } else if (record) {
      record.detached = true;
    }
  }
}

/** Keeps what tasks show of a project that leaves the dashboard and stays with them. */
export function rememberProject(
  state: Appearances,
  { id, title, icon }: Pick<ProjectEntry, "id" | "title" | "icon">,
): void {
  state.projectAppearance[id] = {
    ...ownMember(state.projectAppearance, id),
    color: getProjectColor(state, id),
    lastKnownTitle: title,
    lastKnownIcon: icon,
    detached: true,
  };
}
