import type { ContextWarning, ValidatedContextRequest } from "../../../model/ai-bridge/context.ts";
import { AI_BRIDGE_CONTEXT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { SafeAddress, TasksArtifacts, TasksSafeContext } from "../../../model/ai-bridge/safe-context.ts";
import { refuseContext } from "./context-error.ts";
import { getSafeLocalAttachmentMetadata } from "./local-attachment.ts";
import { sanitizeText } from "./sanitize-text.ts";
import { sanitizeHttpUrl } from "./sanitize-url.ts";
import { selectEntries } from "./selection.ts";
import {
  type AttachmentEntry,
  type CardEntry,
  type ContextSnapshot,
  compareTexts,
  type LinkEntry,
  type ProjectEntry,
  type TaskEntry,
  type WorkspaceEntry,
} from "./snapshot.ts";

const { maxDescriptionLength, maxIconLength, maxProjects } = AI_BRIDGE_CONTEXT_LIMITS;

/** What the context of the tasks tells of the selected things. An address that can't be shown refuses the whole. */
export function createTasksArtifacts(
  snapshot: ContextSnapshot,
  { selection }: ValidatedContextRequest,
  { dateFields }: TasksSafeContext["quilletModel"],
  warnings: ContextWarning[],
): TasksArtifacts {
  const selectedTasks = selectEntries(snapshot.tasks, selection.taskIds, "task");
  const selectedWorkspaces = selectEntries(snapshot.workspaces, selection.workspaceIds, "workspace");
  const selectedCards = selectEntries(snapshot.cards, selection.cardIds, "card");
  const selectedLinks = selectEntries(snapshot.cardLinks, selection.cardLinkSelectors, "card link");
  const attachments = selectEntries(snapshot.taskAttachments, selection.taskAttachmentSelectors, "task attachment");
  const relatedTasks = selection.includeRelatedProjects ? selectedTasks : [];
  const selectedProjects = selectProjects(snapshot, selection.projectIds, relatedTasks);
  const projectRefs = new Map(selectedProjects.map((project, index) => [project.id, refToProject(project, index)]));

  const clean = (value: unknown, field: string, maxLength?: number) =>
    sanitizeText(value, { field: `artifacts.${field}`, maxLength, warnings });

  const describeWorkspace = ({ raw, contextRef }: WorkspaceEntry) => ({
    workspaceRef: contextRef,
    title: clean(raw.title, `workspaces.${contextRef}.title`),
    icon: clean(raw.icon, `workspaces.${contextRef}.icon`, maxIconLength),
    archived: Boolean(raw.archived),
  });

  const describeProject = ({ id, title, icon, archived, detached, projectStatus }: ProjectEntry) => ({
    projectRef: projectRefs.get(id) ?? id,
    title: clean(title, `projects.${id}.title`),
    icon: clean(icon, `projects.${id}.icon`, maxIconLength),
    assignable: !archived && !detached,
    archived,
    detached,
    projectStatus,
  });

  const describeTask = ({ raw, contextRef }: TaskEntry) => {
    const refs = raw.projectIds.flatMap((id) => projectRefs.get(id) ?? []);
    return {
      taskRef: contextRef,
      title: clean(raw.title, `tasks.${contextRef}.title`),
      description: clean(raw.description, `tasks.${contextRef}.description`, maxDescriptionLength),
      statusRef: raw.statusId,
      priority: raw.priority,
      projectRefs: refs,
      dates: Object.fromEntries(
        dateFields.flatMap(({ field }) => (raw.dates[field] ? [[field, raw.dates[field]]] : [])),
      ),
      ...(refs.length < raw.projectIds.length && { projectRelationsOmitted: true as const }),
    };
  };

  const describeCard = ({ raw, workspace, slotIndex, contextRef }: CardEntry) => ({
    cardRef: contextRef,
    title: clean(raw.title, `cards.${contextRef}.title`),
    icon: clean(raw.icon, `cards.${contextRef}.icon`, maxIconLength),
    kind: raw.kind,
    slot: slotIndex + 1,
    ...(selectedWorkspaces.includes(workspace) && { workspaceRef: workspace.contextRef }),
    ...(raw.kind === "project" && { projectStatus: raw.projectMeta?.status ?? ("active" as const) }),
  });

  const describeLink = ({ raw, card, selectorId }: LinkEntry) => {
    const message = "Выбранная Dashboard URL-ссылка не может быть безопасно экспортирована.";
    const address = showAddress(raw.value, `cardUrls.${selectorId}`, { entity: "card URL", selectorId }, message);
    return { sourceCardRef: card.contextRef, label: clean(raw.label, `cardUrls.${selectorId}.label`), ...address };
  };

  const describeAttachment = ({ raw, task, selectorId }: AttachmentEntry) => {
    const sourceTaskRef = task.contextRef;
    const place = `taskAttachments.${selectorId}`;
    if (raw.type !== "url") {
      return { sourceTaskRef, ...getSafeLocalAttachmentMetadata(raw, { field: `artifacts.${place}`, warnings }) };
    }
    const message = "Выбранный URL attachment не может быть безопасно экспортирован.";
    const address = showAddress(raw.target, place, { entity: "task attachment", selectorId }, message);
    return { sourceTaskRef, type: "url" as const, title: clean(raw.title, `${place}.title`), ...address };
  };

  const showAddress = (value: string, place: string, details: object, message: string): SafeAddress => {
    const verdict = sanitizeHttpUrl(value, { field: `artifacts.${place}.url`, warnings });
    if (!verdict.available) {
      return refuseContext("AI_BRIDGE_CONTEXT_URL_FORBIDDEN", message, { ...details, reason: verdict.reason });
    }
    const { protocol, hostname, pathname, displayUrl, pathOmitted } = verdict;
    return { protocol, hostname, pathname, displayUrl, pathOmitted };
  };

  // The order of the warnings.
  const workspaces = selectedWorkspaces.map(describeWorkspace);
  const projects = selectedProjects.map(describeProject);
  const tasks = selectedTasks.map(describeTask);
  const cards = selectedCards.map(describeCard);
  const cardUrls = selectedLinks.map(describeLink);
  const taskAttachments = attachments.map(describeAttachment);
  return { tasks, projects, workspaces, cards, cardUrls, taskAttachments };
}

/** The named projects and those of the given tasks, by title. */
function selectProjects(snapshot: ContextSnapshot, projectIds: string[], tasks: TaskEntry[]): ProjectEntry[] {
  const included = new Set([...projectIds, ...tasks.flatMap(({ raw }) => raw.projectIds)]);
  if (included.size > maxProjects) {
    const message = "Связанные проекты превышают разрешённый лимит контекста.";
    const details = { field: "selection.projectIds", limit: maxProjects };
    refuseContext("AI_BRIDGE_SELECTION_LIMIT_EXCEEDED", message, details);
  }
  return selectEntries(snapshot.projects, [...included], "project").sort(compareProjects);
}

export function compareProjects(left: ProjectEntry, right: ProjectEntry): number {
  return compareTexts(left.title, right.title) || compareTexts(left.id, right.id);
}

/** An answer may name the cards of projects, but not what no longer has a card. */
function refToProject({ id, detached }: ProjectEntry, index: number): string {
  return detached ? `detached_project_${String(index + 1).padStart(3, "0")}` : id;
}
