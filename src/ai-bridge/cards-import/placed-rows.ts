import type { CardDiff, CardMapping, CardMappingView, CardTarget } from "../../../model/ai-bridge/cards-import.ts";
import type { CardRecord, DashboardConfig } from "../../../model/dashboard.ts";
import { collectAffectedTasks } from "../../tasks/project-resolutions.ts";
import type { TasksContext } from "../../tasks/store.ts";
import { AiBridgeCardsImportError } from "./cards-import-error.ts";
import { compareCards } from "./comparison.ts";
import type { CardsImportPayload } from "./import-payload.ts";
import { viewCard } from "./link-view.ts";
import { type CardToPlace, createEffectiveCard, createLeavingRule, getLinkStrategy } from "./placement.ts";
import { findLinkIssues, findMissingConsents, reportRow } from "./placement-issues.ts";
import type { NormalizedCardProposal } from "./proposals.ts";

export interface PlacedRow {
  view: CardMappingView;
  /** Null until the proposal is included and has a place. */
  placement: { card: CardRecord; diff: CardDiff } | null;
}

/** Puts every included proposal into its place. The preview shows this, and the apply writes it. */
export function placeRows(
  { cards, mappings }: Pick<CardsImportPayload, "cards" | "mappings">,
  { config, state }: Pick<TasksContext, "config" | "state">,
): { rows: PlacedRow[]; nextConfig: DashboardConfig } {
  // There is one row for each proposal, in the same order.
  const entries = cards.map((proposal, index) => ({ proposal, mapping: mappings[index] as CardMapping }));
  const toPlace = entries.flatMap(({ proposal, mapping }): CardToPlace[] => {
    const { included, target } = mapping;
    return included && target ? [{ proposal, mapping, ...findTarget(config, target) }] : [];
  });
  const mayLeave = createLeavingRule(cards, toPlace, config);
  const newCards = new Map(toPlace.map((row) => [row.occupant, createEffectiveCard(row, mayLeave)]));
  const importedLinks = [...newCards.values()].flatMap(({ links }) => links);

  const rows = entries.map(({ proposal, mapping }): PlacedRow => {
    const view = createEmptyView(mapping, proposal);
    const position = toPlace.findIndex((row) => row.proposal === proposal);
    const row = toPlace[position];
    if (!row) {
      const message = "Для включённой proposal необходимо выбрать Workspace и slot.";
      if (mapping.included) view.errors.push(reportRow(mapping, "MAPPING_INVALID", message));
      return { view, placement: null };
    }
    const { occupant, slot } = row;
    const earlier = toPlace.slice(0, position).find((other) => other.occupant === occupant);
    if (earlier) {
      const details = { conflictingClientKey: earlier.mapping.clientKey };
      const message = "Две proposal cards назначены в один target slot.";
      view.errors.push(reportRow(mapping, "TARGET_SLOT_DUPLICATE", message, { details }));
    }
    const card = newCards.get(occupant) ?? occupant;
    const diff = compareCards(occupant, card, importedLinks);
    view.errors.push(...findLinkIssues(row), ...findMissingConsents(row, diff));
    const { id = "" } = occupant;
    const cardIdStrategy = {
      strategy: "preserve_target_slot_card_id",
      currentTargetCardId: id,
      resultingCardId: id,
      referenceCardIdTransferred: false,
      newBackendCardIdWillBeCreated: false,
    } as const;
    const cardViews = { currentCard: viewCard(occupant, slot), proposedCard: viewCard(card, slot) };
    // An update of the very card that stands there leaves it the project that it is.
    const isSuccessor = view.linkStrategy === "replace_ordered" && row.proposal.reference.cardId !== id;
    const isInherited = isSuccessor && occupant.kind === "project" && card.kind === "project";
    const inheritedTasks = isInherited ? collectAffectedTasks(state, [{ id }]).affectedTasks : [];
    return { view: { ...view, ...cardViews, diff, cardIdStrategy, inheritedTasks }, placement: { card, diff } };
  });
  // A new document: the given one may still be in use.
  const workspaces = config.workspaces.map((workspace) => ({
    ...workspace,
    blocks: workspace.blocks.map((card) => newCards.get(card) ?? card),
  }));
  return { rows, nextConfig: { ...config, workspaces } };
}

function createEmptyView(mapping: CardMapping, proposal: NormalizedCardProposal): CardMappingView {
  const { status, cardRef, card } = proposal.reference;
  return {
    ...mapping,
    errors: [],
    warnings: [],
    currentCard: null,
    proposedCard: null,
    diff: null,
    cardIdStrategy: null,
    linkStrategy: getLinkStrategy(proposal),
    referenceRecommendation: { status, cardRef, card },
    inheritedTasks: [],
  };
}

function findTarget(
  { workspaces }: DashboardConfig,
  { workspaceId, slot }: CardTarget,
): { occupant: CardRecord; slot: number } {
  const workspace = workspaces.find(({ id }) => id === workspaceId);
  if (!workspace) {
    const message = "Target Workspace не найден.";
    throw new AiBridgeCardsImportError("AI_CARDS_IMPORT_WORKSPACE_NOT_FOUND", message, null, 404);
  }
  if (workspace.archived) {
    const message = "Archived Workspace запрещён для mapping.";
    throw new AiBridgeCardsImportError("AI_CARDS_IMPORT_WORKSPACE_ARCHIVED", message, null, 409);
  }
  const occupant = workspace.blocks[slot - 1];
  if (occupant) return { occupant, slot };
  const message = "Target slot должен быть 1, 2 или 3.";
  throw new AiBridgeCardsImportError("AI_CARDS_IMPORT_SLOT_INVALID", message, null, 400);
}
