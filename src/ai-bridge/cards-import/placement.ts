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
import { sanitizeText } from "../context/sanitize-text.ts";
import { getProjectStatus, normalizeExistingUrl, viewCard, viewLink } from "./link-view.ts";

const { maxCardTitleLength, maxCardIconLength, maxLinkTitleLength } = AI_BRIDGE_CARDS_IMPORT_LIMITS;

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
): Placement {
  const card = createEffectiveCard(proposal, currentCard, slot, linkDecisions);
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
): CardRecord {
  const { cardType, title, icon, project } = proposal;
  const links = proposal.links.filter((link) => link.url !== null && isSelected(link, linkDecisions));
  if (getLinkStrategy(proposal) === "merge_append") {
    const card = cloneJson(currentCard);
    card.links.push(...links.map((link) => createLink(link)));
    return card;
  }
  const { id } = currentCard;
  if (cardType === "empty") return { id, ...createDefaultProjectBlock(slot - 1) };
  const storedLinks = findStoredLinks(links, currentCard.links);
  return {
    id,
    title: keepOwnText(currentCard.title, title, maxCardTitleLength),
    icon: keepOwnText(currentCard.icon, icon, maxCardIconLength),
    kind: cardType,
    links: links.map((link) => createLink(link, storedLinks.get(link))),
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

function createLink({ title, url }: ProposedLink, stored?: LinkRecord): LinkRecord {
  const label = keepOwnText(stored?.label, title, maxLinkTitleLength);
  return { ...stored, label, type: "url", value: stored?.value ?? url ?? "" };
}

/**
 * An assistant only sees texts without secrets and local paths. Where it hands one back, which cleans it a second time,
 * the user's own text stays.
 */
function keepOwnText(own: string | undefined, proposed: string | null, maxLength: number): string {
  const clean = (text: string) => sanitizeText(text, { maxLength });
  return own !== undefined && clean(clean(own)) === proposed ? own : (proposed ?? "");
}

/**
 * An assistant only ever sees the short form of an address. Where the card has a link of that form, the user's own
 * address stays, query and all. Several links may share a short form: the title tells best which of them is meant.
 */
function findStoredLinks(links: ProposedLink[], storedLinks: LinkRecord[]): Map<ProposedLink, LinkRecord> {
  const unused = storedLinks.map((stored) => ({ stored, key: normalizeExistingUrl(stored) }));
  const found = new Map<ProposedLink, LinkRecord>();
  const likenesses: ((link: ProposedLink, stored: LinkRecord) => boolean)[] = [
    ({ title }, { label }) => keepOwnText(label, title, maxLinkTitleLength) === label,
    ({ url, comparisonKey }, { value }) => value === url || value === comparisonKey,
    () => true,
  ];
  for (const isAlike of likenesses) {
    for (const link of links) {
      if (found.has(link)) continue;
      const index = unused.findIndex(({ stored, key }) => key === link.comparisonKey && isAlike(link, stored));
      const [match] = index < 0 ? [] : unused.splice(index, 1);
      if (match) found.set(link, match.stored);
    }
  }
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
