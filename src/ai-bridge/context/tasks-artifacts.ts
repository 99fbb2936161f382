import type { ValidatedContextRequest } from "../../../model/ai-bridge/context.ts";
import { AI_BRIDGE_CONTEXT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type {
  ContextWarning,
  SafeAddress,
  SafeLocalAttachment,
  TasksArtifacts,
  TasksSafeContext,
} from "../../../model/ai-bridge/safe-context.ts";
import { refuseContext } from "./context-error.ts";
import { sanitizeText } from "./sanitize-text.ts";
import { sanitizeHttpUrl } from "./sanitize-url.ts";
import { selectEntries } from "./selection.ts";
import {
  type AttachmentEntry,
  type CardEntry,
  type ContextSnapshot,
  compareProjects,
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

  // In the order of the warnings.
  const clean = createCleaner(warnings);
  const workspaces = selectedWorkspaces.map((workspace) => describeWorkspace(workspace, clean));
  const projects = selectedProjects.map((project) => describeProject(project, projectRefs, clean));
  const tasks = selectedTasks.map((task) => {
    const dates = dateFields.flatMap(({ field }) => (task.raw.dates[field] ? [[field, task.raw.dates[field]]] : []));
    return { ...describeTask(task, projectRefs, clean), dates: Object.fromEntries(dates) };
  });
  const cards = selectedCards.map((card) => ({
    ...describeCard(card, clean),
    ...(selectedWorkspaces.includes(card.workspace) && { workspaceRef: card.workspace.contextRef }),
  }));
  const cardUrls = selectedLinks.map((link) => describeLink(link, clean));
  const taskAttachments = attachments.map((attachment) => describeAttachment(attachment, clean));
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

/** An answer may name the cards of projects, but not what no longer has a card. */
function refToProject({ id, detached }: ProjectEntry, index: number): string {
  return detached ? `detached_project_${String(index + 1).padStart(3, "0")}` : id;
}

type Cleaner = ReturnType<typeof createCleaner>;

/** Cleans what stands at a place of the artifacts, and warns of it there. */
function createCleaner(warnings: ContextWarning[]) {
  const text = (value: string, place: string, maxLength?: number) =>
    sanitizeText(value, { field: `artifacts.${place}`, maxLength, warnings });
  return {
    text,
    face: ({ title, icon }: { title: string; icon: string }, place: string) => {
      return { title: text(title, `${place}.title`), icon: text(icon, `${place}.icon`, maxIconLength) };
    },
    address: (value: string, place: string, details: object, refusal: string): SafeAddress => {
      const verdict = sanitizeHttpUrl(value, { field: `artifacts.${place}.url`, warnings });
      if (!verdict.available) {
        return refuseContext("AI_BRIDGE_CONTEXT_URL_FORBIDDEN", refusal, { ...details, reason: verdict.reason });
      }
      const { protocol, hostname, pathname, displayUrl, pathOmitted } = verdict;
      return { protocol, hostname, pathname, displayUrl, pathOmitted };
    },
  };
}

function describeWorkspace({ raw, contextRef }: WorkspaceEntry, clean: Cleaner) {
  const face = clean.face(raw, `workspaces.${contextRef}`);
  return { workspaceRef: contextRef, ...face, archived: Boolean(raw.archived) };
}

function describeProject(project: ProjectEntry, projectRefs: ReadonlyMap<string, string>, clean: Cleaner) {
  const { id, archived, detached, projectStatus } = project;
  return {
    projectRef: projectRefs.get(id) ?? id,
    ...clean.face(project, `projects.${id}`),
    assignable: !archived && !detached,
    archived,
    detached,
    projectStatus,
  };
}

function describeTask({ raw, contextRef }: TaskEntry, knownRefs: ReadonlyMap<string, string>, clean: Cleaner) {
  const projectRefs = raw.projectIds.flatMap((id) => knownRefs.get(id) ?? []);
  return {
    taskRef: contextRef,
    title: clean.text(raw.title, `tasks.${contextRef}.title`),
    description: clean.text(raw.description, `tasks.${contextRef}.description`, maxDescriptionLength),
    statusRef: raw.statusId,
    priority: raw.priority,
    projectRefs,
    ...(projectRefs.length < raw.projectIds.length && { projectRelationsOmitted: true as const }),
  };
}

function describeCard({ raw, slotIndex, contextRef }: CardEntry, clean: Cleaner) {
  return {
    cardRef: contextRef,
    ...clean.face(raw, `cards.${contextRef}`),
    kind: raw.kind,
    slot: slotIndex + 1,
    ...(raw.kind === "project" && { projectStatus: raw.projectMeta?.status ?? ("active" as const) }),
  };
}

function describeLink({ raw, card, selectorId }: LinkEntry, clean: Cleaner) {
  const place = `cardUrls.${selectorId}`;
  const refusal = "Выбранная Dashboard URL-ссылка не может быть безопасно экспортирована.";
  const address = clean.address(raw.value, place, { entity: "card URL", selectorId }, refusal);
  return { sourceCardRef: card.contextRef, label: clean.text(raw.label, `${place}.label`), ...address };
}

function describeAttachment({ raw, task, selectorId }: AttachmentEntry, clean: Cleaner) {
  const place = `taskAttachments.${selectorId}`;
  const refusal = "Выбранный URL attachment не может быть безопасно экспортирован.";
  const target =
    raw.type === "url"
      ? { type: raw.type, ...clean.address(raw.target, place, { entity: "task attachment", selectorId }, refusal) }
      : getSafeLocalAttachmentMetadata(raw.type, raw.target);
  return { sourceTaskRef: task.contextRef, title: clean.text(raw.title, `${place}.title`), ...target };
}

/** What may be told of a file or folder on this computer: all but where it is. */
function getSafeLocalAttachmentMetadata(type: SafeLocalAttachment["type"], target: string): SafeLocalAttachment {
  const [, extension] = (type === "local_file" && target.match(/[^\\/](\.[A-Za-z\d]{1,10})$/)) || [];
  return { type, targetOmitted: true, ...(extension && { extension: extension.toLowerCase() }) };
}
