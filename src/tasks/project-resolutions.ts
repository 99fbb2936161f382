/** What becomes of the tasks of projects that leave the dashboard. */

import { ownMember } from "../../model/json.ts";
import type { AffectedTaskEntry, ProjectEntry, ProjectResolutions } from "../../model/tasks/api.ts";
import { touchTask } from "../../model/tasks/moves.ts";
import type { TaskState } from "../../model/tasks/state.ts";
import { rememberProject } from "./project-links.ts";

export function collectAffectedTasks(
  { tasks }: Pick<TaskState, "tasks">,
  disappearing: Iterable<{ id: string }>,
): { affectedTasks: AffectedTaskEntry[]; relatedTaskIdsByProject: Map<string, string[]> } {
  const relatedTaskIdsByProject = new Map(Array.from(disappearing, ({ id }): [string, string[]] => [id, []]));
  const affectedTasks = tasks.flatMap(({ id, number, title, statusId, projectIds }) => {
    const matchedProjectIds = projectIds.filter((projectId) => relatedTaskIdsByProject.has(projectId));
    for (const projectId of matchedProjectIds) relatedTaskIdsByProject.get(projectId)?.push(id);
    return matchedProjectIds.length > 0 ? [{ id, number, title, statusId, matchedProjectIds }] : [];
  });
  return { affectedTasks, relatedTaskIdsByProject };
}

/**
 * Gives every task its new list of projects, and keeps what is remembered of those that stay with their tasks; answers the
 * identifiers of the tasks that this changed.
 */
export function resolveProjects(
  state: TaskState,
  disappearing: Pick<ProjectEntry, "id" | "title" | "icon">[],
  resolutions: ProjectResolutions,
  timestamp: string,
): string[] {
  for (const project of disappearing) {
    if (resolutions[project.id]?.action === "keep") rememberProject(state, project);
    else delete state.projectAppearance[project.id];
  }
  const changed = state.tasks.filter((task) => {
    const projectIds = [...new Set(task.projectIds.flatMap((projectId) => successorsOf(projectId, resolutions)))];
    if (projectIds.join() === task.projectIds.join()) return false;
    task.projectIds = projectIds;
    touchTask(task, timestamp);
    return true;
  });
  return changed.map((task) => task.id);
}

function successorsOf(projectId: string, resolutions: ProjectResolutions): string[] {
  const resolution = ownMember(resolutions, projectId);
  if (resolution?.action === "replace") return [resolution.replacementProjectId];
  return resolution?.action === "unlink" ? [] : [projectId];
}
