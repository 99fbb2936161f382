import type { CardsLifecyclePreview, LifecycleResolution } from "../../../model/ai-bridge/cards-import.ts";
import type { DashboardConfig } from "../../../model/dashboard.ts";
import { ownMember } from "../../../model/json.ts";
import { collectCatalogDelta } from "../../../model/tasks/selectors.ts";
import type { TaskState } from "../../../model/tasks/state.ts";
import { buildProjectPayload, getProjectColor } from "../../tasks/project-links.ts";
import { collectAffectedTasks } from "../../tasks/project-resolutions.ts";

/** Which project each "R1" and "P1" of a preview stands for. */
export type ProjectNumbers = Record<string, string>;

export interface ResolvedProject {
  projectId: string;
  action: LifecycleResolution["action"];
  /** Null unless the action is "replace". */
  replacementProjectId: string | null;
}

/** Which projects leave and join, and what becomes of the tasks of those that leave. */
export interface LifecyclePlan {
  disappearingProjectIds: string[];
  appearingProjectIds: string[];
  resolutions: ResolvedProject[];
}

/**
 * Which projects leave or join the dashboard by a placement, what that means for tasks, and what the user has decided.
 * Decisions name projects by the numbers that the user saw: this placement may number them anew.
 */
export function buildLifecycle(
  { config, state }: { config: DashboardConfig; state: TaskState },
  hypotheticalConfig: DashboardConfig,
  resolutions: LifecycleResolution[],
  seenNumbers: ProjectNumbers | null,
): { preview: CardsLifecyclePreview; plan: LifecyclePlan; numbers: ProjectNumbers } {
  const { disappearing, appearing } = collectCatalogDelta(config, hypotheticalConfig);
  const { affectedTasks, relatedTaskIdsByProject } = collectAffectedTasks(state, disappearing);
  const leaving = disappearing.map((project, index) => ({ ...project, ref: `R${index + 1}` }));
  const replacements = buildProjectPayload(state, hypotheticalConfig)
    .filter(({ archived, detached }) => !archived && !detached)
    .sort((left, right) => (left.id < right.id ? -1 : 1))
    .map((project, index) => ({ ...project, ref: `P${index + 1}` }));
  const numbers = Object.fromEntries([...leaving, ...replacements].map(({ ref, id }) => [ref, id]));

  const knownNumbers = { ...numbers, ...seenNumbers };
  const idOf = (ref: string | null) => ownMember(knownNumbers, ref ?? "");
  const decisions = new Map<string, ResolvedProject>();
  for (const { resolutionRef, action, replacementProjectRef } of resolutions) {
    const project = leaving.find(({ id }) => id === idOf(resolutionRef));
    const replacement = replacements.find(({ id }) => id === idOf(replacementProjectRef));
    if (!project || (action === "replace" && !replacement)) continue;
    decisions.set(project.id, { projectId: project.id, action, replacementProjectId: replacement?.id ?? null });
  }

  const preview: CardsLifecyclePreview = {
    required: leaving.length > 0 || appearing.length > 0,
    disappearingProjects: leaving.map(({ ref, id, title, icon }) => ({
      resolutionRef: ref,
      projectId: id,
      title,
      icon,
      relatedTaskCount: relatedTaskIdsByProject.get(id)?.length ?? 0,
      selectedResolution: viewDecision(decisions.get(id), replacements),
    })),
    appearingProjects: appearing.map(({ id, title, icon }) => ({
      projectId: id,
      title,
      icon,
      automaticReattachTaskCount: state.tasks.filter(({ projectIds }) => projectIds.includes(id)).length,
      colorStrategy: ownMember(state.projectAppearance, id)?.color?.trim()
        ? "reuse_detached_appearance"
        : "deterministic_on_apply",
      color: getProjectColor(state, id),
    })),
    affectedTasks,
    replacementProjects: replacements.map(({ ref, title, icon, color }) => ({ projectRef: ref, title, icon, color })),
    unresolvedCount: leaving.length - decisions.size,
  };
  const plan = {
    disappearingProjectIds: leaving.map(({ id }) => id),
    appearingProjectIds: appearing.map(({ id }) => id),
    resolutions: [...decisions.values()],
  };
  return { preview, plan, numbers };
}

function viewDecision(
  decision: ResolvedProject | undefined,
  replacements: { id: string; ref: string }[],
): CardsLifecyclePreview["disappearingProjects"][number]["selectedResolution"] {
  if (!decision) return null;
  const replacement = replacements.find(({ id }) => id === decision.replacementProjectId);
  return { action: decision.action, replacementProjectRef: replacement?.ref ?? null };
}
