import type { DashboardConfig } from "../../model/dashboard.ts";
import type { ConfigSummary, TasksSummary } from "../../model/recovery.ts";
import { collectProjectCatalog, collectReferencedProjectIds } from "../../model/tasks/selectors.ts";
import type { TaskState } from "../../model/tasks/state.ts";

export function summarizeConfig(config: DashboardConfig): ConfigSummary {
  const { workspaces } = config;
  return {
    workspaceCount: workspaces.length,
    archivedWorkspaceCount: countArchived(config),
    cardCount: workspaces.reduce((count, { blocks }) => count + blocks.length, 0),
    projectCount: collectProjectCatalog(config).size,
  };
}

export function countArchived({ workspaces }: Pick<DashboardConfig, "workspaces">): number {
  return workspaces.filter(({ archived }) => archived).length;
}

export function summarizeTasks(state: TaskState): TasksSummary {
  const { schemaVersion, revision, nextTaskNumber, statuses, tasks } = state;
  return {
    schemaVersion,
    revision,
    nextTaskNumber,
    statusCount: statuses.length,
    taskCount: tasks.length,
    projectRelationCount: tasks.reduce((count, { projectIds }) => count + projectIds.length, 0),
    referencedProjectCount: collectReferencedProjectIds(state).size,
  };
}
