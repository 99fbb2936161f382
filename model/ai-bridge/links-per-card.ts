import { AI_BRIDGE_PROMPT_LIMITS } from "./limits.ts";
import type { CardsArtifacts } from "./safe-context.ts";

const { defaultCardCount, defaultLinksPerCard: usual, maxLinksPerCard, maxTotalCardLinks } = AI_BRIDGE_PROMPT_LIMITS;

/**
 * How many cards an answer may have unless the user says otherwise: all that are chosen, or links could not be sorted
 * among them, as far as there is room for the links of the fullest one in each.
 */
export function chooseCardCount({ cards, cardUrls }: Pick<CardsArtifacts, "cards" | "cardUrls">): number {
  const room = Math.floor(maxTotalCardLinks / Math.max(1, countMostLinks(cardUrls)));
  return Math.max(defaultCardCount, Math.min(cards.length, room));
}

/**
 * How many links a card may get unless the user says otherwise: the usual number, or as many as a card of the request has
 * already, as far as all cards together may have them.
 */
export function chooseLinksPerCard(maxCards: number, cardUrls: CardsArtifacts["cardUrls"]): number {
  return Math.min(Math.max(usual, countMostLinks(cardUrls)), maxLinksPerCard, limitLinksPerCard(maxCards));
}

/** What each of so many cards may have, so that there are not too many in all. */
export function limitLinksPerCard(maxCards: number): number {
  return Math.floor(maxTotalCardLinks / Math.max(1, maxCards));
}

/** Of the links that an assistant is shown, the most that lie on one card. */
export function countMostLinks(cardUrls: CardsArtifacts["cardUrls"]): number {
  const counts = new Map<string, number>();
  for (const { sourceCardRef } of cardUrls) counts.set(sourceCardRef, (counts.get(sourceCardRef) ?? 0) + 1);
  return Math.max(0, ...counts.values());
}
