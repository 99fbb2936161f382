import type { CardDiff } from "../../../model/ai-bridge/cards-import.ts";
import type { CardRecord, LinkRecord } from "../../../model/dashboard.ts";
import { getProjectStatus, isSameLink, normalizeExistingUrl, viewLink } from "./card-views.ts";
import type { CardToPlace, NextLink } from "./next-links.ts";

/** What a card loses and gains. What another card of the same import takes over is not lost. */
export function buildCardDiff(
  { occupant: earlier, present, card, links }: CardToPlace & { card: CardRecord; links: NextLink[] },
  importedLinks: NextLink[],
): CardDiff {
  const livesOn = (name: string, own: LinkRecord) =>
    importedLinks.some(({ ownName, link }) =>
      ownName === null ? link.label === own.label && isSameLink(link, own) : ownName === name,
    );
  const removedLinks = [...present].filter((entry) => !livesOn(...entry)).map(([, link]) => viewLink(link));
  const webLinks = links.filter(({ link }) => normalizeExistingUrl(link) !== null);
  const isPresent = ({ ownName }: NextLink) => present.has(ownName ?? "");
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
    addedLinks: webLinks.filter((link) => !isPresent(link)).map(viewWebLink),
    preservedLinks: webLinks.filter(isPresent).map(viewWebLink),
    destructive: removedLinks.length > 0 || Object.values(losses).includes(true),
  };
}

function viewWebLink({ link }: NextLink): CardDiff["addedLinks"][0] {
  const { title, type, url } = viewLink(link);
  return { title, type, url };
}
