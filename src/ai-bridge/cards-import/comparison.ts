import type { CardDiff } from "../../../model/ai-bridge/cards-import.ts";
import type { CardRecord, DashboardConfig, LinkRecord } from "../../../model/dashboard.ts";
import { getProjectStatus, viewLink } from "./link-view.ts";
import type { PlacedCard, PlacedLink } from "./placement.ts";

/** What happens to the cards and to each of their links, seen over the whole import: a link that moves is not lost. */
export function compareCards(
  placed: PlacedCard[],
  leaving: ReadonlySet<LinkRecord>,
  { workspaces }: DashboardConfig,
): CardDiff[] {
  const cards = workspaces.flatMap(({ blocks }) => blocks);
  const changedCards = placed.flatMap(listEarlierCards);
  const newCards = new Map<LinkRecord, CardRecord>();
  for (const { card, links } of placed) for (const { origin } of links) if (origin) newCards.set(origin, card);
  /** Null where it has none, or where that one keeps the link too. */
  const findCardLeft = (origin: LinkRecord | null) => {
    const earlier = origin && cards.find(({ links }) => links.includes(origin));
    return earlier && (leaving.has(origin) || changedCards.includes(earlier)) ? earlier.title : null;
  };

  return placed.map((placement) => {
    const { card, links, continued, replaced } = placement;
    const earlierCards = listEarlierCards(placement);
    const earlierLinks = earlierCards.flatMap((earlier) => earlier.links);
    const isEarlier = (link: LinkRecord | null) => link !== null && earlierLinks.includes(link);
    const removedLinks = earlierLinks.filter((link) => !newCards.has(link)).map(viewLink);
    const losses = {
      ...compareFaces(continued ?? replaced ?? card, card),
      noteRemoved: earlierCards.some(({ note }) => note !== undefined && note !== card.note),
    };
    return {
      ...losses,
      projectStatusChanged: getProjectStatus(continued ?? replaced ?? card) !== getProjectStatus(card),
      removedLinks,
      movedLinks: earlierLinks.flatMap((link) => {
        const movedTo = newCards.get(link);
        return movedTo && movedTo !== card ? [{ ...viewWebLink(link), movedTo: movedTo.title }] : [];
      }),
      addedLinks: links
        .filter(({ origin }) => !isEarlier(origin))
        .map((link) => ({ ...viewPlacedLink(link), movedFrom: findCardLeft(link.origin) })),
      preservedLinks: links
        .filter(({ record, origin }) => isEarlier(origin) && viewLink(record).url !== null)
        .map((link) => {
          const { label = null } = link.origin ?? {};
          return { ...viewPlacedLink(link), previousTitle: label === link.record.label ? null : label };
        }),
      destructive: removedLinks.length > 0 || earlierCards.length > 1 || Object.values(losses).includes(true),
    };
  });
}

/** The cards that are gone afterwards, or live on in the placed one. */
function listEarlierCards({ continued, replaced }: PlacedCard): CardRecord[] {
  return [continued, replaced].filter((card) => card !== null);
}

function compareFaces(earlier: CardRecord, card: CardRecord) {
  return {
    titleChanged: earlier.title !== card.title,
    iconChanged: earlier.icon !== card.icon,
    kindChanged: earlier.kind !== card.kind,
  };
}

function viewPlacedLink({ record, proposed }: PlacedLink) {
  return { ...viewWebLink(record), clientKey: proposed?.clientKey ?? null, address: record.value };
}

function viewWebLink(link: LinkRecord) {
  const { title, type, url } = viewLink(link);
  return { title, type, url };
}
