import type {
  CardMapping,
  CardMappingView,
  CardProposal,
  ProposedLink,
} from "../../../model/ai-bridge/cards-import.ts";
import { AI_BRIDGE_CARDS_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { CardRecord, DashboardConfig, LinkRecord } from "../../../model/dashboard.ts";
import { createDefaultProjectBlock } from "../../../model/normalize-config.ts";
import { nameLinks } from "../context/link-names.ts";
import { isSameLink } from "./comparison.ts";
import { normalizeExistingUrl } from "./link-view.ts";
import { keepOwnText } from "./own-links.ts";
import type { NormalizedCardProposal } from "./proposals.ts";

const { maxCardTitleLength, maxCardIconLength } = AI_BRIDGE_CARDS_IMPORT_LIMITS;

/** A proposal that the user has included, and the card that stands in the chosen place until then. */
export interface CardToPlace {
  proposal: NormalizedCardProposal;
  mapping: CardMapping;
  occupant: CardRecord;
  slot: number;
}

/** What the whole answer says of the user's own links, by name, or by the address where it gives no name. */
export interface MentionedLinks {
  /** Placed cards have them now. */
  taken: ReadonlySet<string | null>;
  /** They wait for a card to be imported, or the user has left them out, or nobody can tell which one is meant. */
  waiting: ReadonlySet<string | null>;
}

export function getLinkStrategy({ intendedOperation }: CardProposal): CardMappingView["linkStrategy"] {
  return intendedOperation === "add_links_to_existing_card" ? "merge_append" : "replace_ordered";
}

export function findMentionedLinks(
  cards: NormalizedCardProposal[],
  rows: CardToPlace[],
  { workspaces }: DashboardConfig,
): MentionedLinks {
  const taken = rows.flatMap(({ proposal, mapping }) => proposal.links.filter((link) => isSelected(link, mapping)));
  const placed = rows.flatMap(({ proposal }) => proposal.links);
  const otherCards = workspaces
    .flatMap(({ blocks }) => blocks)
    .filter((card) => !rows.some((row) => row.occupant === card));
  /** An earlier import has brought it to its card. */
  const hasArrived = (link: ProposedLink) =>
    !placed.includes(link) && otherCards.some(({ links }) => links.some(({ value }) => value === link.url));
  const others = cards.flatMap(({ links }) => links).filter((link) => !taken.includes(link) && !hasArrived(link));
  const nameLink = ({ isOwn, clientKey, comparisonKey }: ProposedLink) => (isOwn ? clientKey : comparisonKey);
  return { taken: new Set(taken.map(nameLink)), waiting: new Set(others.map(nameLink)) };
}

/** The card that the place will hold. It always keeps the identifier of the one that stands there. */
export function createEffectiveCard(row: CardToPlace, mentioned: MentionedLinks): CardRecord {
  const { proposal, mapping, occupant, slot } = row;
  const ownLinks = nameLinks(occupant);
  const chosen = proposal.links
    .filter((link) => isSelected(link, mapping))
    .map(({ isOwn, clientKey, title, url }): LinkRecord => {
      return { ...(isOwn && ownLinks.get(clientKey ?? "")), label: title ?? "", type: "url", value: url ?? "" };
    });
  if (getLinkStrategy(proposal) === "merge_append") return { ...occupant, links: [...occupant.links, ...chosen] };
  const { id } = occupant;
  const { cardType: kind, title, icon, project: projectMeta, reference } = proposal;
  if (kind === "empty") return { id, ...createDefaultProjectBlock(slot - 1) };
  const face = { id, title: title ?? "", icon: icon ?? "", kind, ...(projectMeta && { projectMeta }) };
  if (reference.cardId !== id) return { ...face, links: chosen };

  const { projectMeta: _, ...rest } = occupant;
  const proposed = [...chosen];
  const isRepeated = (link: LinkRecord) => proposed.some((record) => isSameLink(record, link));
  const isWaiting = (name: string, link: LinkRecord) =>
    mentioned.waiting.has(name) || mentioned.waiting.has(normalizeExistingUrl(link));
  const goes = (name: string, link: LinkRecord) =>
    isRepeated(link) || (reference.shownLinks.includes(name) && (mentioned.taken.has(name) || !isWaiting(name, link)));
  // What the request has not shown stays in its place: no assistant could hand it back.
  const links = [...ownLinks].flatMap(([name, link]) => (goes(name, link) ? chosen.splice(0, 1) : [link]));
  return {
    ...rest,
    ...face,
    title: keepOwnText(occupant.title, title, maxCardTitleLength),
    icon: keepOwnText(occupant.icon, icon, maxCardIconLength),
    links: [...links, ...chosen],
  };
}

/** Refused addresses never are. */
export function isSelected(link: ProposedLink, { linkDecisions }: Pick<CardMapping, "linkDecisions">): boolean {
  const decision = linkDecisions.find(({ clientKey }) => clientKey === link.clientKey);
  return link.url !== null && (decision?.included ?? isTakenByDefault(link));
}

export function isTakenByDefault({ rejected, duplicateWithinProposal, isPartial }: ProposedLink): boolean {
  return !rejected && !duplicateWithinProposal && !isPartial;
}
