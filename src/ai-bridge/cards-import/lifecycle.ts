import type { CardsLifecyclePreview, LifecycleResolution } from "../../../model/ai-bridge/cards-import.ts";
import type { DashboardConfig } from "../../../model/dashboard.ts";
import { ownMember } from "../../../model/json.ts";
import type { TaskState } from "../../../model/tasks/state.ts";
import { collectCatalogDelta } from "../../tasks/lifecycle.ts";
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

export interface CardsLifecycle {
  preview: CardsLifecyclePreview;
  disappearingProjectIds: string[];
  appearingProjectIds: string[];
  resolvedResolutions: ResolvedProject[];
  numbers: ProjectNumbers;
}

interface Numbered {
  id: string;
  ref: string;
}

/** Which projects leave or join the dashboard by a placement, what that means for tasks, and what the user has decided. */
export function buildLifecycle(
  { config, state }: { config: DashboardConfig; state: TaskState },
  hypotheticalConfig: DashboardConfig,
  resolutions: LifecycleResolution[],
  seenNumbers: ProjectNumbers | null = null,
): CardsLifecycle {
  const { disappearing, appearing } = collectCatalogDelta(config, hypotheticalConfig);
  const { affectedTasks, relatedTaskIdsByProject } = collectAffectedTasks(state, disappearing);
  const leaving = disappearing.map((project, index) => ({ ...project, ref: `R${index + 1}` }));
  const replacements = buildProjectPayload(state, hypotheticalConfig)
    .filter(({ archived, detached }) => !archived && !detached)
    .sort((left, right) => (left.id < right.id ? -1 : 1))
    .map((project, index) => ({ ...project, ref: `P${index + 1}` }));
  const decisions = decide(leaving, replacements, resolutions, seenNumbers);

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
  return {
    preview,
    disappearingProjectIds: leaving.map(({ id }) => id),
    appearingProjectIds: appearing.map(({ id }) => id),
    resolvedResolutions: [...decisions.values()],
    numbers: Object.fromEntries([...leaving, ...replacements].map(({ ref, id }) => [ref, id])),
  };
}

/**
 * Decisions name projects by the numbers that the user saw. The placement may have numbered them anew since then: a
 * number that now stands for another project decides nothing.
 */
function decide(
  leaving: Numbered[],
  replacements: Numbered[],
  resolutions: LifecycleResolution[],
  seenNumbers: ProjectNumbers | null,
): Map<string, ResolvedProject> {
  const isSeen = ({ ref, id }: Numbered) => !seenNumbers || ownMember(seenNumbers, ref) === id;
  const decisions = new Map<string, ResolvedProject>();
  for (const project of leaving.filter(isSeen)) {
    const resolution = resolutions.findLast(({ resolutionRef }) => resolutionRef === project.ref);
    if (!resolution) continue;
    const { action, replacementProjectRef } = resolution;
    const replacement = replacements.find(({ ref }) => ref === replacementProjectRef);
    if (action !== "replace") {
      decisions.set(project.id, { projectId: project.id, action, replacementProjectId: null });
    } else if (replacement && isSeen(replacement)) {
      decisions.set(project.id, { projectId: project.id, action, replacementProjectId: replacement.id });
    }
  }
  return decisions;
}

function viewDecision(
  decision: ResolvedProject | undefined,
  replacements: Numbered[],
): CardsLifecyclePreview["disappearingProjects"][number]["selectedResolution"] {
  if (!decision) return null;
  const replacement = replacements.find(({ id }) => id === decision.replacementProjectId);
  return { action: decision.action, replacementProjectRef: replacement?.ref ?? null };
}
