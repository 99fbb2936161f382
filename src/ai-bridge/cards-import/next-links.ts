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
}

/** A link of a card to be. */
export interface NextLink {
  link: LinkRecord;
  /** Which of the user's links it is; undefined for a new one. */
  own: LinkRecord | undefined;
}

/** The links that a card will have. The chosen ones take the places of those that go. */
export function arrangeLinks(
  { proposal, chosen, occupant }: CardToPlace,
  ownLinks: OwnLinks,
  mayLeave: (own: LinkRecord) => boolean,
): NextLink[] {
  const { cardId, shownLinks } = proposal.reference;
  const shown = shownLinks.map((name) => ownLinks.get(name));
  const recognized = recognizeLinks(chosen, occupant.links, shown, ownLinks);
  const next = chosen.map((proposed, index): NextLink => {
    const own = recognized[index];
    const link = toRecord(proposed);
    return { own, link: own ? { ...own, label: keepOwnText(own.label, link.label, maxLinkTitleLength) } : link };
  });

  const isAddition = proposal.intendedOperation === "add_links_to_existing_card";
  const goes = (own: LinkRecord) => recognized.includes(own) || (shown.includes(own) && mayLeave(own));
  // A card that is updated keeps what the request has not shown: no assistant could hand it back.
  const stays = (own: LinkRecord) => isAddition || (cardId === occupant.id && !goes(own));
  const links = occupant.links.flatMap((own) => (stays(own) ? { own, link: own } : next.splice(0, 1)));
  return [...links, ...next];
}

/**
 * Which of the user's links each chosen one is: the one that it names, or what an earlier import has made of that on this
 * card. An assistant may also have given names of its own to links that it was shown.
 */
function recognizeLinks(
  chosen: ProposedLink[],
  present: LinkRecord[],
  shown: (LinkRecord | undefined)[],
  ownLinks: OwnLinks,
): (LinkRecord | undefined)[] {
  const recognized = chosen.map((proposed) => findNamedLink(proposed, ownLinks));
  for (const [index, proposed] of chosen.entries()) {
    const named = recognized[index];
    if (named && present.includes(named)) continue;
    const link = toRecord(proposed);
    const alike = present.filter((own) => !recognized.includes(own) && isSameLink(own, link));
    recognized[index] =
      alike.find(({ label }) => label === link.label) ?? named ?? alike.find((own) => shown.includes(own));
  }
  return recognized;
}

function findNamedLink({ isOwn, clientKey }: ProposedLink, ownLinks: OwnLinks): LinkRecord | undefined {
  return isOwn ? ownLinks.get(clientKey ?? "") : undefined;
}

/**
 * Tells whether a link that the request has shown may leave its card: not before it stands wherever the answer puts it, if
 * anywhere. Where the answer doesn't name it but has its short address, that may be the one that is meant; so may one of
 * its title, under an address that the user has corrected since.
 */
export function createLeavingRule(
  cards: NormalizedCardProposal[],
  toPlace: CardToPlace[],
  ownLinks: OwnLinks,
  { workspaces }: DashboardConfig,
): (own: LinkRecord) => boolean {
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

  return (own) => {
    const address = normalizeExistingUrl(own);
    const byName = answered.filter((proposed) => findNamedLink(proposed, ownLinks) === own);
    const alike = answered.filter(
      ({ isOwn, isPartial, comparisonKey, title }) =>
        !isOwn && (comparisonKey === address || (isPartial && title === own.label)),
    );
    return (byName.length > 0 ? byName : alike).every((proposed) => hasArrived(own, proposed));
  };
}

export function toRecord({ title, url }: ProposedLink): LinkRecord {
  return { label: title ?? "", type: "url", value: url ?? "" };
}
