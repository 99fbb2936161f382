import type { CardMapping, CardTarget, ProposedLink } from "../../../model/ai-bridge/cards-import.ts";
import { AI_BRIDGE_CARDS_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { CardRecord, DashboardConfig, LinkRecord } from "../../../model/dashboard.ts";
import { isSameLink, normalizeExistingUrl } from "./card-views.ts";
import { keepOwnText, type OwnLinks } from "./own-links.ts";
import type { NormalizedCardProposal } from "./proposals.ts";

const { maxLinkTitleLength } = AI_BRIDGE_CARDS_IMPORT_LIMITS;

/** A proposal that the user has included, and the card that stands in the chosen place until then. */
export interface CardToPlace {
  proposal: NormalizedCardProposal;
  /** Those of its links that the user takes. */
  chosen: ProposedLink[];
  mapping: CardMapping;
  target: CardTarget;
  occupant: CardRecord;
  /** Its links by their names. */
  present: OwnLinks;
}

/** A link of a card to be. */
export interface NextLink {
  link: LinkRecord;
  /** Which of the user's links it is; null for a new one. */
  ownName: string | null;
}

/** The links that a card will have. The chosen ones take the places of those that go. */
export function arrangeLinks(
  { proposal, chosen, occupant, present }: CardToPlace,
  ownLinks: OwnLinks,
  mayLeave: LeavingRule,
): NextLink[] {
  const { cardId, shownLinks } = proposal.reference;
  const ownNames = recognizeLinks(chosen, present, shownLinks);
  const next = chosen.map((proposed, index): NextLink => {
    const ownName = ownNames[index] ?? null;
    const link = toRecord(proposed);
    const own = ownLinks.get(ownName ?? "");
    return { ownName, link: own ? { ...own, label: keepOwnText(own.label, link.label, maxLinkTitleLength) } : link };
  });

  const isAddition = proposal.intendedOperation === "add_links_to_existing_card";
  const goes = (name: string, link: LinkRecord) =>
    ownNames.includes(name) || (shownLinks.includes(name) && mayLeave(name, link));
  // A card that is updated keeps what the request has not shown: no assistant could hand it back.
  const stays = (name: string, link: LinkRecord) => isAddition || (cardId === occupant.id && !goes(name, link));
  const links = [...present].flatMap(([ownName, link]) =>
    stays(ownName, link) ? { ownName, link } : next.splice(0, 1),
  );
  return [...links, ...next];
}

/**
 * Which of the user's links each chosen one is: the one that it names, or what an earlier import has made of that on this
 * card. An assistant may also have given names of its own to links that it was shown.
 */
function recognizeLinks(chosen: ProposedLink[], present: OwnLinks, shownLinks: string[]): (string | null)[] {
  const ownNames = chosen.map(({ isOwn, clientKey }) => (isOwn ? clientKey : null));
  for (const [index, proposed] of chosen.entries()) {
    const ownName = ownNames[index] ?? null;
    if (present.has(ownName ?? "")) continue;
    const alike = [...present].filter(([name, own]) => !ownNames.includes(name) && isSameLink(own, toRecord(proposed)));
    const match =
      alike.find(([, { label }]) => label === proposed.title) ??
      alike.find(([name]) => ownName === null && shownLinks.includes(name));
    if (match) ownNames[index] = match[0];
  }
  return ownNames;
}

export type LeavingRule = (name: string, link: LinkRecord) => boolean;

/**
 * Tells whether a link that the request has shown may leave its card: not before it stands wherever the answer puts it, if
 * anywhere. Where the answer doesn't name it but has its short address, that may be the one that is meant.
 */
export function createLeavingRule(
  cards: NormalizedCardProposal[],
  toPlace: CardToPlace[],
  { workspaces }: DashboardConfig,
): LeavingRule {
  const answered = cards.flatMap(({ links }) => links);
  const occupants = toPlace.map(({ occupant }) => occupant);
  const otherCards = workspaces.flatMap(({ blocks }) => blocks.filter((card) => !occupants.includes(card)));

  /** With this import, or with an earlier one of the same answer: then that very card has it, unless it was a new one. */
  const hasArrived = (own: LinkRecord, proposed: ProposedLink) => {
    const label = keepOwnText(own.label, proposed.title, maxLinkTitleLength);
    const isIt = (link: LinkRecord) => isSameLink(own, link) && link.label === label;
    const place = toPlace.find(({ proposal }) => proposal.links.includes(proposed));
    if (place) return place.chosen.includes(proposed) && isIt(toRecord(proposed));
    const cardId = cards.find(({ links }) => links.includes(proposed))?.reference.cardId;
    return otherCards.some(({ id, links }) => (cardId ?? id) === id && links.some(isIt));
  };

  return (name, link) => {
    const address = normalizeExistingUrl(link);
    const byName = answered.filter(({ isOwn, clientKey }) => isOwn && clientKey === name);
    const byAddress = answered.filter(({ isOwn, comparisonKey }) => !isOwn && comparisonKey === address);
    return (byName.length > 0 ? byName : byAddress).every((proposed) => hasArrived(link, proposed));
  };
}

export function toRecord({ title, url }: ProposedLink): LinkRecord {
  return { label: title ?? "", type: "url", value: url ?? "" };
}
