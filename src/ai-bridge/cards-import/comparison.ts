import type { CardDiff } from "../../../model/ai-bridge/cards-import.ts";
import type { CardRecord, LinkRecord } from "../../../model/dashboard.ts";
import { getProjectStatus, viewLink } from "./link-view.ts";

/**
 * What a card loses and gains. Links are compared by their whole address: many documents share a short one. What moves to
 * another card of the same import is not lost.
 */
export function compareCards(earlier: CardRecord, card: CardRecord, importedLinks: LinkRecord[]): CardDiff {
  const isIn = (links: LinkRecord[]) => (link: LinkRecord) => links.some((other) => isSameLink(link, other));
  const webLinks = card.links.filter((link) => viewLink(link).url !== null);
  const removedLinks = earlier.links.filter((link) => !isIn(importedLinks)(link)).map(viewLink);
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
    addedLinks: webLinks.filter((link) => !isIn(earlier.links)(link)).map(viewWebLink),
    preservedLinks: webLinks.filter(isIn(earlier.links)).map(viewWebLink),
    destructive: removedLinks.length > 0 || Object.values(losses).includes(true),
  };
}

export function isSameLink(left: LinkRecord, right: LinkRecord): boolean {
  if (left.type !== right.type) return false;
  return left.type === "url"
    ? toHref(left.value) === toHref(right.value)
    : left.label === right.label && left.value === right.value;
}

/** One address can be written in several ways. */
function toHref(address: string): string {
  return URL.canParse(address) ? new URL(address).href : address;
}

function viewWebLink(link: LinkRecord) {
  const { title, type, url } = viewLink(link);
  return { title, type, url };
}
