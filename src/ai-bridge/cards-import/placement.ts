import type { ProposedLink } from "../../../model/ai-bridge/cards-import.ts";
import { AI_BRIDGE_CARDS_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { CardRecord, LinkRecord } from "../../../model/dashboard.ts";
import { createDefaultProjectBlock } from "../../../model/normalize-config.ts";
import {
  type CardToPlace,
  chooseCardId,
  findContinuedCards,
  findReferencedCard,
  getLinkStrategy,
  type PlacementData,
} from "./continued-cards.ts";
import { findHandedBackLinks, type HandedBackLinks, isSelected } from "./handed-back-links.ts";
import { handBack } from "./own-links.ts";
import type { NormalizedCardProposal } from "./proposals.ts";

const { maxCardTitleLength, maxCardIconLength } = AI_BRIDGE_CARDS_IMPORT_LIMITS;

/** A link as it will be stored, and as the dashboard has held it until now. */
export interface PlacedLink {
  record: LinkRecord;
  origin: LinkRecord | null;
  /** Null for one that the answer says nothing about. */
  proposed: ProposedLink | null;
}

export interface PlacedCard {
  card: CardRecord;
  links: PlacedLink[];
  /** The card that lives on in it, wherever that stands now. */
  continued: CardRecord | null;
  /** The card that makes way for it. */
  replaced: CardRecord | null;
}

/** What the rows make of the cards, one for each. What is shown and what is written both come from here. */
export function placeCards(
  rows: CardToPlace[],
  otherProposals: NormalizedCardProposal[],
  data: PlacementData,
): { placed: PlacedCard[]; leaving: HandedBackLinks["leaving"] } {
  const continuedCards = findContinuedCards(rows, data.config);
  const stayingCards = new Set(continuedCards.values());
  const handedBack = findHandedBackLinks(rows, otherProposals, stayingCards, data);
  const placed = rows.map((row): PlacedCard => {
    const { occupant } = row;
    const continued = continuedCards.get(row) ?? null;
    const isOccupantStaying = stayingCards.has(occupant);
    const links = arrangeLinks(row, continued, handedBack);
    const isAddition = getLinkStrategy(row.proposal) === "merge_append";
    const face = isAddition ? occupant : createFace(row, continued, data);
    const id = continued ? continued.id : chooseCardId(face, row, isOccupantStaying, data);
    const card = { ...continued, id, ...face, links: links.map(({ record }) => record) };
    return { card, links, continued, replaced: isOccupantStaying ? null : occupant };
  });
  return { placed, leaving: handedBack.leaving };
}

/** What the answer says of a card itself. */
function createFace(row: CardToPlace, continued: CardRecord | null, data: PlacementData): CardRecord {
  const { cardType, project, reference } = row.proposal;
  const shownStatus = data.shownCards?.[reference.cardRef ?? ""]?.projectStatus;
  const isStatusLeft = shownStatus === null || shownStatus === project?.status;
  const { status = "active" } =
    (isStatusLeft && continued?.kind === "project" && continued.projectMeta) || project || {};
  if (cardType === "empty") return createDefaultProjectBlock(row.slot - 1);
  return {
    title: keepOwnText("title", maxCardTitleLength, row, data),
    icon: keepOwnText("icon", maxCardIconLength, row, data),
    kind: cardType,
    links: [],
    ...(cardType === "project" && { projectMeta: { ...continued?.projectMeta, status } }),
  };
}

/**
 * Where an assistant hands back the title or the icon that it was shown, or says nothing of it, the user's own text
 * stays: whole, and with what the user has changed since.
 */
function keepOwnText(
  member: "title" | "icon",
  maxLength: number,
  { proposal, occupant }: CardToPlace,
  { config, shownCards }: PlacementData,
): string {
  const proposed = proposal[member] ?? "";
  const isHandedBack = (text: string) => handBack(text, maxLength) === proposed;
  const shown = shownCards?.[proposal.reference.cardRef ?? ""]?.[member];
  const referenced = findReferencedCard(config, proposal);
  if (shown !== undefined && (proposed === "" || isHandedBack(shown))) return referenced?.[member] ?? shown;
  const cards = config.workspaces.flatMap(({ blocks }) => blocks);
  return [occupant, ...cards].map((card) => card[member]).find(isHandedBack) ?? proposed;
}

/**
 * The chosen links, in their order, in the places of those that were shown. Between them stays what the answer says
 * nothing about: links that were not shown, and all of them where it lists none.
 */
function arrangeLinks(
  { proposal, mapping }: CardToPlace,
  continued: CardRecord | null,
  { found, fates }: HandedBackLinks,
): PlacedLink[] {
  const isAddition = getLinkStrategy(proposal) === "merge_append";
  const chosen = proposal.links
    .filter((link) => isSelected(link, mapping))
    .map((link): PlacedLink => {
      const own = found.get(link);
      const title = link.title ?? "";
      if (!own) return { record: { label: title, type: "url", value: link.url ?? "" }, origin: null, proposed: link };
      const { stored, card } = own;
      // Who has not seen the whole label can't word it anew: what was hidden from the assistant would be lost.
      const label = own.isShownWhole && own.title !== title ? title : stored.label;
      const isRepeated = isAddition && card === continued;
      return { record: { ...stored, label }, origin: card === null || isRepeated ? null : stored, proposed: link };
    });
  const isKept = (link: LinkRecord) => {
    const fate = fates.get(link);
    return fate === undefined || fate === "waiting" || (fate === "dropped" && proposal.links.length === 0);
  };
  const placed = (continued?.links ?? []).flatMap((link): PlacedLink[] =>
    isAddition || isKept(link) ? [{ record: link, origin: link, proposed: null }] : chosen.splice(0, 1),
  );
  return [...placed, ...chosen];
}
