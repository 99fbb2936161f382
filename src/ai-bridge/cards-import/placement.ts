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

export function getLinkStrategy({ intendedOperation }: CardProposal): CardMappingView["linkStrategy"] {
  return intendedOperation === "add_links_to_existing_card" ? "merge_append" : "replace_ordered";
}

/**
 * Tells whether a link that the request has shown may leave its card. It does where the answer doesn't speak of it, or has
 * brought it to another card by now. Until then it waits here, also where only its short address is spoken of.
 */
export function createLeavingRule(
  cards: NormalizedCardProposal[],
  rows: CardToPlace[],
  { workspaces }: DashboardConfig,
): LeavingRule {
  const answered = cards.flatMap(({ links }) => links);
  const placed = rows.flatMap(({ proposal }) => proposal.links);
  const taken = rows.flatMap(({ proposal, mapping }) => proposal.links.filter((link) => isSelected(link, mapping)));
  const otherCards = workspaces.flatMap(({ blocks }) =>
    blocks.filter((card) => !rows.some((row) => row.occupant === card)),
  );
  const otherLinks = otherCards.flatMap(({ links }) => links);

  return (name, link) => {
    const address = normalizeExistingUrl(link);
    const byName = answered.filter(({ isOwn, clientKey }) => isOwn && clientKey === name);
    const byAddress = answered.filter(({ isOwn, comparisonKey }) => !isOwn && comparisonKey === address);
    return (byName.length > 0 ? byName : byAddress).every((mention) =>
      placed.includes(mention)
        ? taken.includes(mention) && isSameLink(link, toRecord(mention))
        : otherLinks.some((other) => isSameLink(link, other)),
    );
  };
}

type LeavingRule = (name: string, link: LinkRecord) => boolean;

/** The card that the place will hold. It always keeps the identifier of the one that stands there. */
export function createEffectiveCard(
  { proposal, mapping, occupant, slot }: CardToPlace,
  mayLeave: LeavingRule,
): CardRecord {
  const ownLinks = nameLinks(occupant);
  const chosen = proposal.links
    .filter((link) => isSelected(link, mapping))
    .map((link): LinkRecord => ({ ...(link.isOwn && ownLinks.get(link.clientKey ?? "")), ...toRecord(link) }));
  if (getLinkStrategy(proposal) === "merge_append") return { ...occupant, links: [...occupant.links, ...chosen] };
  const { id } = occupant;
  const { cardType: kind, title, icon, project: projectMeta, reference } = proposal;
  if (kind === "empty") return { id, ...createDefaultProjectBlock(slot - 1) };
  const face = { id, title: title ?? "", icon: icon ?? "", kind, ...(projectMeta && { projectMeta }) };
  if (reference.cardId !== id) return { ...face, links: chosen };

  const { projectMeta: _, ...rest } = occupant;
  const goes = (name: string, link: LinkRecord) =>
    chosen.some((record) => isSameLink(record, link)) || (reference.shownLinks.includes(name) && mayLeave(name, link));
  const next = [...chosen];
  // What the request has not shown stays in its place: no assistant could hand it back.
  const links = [...ownLinks].flatMap(([name, link]) => (goes(name, link) ? next.splice(0, 1) : [link]));
  return {
    ...rest,
    ...face,
    title: keepOwnText(occupant.title, title, maxCardTitleLength),
    icon: keepOwnText(occupant.icon, icon, maxCardIconLength),
    links: [...links, ...next],
  };
}

function toRecord({ title, url }: ProposedLink): LinkRecord {
  return { label: title ?? "", type: "url", value: url ?? "" };
}

/** Refused addresses never are. */
export function isSelected(link: ProposedLink, { linkDecisions }: Pick<CardMapping, "linkDecisions">): boolean {
  const decision = linkDecisions.find(({ clientKey }) => clientKey === link.clientKey);
  return link.url !== null && (decision?.included ?? isTakenByDefault(link));
}

export function isTakenByDefault({ rejected, duplicateWithinProposal, isPartial }: ProposedLink): boolean {
  return !rejected && !duplicateWithinProposal && !isPartial;
}
