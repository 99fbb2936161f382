import { AI_BRIDGE_PROMPT_LIMITS } from "./limits.ts";
import type { CardsArtifacts } from "./safe-context.ts";

const { defaultLinksPerCard: usual, maxLinksPerCard, maxTotalCardLinks } = AI_BRIDGE_PROMPT_LIMITS;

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
