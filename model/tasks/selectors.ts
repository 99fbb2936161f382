/** Read-only views over the two documents. What is missing or of the wrong type counts as empty. */

import { type DashboardConfig, isValidCardId } from "../dashboard.ts";
import { isPlainObject, listOf, toText } from "../json.ts";
import type { ProjectCatalogEntry } from "./api.ts";
import type { StatusRecord, TaskState, TerminalType } from "./state.ts";

/** By status identifier; of two statuses with one identifier, the later. */
export function getStatusMap(state: Pick<TaskState, "statuses">): Map<string, StatusRecord> {
  return new Map(listOf(state.statuses).map((status) => [status.id, status]));
}

export function getTerminalStatus(state: Pick<TaskState, "statuses">, terminalType: TerminalType): StatusRecord | null {
  return listOf(state.statuses).find((status) => status.terminalType === terminalType) ?? null;
}

export function getMaxTaskNumber(state: Pick<TaskState, "tasks">): number {
  return listOf(state.tasks).reduce(
    (highest, task) => (Number.isInteger(task.number) ? Math.max(highest, task.number) : highest),
    0,
  );
}

/** Every project card by its identifier, those of archived workspaces too. */
export function collectProjectCatalog(config: DashboardConfig | null | undefined): Map<string, ProjectCatalogEntry> {
  const catalog = new Map<string, ProjectCatalogEntry>();
  for (const workspace of listOf(config?.workspaces)) {
    for (const card of listOf(workspace?.blocks)) {
      if (!isPlainObject(card) || card.kind !== "project" || !isValidCardId(card.id)) continue;
      catalog.set(card.id, {
        id: card.id,
        title: toText(card.title).trim(),
        icon: toText(card.icon).trim(),
        workspaceId: workspace.id,
        archived: Boolean(workspace.archived),
      });
    }
  }
  return catalog;
}

/** Which projects leave and join; one that only moves or is renamed does neither. */
export function collectCatalogDelta(currentConfig: DashboardConfig, nextConfig: DashboardConfig) {
  const currentCatalog = collectProjectCatalog(currentConfig);
  const nextCatalog = collectProjectCatalog(nextConfig);
  return {
    nextCatalog,
    disappearing: [...currentCatalog.values()].filter(({ id }) => !nextCatalog.has(id)),
    appearing: [...nextCatalog.values()].filter(({ id }) => !currentCatalog.has(id)),
  };
}

/** In the order in which the tasks first name them. */
export function collectReferencedProjectIds(state: Pick<TaskState, "tasks">): Set<string> {
  const projectIds = new Set<string>();
  for (const task of listOf(state.tasks)) {
    for (const projectId of listOf(task.projectIds)) projectIds.add(projectId);
  }
  return projectIds;
}
