import type { CardMapping, ProposedLink } from "../../../model/ai-bridge/cards-import.ts";
import type { CardRecord, LinkRecord } from "../../../model/dashboard.ts";
import { type CardToPlace, findReferencedCard, getLinkStrategy, type PlacementData } from "./continued-cards.ts";
import { type FoundLinks, isShort, matchLinks } from "./match-links.ts";
import { collectOwnLinks, type OwnLink } from "./own-links.ts";
import type { NormalizedCardProposal } from "./proposals.ts";

export interface HandedBackLinks {
  /** The user's own link that a proposed one stands for. */
  found: FoundLinks;
  /**
   * What becomes of each link that was shown: a placed card takes it; it waits for a proposal without a place, or for one
   * of which the user leaves it out; or the answer does without it.
   */
  fates: ReadonlyMap<LinkRecord, "taken" | "waiting" | "dropped">;
  /** Those that a placed card takes from a card that has no part in the import. */
  leaving: ReadonlySet<LinkRecord>;
}

/** Holds all links of an answer against those of the user; the placed cards choose first. */
export function findHandedBackLinks(
  rows: CardToPlace[],
  otherProposals: NormalizedCardProposal[],
  continuedCards: ReadonlySet<CardRecord>,
  { config, shownCards }: PlacementData,
): HandedBackLinks {
  const replacedCards = new Set(rows.map(({ occupant }) => occupant).filter((card) => !continuedCards.has(card)));
  const updates = new Map<CardRecord | null, NormalizedCardProposal>();
  for (const proposal of [...rows.map((row) => row.proposal), ...otherProposals]) {
    const isUpdate = proposal.intendedOperation === "update_existing_card";
    if (isUpdate) updates.set(findReferencedCard(config, proposal), proposal);
  }
  const isListed = ({ card }: OwnLink) => !card || replacedCards.has(card) || updates.has(card);
  const isGivenUp = (own: OwnLink, found: FoundLinks) => {
    const { links = [] } = updates.get(own.card) ?? {};
    return isListed(own) && !links.some((link) => link.comparisonKey === own.shortUrl && !found.has(link));
  };

  const ownLinks = collectOwnLinks(config, shownCards);
  const others = otherProposals.map((proposal) => ({ proposal, mapping: null }));
  const sought = [...rows, ...others].flatMap(({ proposal, mapping }) => {
    // What is added to a card is none of its links.
    const home = getLinkStrategy(proposal) === "merge_append" ? null : findReferencedCard(config, proposal);
    return proposal.links.map((link) => ({ link, home, isTaken: mapping !== null && isSelected(link, mapping) }));
  });
  const groups = [sought.filter(({ isTaken }) => isTaken), sought.filter(({ isTaken }) => !isTaken)];
  const found = matchLinks(groups, ownLinks, { isListed, isGivenUp });

  const fates = new Map<LinkRecord, "taken" | "waiting" | "dropped">();
  const leaving = new Set<LinkRecord>();
  // Where a proposed link could be any of several, they stay: better one too many than an address lost.
  const unclear = new Set(sought.flatMap(({ link }) => (!found.has(link) && isShort(link) ? link.comparisonKey : [])));
  const handedBack = [...found.values()];
  const isUnclear = ({ shortUrl, title, stored }: OwnLink) =>
    unclear.has(shortUrl) ||
    handedBack.some(
      (other) => other.shortUrl === shortUrl && other.title === title && other.stored.value !== stored.value,
    );
  for (const own of [...ownLinks.values()].flat()) {
    fates.set(own.stored, isUnclear(own) ? "waiting" : "dropped");
  }
  for (const { link, home, isTaken } of sought) {
    const own = found.get(link);
    if (!own?.card) continue;
    fates.set(own.stored, isTaken ? "taken" : "waiting");
    // A card that is updated in another place, while it stays where it is, keeps its links too.
    const isOfOtherCard = own.card !== home && !continuedCards.has(own.card) && !replacedCards.has(own.card);
    if (isTaken && isOfOtherCard && isGivenUp(own, found)) leaving.add(own.stored);
  }
  return { found, fates, leaving };
}

/** Refused addresses never are. Without the user's word, repeats are left out. */
export function isSelected(link: ProposedLink, { linkDecisions }: Pick<CardMapping, "linkDecisions">): boolean {
  if (link.url === null) return false;
  const decision = linkDecisions.find(({ clientKey }) => clientKey === link.clientKey);
  return decision ? decision.included : !link.duplicateWithinProposal;
}
