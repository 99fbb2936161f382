import type {
  CardDiff,
  CardMapping,
  CardMappingView,
  CardProposal,
  CardTarget,
  ProposedLink,
} from "../../../model/ai-bridge/cards-import.ts";
import { AI_BRIDGE_CARDS_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { CardRecord, DashboardConfig, LinkRecord } from "../../../model/dashboard.ts";
import { createDefaultProjectBlock } from "../../../model/normalize-config.ts";
import { nameLinks } from "../context/link-names.ts";
import { getProjectStatus, normalizeExistingUrl, viewLink } from "./card-views.ts";
import type { CardsImportPayload } from "./import-payload.ts";
import { keepOwnText, nameOwnLinks, type OwnLinks } from "./own-links.ts";
import type { NormalizedCardProposal } from "./proposals.ts";
import { AiBridgeCardsImportError } from "./requests.ts";

const { maxCardTitleLength, maxCardIconLength } = AI_BRIDGE_CARDS_IMPORT_LIMITS;

/** A proposal that the user has included, and the card that stands in the chosen place until then. */
interface CardToPlace {
  proposal: NormalizedCardProposal;
  mapping: CardMapping;
  target: CardTarget;
  occupant: CardRecord;
}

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
    return included && target ? [{ proposal, mapping, target, occupant: findOccupant(config, target) }] : [];
  });
  const ownLinks = nameOwnLinks(config);
  const mayLeave = createLeavingRule(cards, toPlace, config);
  const created = toPlace.map((place) => ({ ...place, card: createEffectiveCard(place, ownLinks, mayLeave) }));
  const importedLinks = created.flatMap(({ card }) => card.links);
  const placed = created.map((place) => ({ ...place, diff: compareCards(place.occupant, place.card, importedLinks) }));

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
function createEffectiveCard(
  { proposal, mapping, target, occupant }: CardToPlace,
  ownLinks: OwnLinks,
  mayLeave: LeavingRule,
): CardRecord {
  const chosen = proposal.links
    .filter((link) => isSelected(link, mapping))
    .map((link): LinkRecord => ({ ...(link.isOwn && ownLinks.get(link.clientKey ?? "")), ...toRecord(link) }));
  if (getLinkStrategy(proposal) === "merge_append") return { ...occupant, links: [...occupant.links, ...chosen] };
  const { id } = occupant;
  const { cardType: kind, title, icon, project: projectMeta, reference } = proposal;
  if (kind === "empty") return { id, ...createDefaultProjectBlock(target.slot - 1) };
  const face = { id, title: title ?? "", icon: icon ?? "", kind, ...(projectMeta && { projectMeta }) };
  if (reference.cardId !== id) return { ...face, links: chosen };

  // An update of this very card. What the request has not shown stays where it is: no assistant could hand it back. The
  // chosen links take the places of those that go.
  const { projectMeta: _, ...rest } = occupant;
  const goes = (name: string, link: LinkRecord) =>
    isIn(chosen)(link) || (reference.shownLinks.includes(name) && mayLeave(name, link));
  const next = [...chosen];
  const links = [...nameLinks(occupant)].flatMap(([name, link]) => (goes(name, link) ? next.splice(0, 1) : [link]));
  return {
    ...rest,
    ...face,
    title: keepOwnText(occupant.title, title, maxCardTitleLength),
    icon: keepOwnText(occupant.icon, icon, maxCardIconLength),
    links: [...links, ...next],
  };
}

type LeavingRule = (name: string, link: LinkRecord) => boolean;

/**
 * Tells whether a link that the request has shown may leave its card: not before it stands wherever the answer puts it, if
 * anywhere. Where the answer doesn't name it but has its short address, that may be the one that is meant.
 */
function createLeavingRule(
  cards: NormalizedCardProposal[],
  toPlace: CardToPlace[],
  { workspaces }: DashboardConfig,
): LeavingRule {
  const answered = cards.flatMap(({ links }) => links);
  const occupants = toPlace.map(({ occupant }) => occupant);
  const otherCards = workspaces.flatMap(({ blocks }) => blocks.filter((card) => !occupants.includes(card)));
  const isElsewhere = isIn(otherCards.flatMap(({ links }) => links));

  /** With this import, or with an earlier one of the same answer. */
  const hasArrived = (link: LinkRecord, proposed: ProposedLink) => {
    const place = toPlace.find(({ proposal }) => proposal.links.includes(proposed));
    return place ? isSelected(proposed, place.mapping) && isSameLink(link, toRecord(proposed)) : isElsewhere(link);
  };

  return (name, link) => {
    const address = normalizeExistingUrl(link);
    const byName = answered.filter(({ isOwn, clientKey }) => isOwn && clientKey === name);
    const byAddress = answered.filter(({ isOwn, comparisonKey }) => !isOwn && comparisonKey === address);
    return (byName.length > 0 ? byName : byAddress).every((proposed) => hasArrived(link, proposed));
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

function toRecord({ title, url }: ProposedLink): LinkRecord {
  return { label: title ?? "", type: "url", value: url ?? "" };
}

/** What a card loses and gains. What moves to another card of the same import is not lost. */
function compareCards(earlier: CardRecord, card: CardRecord, importedLinks: LinkRecord[]): CardDiff {
  const isEarlier = isIn(earlier.links);
  const isImported = isIn(importedLinks);
  const webLinks = card.links.filter((link) => normalizeExistingUrl(link) !== null);
  const removedLinks = earlier.links.filter((link) => !isImported(link)).map(viewLink);
  const losses = {
    titleChanged: earlier.title !== card.title,
    iconChanged: earlier.icon !== card.icon,
    kindChanged: earlier.kind !== card.kind,
    noteRemoved: earlier.note !== undefined && card.note === undefined,
  };
  return {
    ...losses,
    projectStatusChanged: getProjectStatus(earlier) !== getProjectStatus(card),
    removedLinks,
    addedLinks: webLinks.filter((link) => !isEarlier(link)).map(viewWebLink),
    preservedLinks: webLinks.filter(isEarlier).map(viewWebLink),
    destructive: removedLinks.length > 0 || Object.values(losses).includes(true),
  };
}

function viewWebLink(link: LinkRecord): CardDiff["addedLinks"][0] {
  const { title, type, url } = viewLink(link);
  return { title, type, url };
}

/** Links are compared by their whole address: many documents share a short one. */
export function isIn(links: LinkRecord[]): (link: LinkRecord) => boolean {
  return (link) => links.some((other) => isSameLink(link, other));
}

function isSameLink(left: LinkRecord, right: LinkRecord): boolean {
  if (left.type !== right.type) return false;
  return left.type === "url"
    ? toHref(left.value) === toHref(right.value)
    : left.label === right.label && left.value === right.value;
}

/** One address can be written in several ways. */
function toHref(address: string): string {
  return URL.canParse(address) ? new URL(address).href : address;
}
