import type { ValidatedContextRequest } from "../../../model/ai-bridge/context.ts";
import type {
  CardsContextPreview,
  ContextWarning,
  TasksContextPreview,
} from "../../../model/ai-bridge/safe-context.ts";
import { createCardsArtifacts } from "./cards-artifacts.ts";
import { refuseContext } from "./context-error.ts";
import { createCardsFrame, createTasksFrame } from "./frame.ts";
import { measureContext } from "./measure.ts";
import { selectEntries } from "./selection.ts";
import type { ContextSnapshot } from "./snapshot.ts";
import { createTasksArtifacts } from "./tasks-artifacts.ts";

export function createTasksPreview(snapshot: ContextSnapshot, request: ValidatedContextRequest): TasksContextPreview {
  const warnings: ContextWarning[] = [];
  const frame = createTasksFrame(snapshot, warnings);
  const context = { ...frame, artifacts: createTasksArtifacts(snapshot, request, frame.quilletModel, warnings) };
  const { contextChecksum, metrics } = measureContext(context, warnings);
  return { binding: snapshot.binding, contextChecksum, context, metrics, warnings };
}

export function createCardsPreview(snapshot: ContextSnapshot, request: ValidatedContextRequest): CardsContextPreview {
  const warnings: ContextWarning[] = [];
  const { config, state, binding } = snapshot;
  const selected = selectForCards(snapshot, request);
  const { artifacts, ...counts } = createCardsArtifacts({
    config,
    state,
    ...selected,
    options: request.options,
    warnings,
  });
  const context = { ...createCardsFrame(), artifacts };
  const { contextChecksum, contextNodeCount, metrics } = measureContext(context, warnings);
  return {
    binding,
    contextChecksum,
    context,
    selectedWorkspaces: artifacts.workspaces.map(({ workspaceRef, title, isCurrent }) => {
      return { workspaceRef, title: title || null, isCurrent };
    }),
    selectedCards: artifacts.cards.map(({ cardRef, title, storedKind }) => {
      return { cardRef, title: title || null, storedKind };
    }),
    ...counts,
    metrics: { ...metrics, contextNodeCount },
    warnings,
  };
}

/** Everything selected must belong together: links to cards, cards to workspaces, tasks to projects. */
function selectForCards(snapshot: ContextSnapshot, { selection, options }: ValidatedContextRequest) {
  const tasks = selectEntries(snapshot.tasks, selection.taskIds, "task").map(({ raw }) => raw);
  const { workspaceIds, cardIds, cardLinkSelectors, taskAttachmentSelectors } = selection;
  const workspaces = selectEntries(
    snapshot.workspaces,
    workspaceIds,
    "workspace",
    "AI_CARDS_CONTEXT_WORKSPACE_NOT_FOUND",
  );
  const cards = selectEntries(snapshot.cards, cardIds, "card", "AI_CARDS_CONTEXT_CARD_NOT_FOUND");
  const links = selectEntries(snapshot.cardLinks, cardLinkSelectors, "card link", "AI_CARDS_CONTEXT_LINK_NOT_FOUND");
  selectEntries(snapshot.taskAttachments, taskAttachmentSelectors, "task attachment");

  if (workspaces.some(({ raw }) => raw.archived)) {
    refuse("WORKSPACE_ARCHIVED", "Archived Workspace нельзя включать в Cards Safe Context.");
  }
  if (cards.some(({ workspace }) => !workspaces.includes(workspace))) {
    refuse("CARD_WORKSPACE_MISMATCH", "Выбранная карточка не принадлежит выбранному Workspace.");
  }
  for (const { raw, card } of links) {
    if (!cards.includes(card)) {
      refuse("LINK_CARD_MISMATCH", "Выбранная ссылка не принадлежит выбранной карточке.");
    }
    if (raw.type !== "url" && !options.includeLocalReferenceMetadata) {
      const message = "Для выбранной локальной ссылки необходимо явно включить safe local-reference metadata.";
      refuse("LOCAL_REFERENCE_NOT_ENABLED", message);
    }
  }
  if (tasks.length > 0 && !options.includeProjectRelationSummary) {
    const message = "Выбранные связанные задачи требуют включённого project relation summary.";
    refuse("TASK_METADATA_NOT_ENABLED", message);
  }
  const projectIds = new Set(cards.filter(({ raw }) => raw.kind === "project").map(({ raw }) => raw.id));
  if (tasks.some((task) => !task.projectIds.some((id) => projectIds.has(id)))) {
    refuse("TASK_CARD_MISMATCH", "Выбранная задача не связана ни с одной выбранной project-карточкой.");
  }
  return { workspaces, cards, links, tasks };
}

function refuse(code: string, message: string): never {
  return refuseContext(`AI_CARDS_CONTEXT_${code}`, message);
}
