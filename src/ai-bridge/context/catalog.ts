import type { Availability, ContextCatalog, ContextCatalogLists } from "../../../model/ai-bridge/context.ts";
import { AI_BRIDGE_CONTEXT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import { AI_BRIDGE_CATALOG_VERSION, type AiBridgeDomain } from "../../../model/ai-bridge/vocabulary.ts";
import { createCardsFrame, createTasksFrame } from "./frame.ts";
import { sanitizeText } from "./sanitize-text.ts";
import { sanitizeHttpUrl } from "./sanitize-url.ts";
import { type CardEntry, type ContextSnapshot, compareProjects } from "./snapshot.ts";

const { maxStatusLabelLength, maxIconLength } = AI_BRIDGE_CONTEXT_LIMITS;

/** Everything that can be selected in a domain. The cards have no use for archived workspaces and what is in them. */
export function createCatalog(domain: AiBridgeDomain, snapshot: ContextSnapshot): ContextCatalog {
  const frame = {
    catalogVersion: AI_BRIDGE_CATALOG_VERSION,
    binding: snapshot.binding,
    catalog: createLists(domain, snapshot),
    limits: { ...AI_BRIDGE_CONTEXT_LIMITS },
  } as const;
  if (domain === "cards") {
    const { targetContract, quilletModel } = createCardsFrame();
    const { cardSlotsPerWorkspace, projectStatuses, outputLinkTypes } = quilletModel.dashboard;
    const minimalContext = { targetContract, cardSlotsPerWorkspace, projectStatuses, outputLinkTypes };
    return { ...frame, domain, minimalContext };
  }
  const { targetContract, quilletModel } = createTasksFrame(snapshot, []);
  const { workflow, priorities, dateFields } = quilletModel;
  const enabledDateFields = dateFields.map(({ field }) => field);
  const statusCount = workflow.statuses.length;
  return { ...frame, domain, minimalContext: { targetContract, statusCount, priorities, enabledDateFields } };
}

function createLists(domain: AiBridgeDomain, snapshot: ContextSnapshot): ContextCatalogLists {
  const isForCards = domain === "cards";
  const isOffered = ({ workspace }: CardEntry) => !isForCards || !workspace.raw.archived;
  const links = [...snapshot.cardLinks.values()].filter(({ card }) => isOffered(card));
  const labelStatus = (id: string) =>
    sanitizeText(snapshot.statuses.get(id)?.label, { maxLength: maxStatusLabelLength });

  return {
    tasks: [...snapshot.tasks.values()].map(({ raw }) => ({
      selectorId: raw.id,
      displayNumber: `TASK-${raw.number}`,
      title: sanitizeText(raw.title),
      statusLabel: labelStatus(raw.statusId),
      priority: raw.priority,
      ...(isForCards && { projectIds: [...raw.projectIds] }),
    })),
    statuses: [...snapshot.statuses.values()].map(({ id, enabled, terminalType }) => ({
      selectorId: id,
      label: labelStatus(id),
      enabled,
      terminalType,
    })),
    projects: [...snapshot.projects.values()]
      .filter(({ archived, detached }) => !isForCards || !(archived || detached))
      .sort(compareProjects)
      .map(({ id, title, icon, archived, detached }) => ({
        selectorId: id,
        title: sanitizeText(title),
        icon: cleanIcon(icon),
        archived,
        detached,
        assignable: !archived && !detached,
      })),
    workspaces: [...snapshot.workspaces.values()]
      .filter(({ raw }) => !isForCards || !raw.archived)
      .map(({ raw }) => ({
        selectorId: raw.id,
        title: sanitizeText(raw.title),
        icon: cleanIcon(raw.icon),
        archived: Boolean(raw.archived),
        current: raw.id === snapshot.config.activeWorkspaceId,
      })),
    cards: [...snapshot.cards.values()].filter(isOffered).map(({ raw, workspace, slotIndex }) => ({
      selectorId: raw.id ?? "",
      workspaceId: workspace.raw.id,
      title: sanitizeText(raw.title),
      icon: cleanIcon(raw.icon),
      kind: raw.kind,
      workspaceTitle: sanitizeText(workspace.raw.title),
      slot: slotIndex + 1,
      archived: Boolean(workspace.raw.archived),
      linkCount: raw.links.length,
    })),
    cardLinks: (isForCards ? links : []).map(({ selectorId, raw, card, linkIndex }) => ({
      selectorId,
      cardId: card.raw.id ?? "",
      workspaceId: card.workspace.raw.id,
      label: sanitizeText(raw.label),
      cardTitle: sanitizeText(card.raw.title),
      type: raw.type,
      order: linkIndex + 1,
      ...judgeAvailability(raw.type, raw.value),
      localReference: raw.type !== "url",
    })),
    cardUrls: links
      .filter(({ raw }) => raw.type === "url")
      .map(({ selectorId, raw, card }) => ({
        selectorId,
        label: sanitizeText(raw.label),
        cardTitle: sanitizeText(card.raw.title),
        ...judgeAvailability(raw.type, raw.value),
      })),
    taskAttachments: [...snapshot.taskAttachments.values()].map(({ selectorId, raw, task }) => ({
      selectorId,
      taskDisplayNumber: `TASK-${task.raw.number}`,
      taskTitle: sanitizeText(task.raw.title),
      type: raw.type,
      title: sanitizeText(raw.title),
      ...judgeAvailability(raw.type, raw.target),
    })),
  };
}

/** Of what is not on the web only the kind and the title are shown, so it is always available. */
function judgeAvailability(type: string, address: string): Availability {
  if (type !== "url") return { available: true, displayUrl: null, unavailableReason: null };
  const verdict = sanitizeHttpUrl(address);
  if (verdict.available) return { available: true, displayUrl: verdict.displayUrl, unavailableReason: null };
  return { available: false, displayUrl: null, unavailableReason: verdict.reason };
}

function cleanIcon(icon: string): string {
  return sanitizeText(icon, { maxLength: maxIconLength });
}
