import type { ContextOptions } from "../../../model/ai-bridge/context.ts";
import { AI_BRIDGE_CONTEXT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { CardsArtifacts, CardsQuilletModel, ContextWarning } from "../../../model/ai-bridge/safe-context.ts";
import { AI_BRIDGE_MAX_CARD_SLOTS } from "../../../model/ai-bridge/vocabulary.ts";
import {
  ALLOWED_CARD_KINDS,
  ALLOWED_PROJECT_STATUSES,
  type CardRecord,
  type DashboardConfig,
  type LinkRecord,
  type WorkspaceRecord,
} from "../../../model/dashboard.ts";
import { ownMember } from "../../../model/json.ts";
import type { TaskRecord, TaskState } from "../../../model/tasks/state.ts";
import { sanitizeText } from "./sanitize-text.ts";
import { sanitizeHttpUrl } from "./sanitize-url.ts";
import { addWarning } from "./warnings.ts";

interface SelectedCard {
  raw: CardRecord;
  workspace: { raw: WorkspaceRecord };
}

/** What the user selected, in the order of the dashboard. Each card lies in a selected workspace, each link on a selected card. */
export interface CardsSelection {
  config: Pick<DashboardConfig, "activeWorkspaceId">;
  state: Pick<TaskState, "projectAppearance" | "tasks">;
  workspaces: readonly { raw: WorkspaceRecord }[];
  cards: readonly SelectedCard[];
  links: readonly { ownName: string; raw: LinkRecord; card: SelectedCard; linkIndex: number }[];
  tasks: readonly TaskRecord[];
  options: ContextOptions;
  warnings: ContextWarning[];
}

/** How the dashboard is built, for an assistant. */
export function createCardsQuilletModel(): CardsQuilletModel {
  return {
    dashboard: {
      cardIdOwnership: "backend",
      cardSlotsPerWorkspace: AI_BRIDGE_MAX_CARD_SLOTS,
      existingCardReferencesAreAdvisory: true,
      outputLinkTypes: ["url"],
      projectStatuses: [...ALLOWED_PROJECT_STATUSES],
      proposalCardTypes: [...ALLOWED_CARD_KINDS, "empty"],
      slotCreationAllowed: false,
      slotDeletionAllowed: false,
      slotMapping: "manual-preview",
      storedCardKinds: [...ALLOWED_CARD_KINDS],
    },
  };
}

/**
 * Tells of the selection under names that mean something in this one document only. Local targets and unsafe addresses
 * stay out, and are counted.
 */
export function createCardsArtifacts(selection: CardsSelection) {
  const { config, options, warnings } = selection;
  const workspaceRefs = numberEntries("W", selection.workspaces);
  const cardRefs = numberEntries("C", selection.cards);

  const workspaces = selection.workspaces.map(({ raw }) => {
    const workspaceRef = refOf(workspaceRefs, raw);
    const face = options.includeWorkspaceMetadata && cleanFace(raw, `artifacts.workspaces.${workspaceRef}`, warnings);
    return { workspaceRef, ...face, isCurrent: raw.id === config.activeWorkspaceId };
  });
  const cards = selection.cards.map(({ raw, workspace }) => {
    const cardRef = refOf(cardRefs, raw);
    const face = options.includeCardMetadata && cleanFace(raw, `artifacts.cards.${cardRef}`, warnings);
    const project = raw.kind === "project" ? describeProject(raw, selection) : {};
    return {
      cardRef,
      workspaceRef: refOf(workspaceRefs, workspace.raw),
      storedKind: raw.kind,
      linkCount: raw.links.length,
      ...face,
      ...(Object.keys(project).length > 0 && { project }),
    };
  });
  const { cardUrls, localReferences, omittedUnsafeValueCount } = describeLinks(selection, cardRefs);
  const relatedTasks = options.includeProjectRelationSummary ? describeTasks(selection, cardRefs) : [];
  const artifacts: CardsArtifacts = { workspaces, cards, cardUrls, localReferences, relatedTasks };
  return { artifacts, omittedUnsafeValueCount, includedLinkCount: cardUrls.length + localReferences.length };
}

/** "C1", "C2" and so on, by identifier. */
function numberEntries(letter: string, entries: readonly { raw: { id?: string } }[]): Map<string | undefined, string> {
  return new Map(entries.map(({ raw }, index) => [raw.id, `${letter}${index + 1}`]));
}

function refOf(refs: ReadonlyMap<string | undefined, string>, { id }: { id?: string }): string {
  return refs.get(id) ?? "";
}

function cleanFace({ title, icon }: { title: string; icon: string }, field: string, warnings: ContextWarning[]) {
  return {
    title: sanitizeText(title, { field: `${field}.title`, warnings }),
    icon: sanitizeText(icon, { field: `${field}.icon`, maxLength: AI_BRIDGE_CONTEXT_LIMITS.maxIconLength, warnings }),
  };
}

function describeProject({ id = "", projectMeta }: CardRecord, { state, options }: CardsSelection) {
  return {
    ...(options.includeProjectStatuses && { status: projectMeta?.status ?? "active" }),
    ...(options.includeProjectColors && { color: ownMember(state.projectAppearance, id)?.color ?? null }),
    ...(options.includeProjectRelationSummary && {
      relatedTaskCount: state.tasks.filter(({ projectIds }) => projectIds.includes(id)).length,
    }),
  };
}

/** Links are counted before they are tested: one that is left out leaves a gap in the numbers. */
function describeLinks({ links, warnings }: CardsSelection, cardRefs: ReadonlyMap<string | undefined, string>) {
  const cardUrls: CardsArtifacts["cardUrls"] = [];
  const localReferences: CardsArtifacts["localReferences"] = [];
  let omittedUnsafeValueCount = 0;
  for (const [index, { ownName, raw, card, linkIndex }] of links.entries()) {
    const linkRef = `L${index + 1}`;
    const field = `artifacts.links.${linkRef}`;
    const title = sanitizeText(raw.label, { field: `${field}.title`, warnings });
    const link = { linkRef, sourceCardRef: refOf(cardRefs, card.raw), order: linkIndex + 1, title };
    if (raw.type === "url") {
      const address = sanitizeHttpUrl(raw.value, { field: `${field}.url`, warnings });
      if (address.available) {
        cardUrls.push({ ...link, clientKey: ownName, type: "url", url: address.displayUrl });
        continue;
      }
      const message = "Небезопасная или локальная URL-ссылка исключена из Safe Context.";
      addWarning(warnings, { code: "AI_CARDS_CONTEXT_URL_OMITTED", field: `${field}.url`, message });
    } else {
      const referenceType = ownMember(REFERENCE_TYPES, raw.type) ?? "local_app";
      localReferences.push({ ...link, referenceType, localReference: true, targetOmitted: true });
      const message = "Локальный target исключён; переданы только тип и пользовательский title.";
      addWarning(warnings, { code: "AI_CARDS_CONTEXT_LOCAL_TARGET_OMITTED", field, message });
    }
    omittedUnsafeValueCount += 1;
  }
  return { cardUrls, localReferences, omittedUnsafeValueCount };
}

const REFERENCE_TYPES: Record<string, "local_folder" | "local_file" | "local_app"> = {
  folder: "local_folder",
  file: "local_file",
  command: "local_app",
};

function describeTasks({ tasks, warnings }: CardsSelection, cardRefs: ReadonlyMap<string | undefined, string>) {
  return tasks.map(({ title, projectIds }, index) => {
    const taskRef = `T${index + 1}`;
    return {
      taskRef,
      title: sanitizeText(title, { field: `artifacts.relatedTasks.${taskRef}.title`, warnings }),
      projectCardRefs: projectIds.flatMap((id) => cardRefs.get(id) ?? []),
    };
  });
}
