import type { CardDiff, CardMapping, CardMappingView, CardTarget } from "../../../model/ai-bridge/cards-import.ts";
import type { CardRecord, DashboardConfig, LinkRecord } from "../../../model/dashboard.ts";
import type { TasksContext } from "../../tasks/store.ts";
import { AiBridgeCardsImportError } from "./cards-import-error.ts";
import { compareCards } from "./comparison.ts";
import { type CardToPlace, getLinkStrategy } from "./continued-cards.ts";
import type { CardsImportPayload } from "./import-payload.ts";
import { viewCard } from "./link-view.ts";
import { type PlacedCard, placeCards } from "./placement.ts";
import { findLinkIssues, findMissingConsents, reportRow } from "./placement-issues.ts";
import type { NormalizedCardProposal } from "./proposals.ts";

export interface PlacedRow {
  view: CardMappingView;
  /** Null until the proposal is included and has a place. */
  placement: (PlacedCard & { diff: CardDiff }) | null;
}

/** Puts every included proposal into its place. The preview shows this, and the apply writes it. */
export function placeRows(
  { cards, mappings, shownCards }: Pick<CardsImportPayload, "cards" | "mappings" | "shownCards">,
  { config, state, configChecksum }: TasksContext,
): { rows: PlacedRow[]; nextConfig: DashboardConfig } {
  // There is one row for each proposal, in the same order.
  const entries = cards.map((proposal, index) => ({ proposal, mapping: mappings[index] as CardMapping }));
  const toPlace = entries.flatMap(({ proposal, mapping }): CardToPlace[] => {
    const { included, target } = mapping;
    return included && target ? [{ proposal, mapping, ...findTarget(config, target) }] : [];
  });
  const others = cards.filter((proposal) => !toPlace.some((row) => row.proposal === proposal));
  const { placed, leaving } = placeCards(toPlace, others, { config, state, configChecksum, shownCards });
  const diffs = compareCards(placed, leaving, config);

  const rows = entries.map(({ proposal, mapping }): PlacedRow => {
    const view = createEmptyView(mapping, proposal);
    const position = toPlace.findIndex((row) => row.proposal === proposal);
    const [row, card, diff] = [toPlace[position], placed[position], diffs[position]];
    if (!row || !card || !diff) {
      const message = "Для включённой proposal необходимо выбрать Workspace и slot.";
      if (mapping.included) view.errors.push(reportRow(mapping, "MAPPING_INVALID", message));
      return { view, placement: null };
    }
    const earlier = toPlace.slice(0, position).find(({ occupant }) => occupant === row.occupant);
    if (earlier) {
      const details = { conflictingClientKey: earlier.mapping.clientKey };
      const message = "Две proposal cards назначены в один target slot.";
      view.errors.push(reportRow(mapping, "TARGET_SLOT_DUPLICATE", message, { details }));
    }
    view.errors.push(...findLinkIssues(row, card), ...findMissingConsents(row, diff));
    return { view: { ...view, ...describePlacement(row, card), diff }, placement: { ...card, diff } };
  });
  return { rows, nextConfig: replaceCards(config, toPlace, placed, leaving) };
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
  };
}

function describePlacement({ occupant, slot }: CardToPlace, { card, continued }: PlacedCard): Partial<CardMappingView> {
  const { id: currentTargetCardId = "" } = occupant;
  const { id: resultingCardId = "" } = card;
  const isMoved = continued !== null && continued !== occupant;
  const isNew = !isMoved && resultingCardId !== currentTargetCardId;
  return {
    currentCard: viewCard(occupant, slot),
    proposedCard: viewCard(card, slot),
    cardIdStrategy: {
      strategy: isMoved ? "move_reference_card_id" : isNew ? "create_card_id" : "preserve_target_slot_card_id",
      currentTargetCardId,
      resultingCardId,
      referenceCardIdTransferred: isMoved,
      newBackendCardIdWillBeCreated: isNew,
    },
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

/** A new document: the given one may still be in use. */
function replaceCards(
  config: DashboardConfig,
  rows: CardToPlace[],
  placed: PlacedCard[],
  leaving: ReadonlySet<LinkRecord>,
): DashboardConfig {
  const newCards = new Map(rows.map(({ occupant }, index) => [occupant, placed[index]?.card]));
  const replace = (card: CardRecord) =>
    newCards.get(card) ?? { ...card, links: card.links.filter((link) => !leaving.has(link)) };
  const workspaces = config.workspaces.map((workspace) => ({ ...workspace, blocks: workspace.blocks.map(replace) }));
  return { ...config, workspaces };
}
