import type {
  CardDiff,
  CardMapping,
  CardMappingView,
  CardProposal,
  CardView,
  LinkDecision,
  ProposedLink,
} from "../../../model/ai-bridge/cards-import.ts";
import { AI_BRIDGE_CARDS_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { CardRecord, LinkRecord } from "../../../model/dashboard.ts";
import { cloneJson } from "../../../model/json.ts";
import { createDefaultProjectBlock } from "../../../model/normalize-config.ts";
import { getProjectStatus, normalizeExistingUrl, viewCard, viewLink } from "./link-view.ts";
import { handBack, type OwnLink, type OwnLinks, recogniseLink } from "./own-links.ts";

const { maxCardTitleLength, maxCardIconLength } = AI_BRIDGE_CARDS_IMPORT_LIMITS;

export interface Placement {
  /** The card as it will be stored. */
  card: CardRecord;
  currentView: CardView;
  view: CardView;
  diff: CardDiff;
}

/** All that a proposal does to the card in a slot. What is shown and what is written both come from here. */
export function placeProposal(
  proposal: CardProposal,
  currentCard: CardRecord,
  slot: number,
  { linkDecisions }: Pick<CardMapping, "linkDecisions">,
  ownLinks: OwnLinks,
): Placement {
  const card = createEffectiveCard(proposal, currentCard, slot, linkDecisions, ownLinks);
  return {
    card,
    currentView: viewCard(currentCard, slot),
    view: viewCard(card, slot),
    diff: buildCardDiff(currentCard, card),
  };
}

export function getLinkStrategy({ intendedOperation }: CardProposal): CardMappingView["linkStrategy"] {
  return intendedOperation === "add_links_to_existing_card" ? "merge_append" : "replace_ordered";
}

/** The card keeps its identifier, by which tasks know it. */
function createEffectiveCard(
  proposal: CardProposal,
  currentCard: CardRecord,
  slot: number,
  linkDecisions: LinkDecision[],
  ownLinks: OwnLinks,
): CardRecord {
  const { cardType, title, icon, project } = proposal;
  const links = proposal.links.filter((link) => link.url !== null && isSelected(link, linkDecisions));
  if (getLinkStrategy(proposal) === "merge_append") {
    const card = cloneJson(currentCard);
    card.links.push(...createLinks(links, [], ownLinks));
    return card;
  }
  const { id } = currentCard;
  if (cardType === "empty") return { id, ...createDefaultProjectBlock(slot - 1) };
  return {
    id,
    title: keepOwnText(currentCard.title, title, maxCardTitleLength),
    icon: keepOwnText(currentCard.icon, icon, maxCardIconLength),
    kind: cardType,
    links: createLinks(links, currentCard.links, ownLinks),
    ...(cardType === "project" && { projectMeta: { status: project?.status ?? "active" } }),
  };
}

function buildCardDiff(currentCard: CardRecord, proposedCard: CardRecord): CardDiff {
  const addedLinks = [...proposedCard.links];
  const removedLinks = currentCard.links.filter((link) => {
    const index = addedLinks.findIndex((other) => isSameLink(link, other));
    if (index >= 0) addedLinks.splice(index, 1);
    return index < 0;
  });
  const changes = {
    titleChanged: currentCard.title !== proposedCard.title,
    iconChanged: currentCard.icon !== proposedCard.icon,
    kindChanged: currentCard.kind !== proposedCard.kind,
    noteRemoved: currentCard.note !== undefined && proposedCard.note === undefined,
  };
  return {
    ...changes,
    projectStatusChanged: getProjectStatus(currentCard) !== getProjectStatus(proposedCard),
    removedLinks: removedLinks.map(viewLink),
    addedLinks: viewWebLinks(addedLinks),
    preservedLinks: viewWebLinks(proposedCard.links.filter((link) => !addedLinks.includes(link))),
    destructive: removedLinks.length > 0 || Object.values(changes).includes(true),
  };
}

function isSelected(link: ProposedLink, linkDecisions: LinkDecision[]): boolean {
  const decision = linkDecisions.find(({ clientKey }) => clientKey === link.clientKey);
  return decision ? decision.included : !link.duplicateWithinProposal;
}

/** Links that stand for the user's own are those, wherever they come from. */
function createLinks(links: ProposedLink[], replacedLinks: LinkRecord[], ownLinks: OwnLinks): LinkRecord[] {
  const found = findOwnLinks(links, replacedLinks, ownLinks);
  return links.map((link) => {
    const own = found.get(link);
    const title = link.title ?? "";
    if (!own) return { label: title, type: "url", value: link.url ?? "" };
    // Who has not seen the whole label can't word it anew: what was hidden from the assistant would be lost.
    const { label } = own.stored;
    return { ...own.stored, label: own.title === label ? title : label };
  });
}

/** Where an assistant hands back the title or the icon that it was shown, the user's own text stays. */
function keepOwnText(own: string, proposed: string | null, maxLength: number): string {
  return handBack(own, maxLength) === proposed ? own : (proposed ?? "");
}

/**
 * An assistant only ever sees the short form of an address. Where the user has a link of that form, the user's own
 * address stays, query and all. Several links may share a short form: the title tells best which of them is meant, also
 * of one that comes from another card.
 */
function findOwnLinks(
  links: ProposedLink[],
  replacedLinks: LinkRecord[],
  ownLinks: OwnLinks,
): Map<ProposedLink, OwnLink> {
  const unused = replacedLinks.map(recogniseLink);
  const found = new Map<ProposedLink, OwnLink>();
  const take = (isAlike: (link: ProposedLink, own: OwnLink) => boolean) => {
    for (const link of links) {
      if (found.has(link)) continue;
      const index = unused.findIndex((own) => own.comparisonKey === link.comparisonKey && isAlike(link, own));
      const [match] = index < 0 ? [] : unused.splice(index, 1);
      if (match) found.set(link, match);
    }
  };
  take(({ title }, own) => own.title === title);
  for (const link of links) {
    if (found.has(link)) continue;
    const moved = ownLinks
      .get(link.comparisonKey)
      ?.find(({ title, stored }) => title === link.title && !replacedLinks.includes(stored));
    if (moved) found.set(link, moved);
  }
  take(({ url, comparisonKey }, { stored: { value } }) => value === url || value === comparisonKey);
  take(() => true);
  return found;
}

/** A web link may get another title. A local target is known only by its title, as it isn't shown. */
function isSameLink(link: LinkRecord, other: LinkRecord): boolean {
  if (link.type !== other.type || link.value !== other.value) return false;
  return link.label === other.label || normalizeExistingUrl(link) !== null;
}

function viewWebLinks(links: LinkRecord[]): CardDiff["addedLinks"] {
  const views = links.map(viewLink).filter(({ url }) => url !== null);
  return views.map(({ title, type, url }) => ({ title, type, url }));
}
