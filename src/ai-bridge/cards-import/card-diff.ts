import type { CardDiff } from "../../../model/ai-bridge/cards-import.ts";
import type { CardRecord, LinkRecord } from "../../../model/dashboard.ts";
import { getProjectStatus, isSameLink, normalizeExistingUrl, viewLink } from "./card-views.ts";
import type { CardToPlace, NextLink } from "./next-links.ts";

/** What a card loses and gains. What another card of the same import takes over is not lost. */
export function buildCardDiff(
  { occupant: earlier, card, links }: CardToPlace & { card: CardRecord; links: NextLink[] },
  importedLinks: NextLink[],
): CardDiff {
  /** Under which titles a present link lives on, here or on another of the cards. */
  const findTitles = (one: LinkRecord) =>
    importedLinks
      .filter(({ own, link }) => (own ? own === one : link.label === one.label && isSameLink(link, one)))
      .map(({ link }) => link.label);
  const removedLinks = earlier.links.filter((link) => findTitles(link).length === 0).map(viewLink);
  const renamedLinks = earlier.links.flatMap((link) => {
    const titles = findTitles(link);
    const [to] = titles;
    return to === undefined || titles.includes(link.label) ? [] : { from: link.label, to };
  });
  const webLinks = links.filter(({ link }) => normalizeExistingUrl(link) !== null);
  const isPresent = ({ own }: NextLink) => own !== undefined && earlier.links.includes(own);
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
    renamedLinks,
    preservedLinks: webLinks.filter(isPresent).map(viewWebLink),
    destructive: removedLinks.length > 0 || Object.values(losses).includes(true),
  };
}

function viewWebLink({ link }: NextLink): CardDiff["addedLinks"][0] {
  const { title, type, url } = viewLink(link);
  return { title, type, url };
}
