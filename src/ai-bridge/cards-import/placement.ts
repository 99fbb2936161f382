import type {
  CardDiff,
  CardMapping,
  CardMappingView,
  CardProposal,
  CardTarget,
  ProposedLink,
} from "../../../model/ai-bridge/cards-import.ts";
import { AI_BRIDGE_CARDS_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { CardRecord, DashboardConfig } from "../../../model/dashboard.ts";
import { createDefaultProjectBlock } from "../../../model/normalize-config.ts";
import { buildCardDiff } from "./card-diff.ts";
import type { CardsImportPayload } from "./import-payload.ts";
import { arrangeLinks, type CardToPlace, createLeavingRule, type NextLink } from "./next-links.ts";
import { keepOwnText, nameOwnLinks } from "./own-links.ts";
import { AiBridgeCardsImportError } from "./requests.ts";

const { maxCardTitleLength, maxCardIconLength } = AI_BRIDGE_CARDS_IMPORT_LIMITS;

export interface PlacedCard extends CardToPlace {
  /** The card that the place will hold. */
  card: CardRecord;
  diff: CardDiff;
}

/** Puts every included proposal into its place. The preview shows this, and the apply writes it. */
export function placeCards(
  { cards, mappings }: Pick<CardsImportPayload, "cards" | "mappings">,
  config: DashboardConfig,
): { placed: PlacedCard[]; nextConfig: DashboardConfig } {
  const toPlace = cards.flatMap((proposal, index): CardToPlace[] => {
    // There is one row for each proposal, in the same order.
    const mapping = mappings[index] as CardMapping;
    const { included, target } = mapping;
    if (!included || !target) return [];
    const chosen = proposal.links.filter((link) => isSelected(link, mapping));
    return [{ proposal, chosen, mapping, target, occupant: findOccupant(config, target) }];
  });
  const ownLinks = nameOwnLinks(config);
  const mayLeave = createLeavingRule(cards, toPlace, ownLinks, config);
  const created = toPlace.map((place) => {
    const links = arrangeLinks(place, ownLinks, mayLeave);
    return { ...place, links, card: createEffectiveCard(place, links) };
  });
  const importedLinks = created.flatMap(({ links }) => links);
  const placed = created.map((place) => ({ ...place, diff: buildCardDiff(place, importedLinks) }));

  // A new document: the given one may still be in use.
  const newCards = new Map(created.map(({ occupant, card }) => [occupant, card]));
  const workspaces = config.workspaces.map((workspace) => ({
    ...workspace,
    blocks: workspace.blocks.map((card) => newCards.get(card) ?? card),
  }));
  return { placed, nextConfig: { ...config, workspaces } };
}

export function getLinkStrategy({ intendedOperation }: CardProposal): CardMappingView["linkStrategy"] {
  return intendedOperation === "add_links_to_existing_card" ? "merge_append" : "replace_ordered";
}

function findOccupant({ workspaces }: DashboardConfig, { workspaceId, slot }: CardTarget): CardRecord {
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
  if (occupant) return occupant;
  const message = "Target slot должен быть 1, 2 или 3.";
  throw new AiBridgeCardsImportError("AI_CARDS_IMPORT_SLOT_INVALID", message, null, 400);
}

/** It always keeps the identifier of the card that stands there. */
function createEffectiveCard({ proposal, target, occupant }: CardToPlace, nextLinks: NextLink[]): CardRecord {
  const links = nextLinks.map(({ link }) => link);
  if (getLinkStrategy(proposal) === "merge_append") return { ...occupant, links };
  const { id } = occupant;
  const { cardType: kind, title, icon, project: projectMeta, reference } = proposal;
  if (kind === "empty") return { id, ...createDefaultProjectBlock(target.slot - 1) };
  const card = { id, title: title ?? "", icon: icon ?? "", kind, ...(projectMeta && { projectMeta }), links };
  if (reference.cardId !== id) return card;
  // An update of this very card keeps its note, too.
  const { projectMeta: _, ...rest } = occupant;
  return {
    ...rest,
    ...card,
    title: keepOwnText(occupant.title, title, maxCardTitleLength),
    icon: keepOwnText(occupant.icon, icon, maxCardIconLength),
  };
}

/** Refused addresses never are. */
function isSelected(link: ProposedLink, { linkDecisions }: CardMapping): boolean {
  const decision = linkDecisions.find(({ clientKey }) => clientKey === link.clientKey);
  return link.url !== null && (decision?.included ?? isTakenByDefault(link));
}

export function isTakenByDefault({ rejected, duplicateWithinProposal, isPartial }: ProposedLink): boolean {
  return !rejected && !duplicateWithinProposal && !isPartial;
}
