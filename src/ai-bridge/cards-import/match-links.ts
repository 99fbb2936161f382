import type { ProposedLink } from "../../../model/ai-bridge/cards-import.ts";
import type { CardRecord } from "../../../model/dashboard.ts";
import { type ComparedTitle, compareTitles, prepareTitle } from "../title-similarity.ts";
import type { OwnLink, OwnLinks } from "./own-links.ts";

export interface SoughtLink {
  link: ProposedLink;
  /** The card that its proposal updates: the link is most likely one of that card's. */
  home: CardRecord | null;
}

export type FoundLinks = ReadonlyMap<ProposedLink, OwnLink>;

export interface LinkFates {
  /** Whether the answer has to hand the link back, or it goes: its card makes way or gets a new list. */
  isListed(own: OwnLink): boolean;
  /** Whether nothing in that list can be the link. */
  isGivenUp(own: OwnLink, found: FoundLinks): boolean;
}

type Rule = (sought: SoughtLink, own: OwnLink) => boolean;

const hasTitle: Rule = ({ link }, own) => link.title === own.title;
const isAtHome: Rule = ({ home }, own) => own.card !== null && own.card === home;
const hasAddress: Rule = ({ link }, own) => link.url === own.stored.value;
const isShown: Rule = ({ link }) => isShort(link);
const both =
  (first: Rule, second: Rule): Rule =>
  (sought, own) =>
    first(sought, own) && second(sought, own);

/**
 * Finds out which of the user's links are handed back. Many can share a short address, as all documents of one service
 * do: so the name in the request decides first, then the title, then how alike the titles are, then where the links
 * stand. Each link is found once, by the earlier groups before the later ones.
 */
export function matchLinks(groups: SoughtLink[][], ownLinks: OwnLinks, { isListed, isGivenUp }: LinkFates): FoundLinks {
  const all = groups.flat();
  const hasName = createNameRule(all, ownLinks);
  const { found, isFree, match, matchLikest, matchTwins } = createMatcher(groups, ownLinks);
  match(hasName);
  match(both(hasTitle, isAtHome), hasTitle);
  matchLikest(isListed);
  match(both(isAtHome, hasAddress), both(isAtHome, isShown));
  matchTwins((own) => isGivenUp(own, found));
  // It may also have been shown on a card that stays as it is, if none is missing that it could be.
  const missing = [...ownLinks.values()].flat().filter((own) => isFree(own) && isListed(own));
  const missingUrls = new Set(missing.map(({ shortUrl }) => shortUrl));
  const isShared = ({ linkRef, shortUrl }: OwnLink) => linkRef !== null && !missingUrls.has(shortUrl);
  matchLikest(isShared);
  matchTwins(isShared);
  // The assistant may put a link on a second card too.
  for (const sought of all) {
    if (found.has(sought.link)) continue;
    const lookalikes = ownLinks.get(sought.link.comparisonKey ?? "");
    const own = lookalikes?.find((other) => hasTitle(sought, other) || hasName(sought, other));
    if (own) found.set(sought.link, { ...own, stored: { ...own.stored }, card: null });
  }
  return found;
}

/** The ways to find a link. Whatever one of them has found, the next ones leave alone. */
function createMatcher(groups: SoughtLink[][], ownLinks: OwnLinks) {
  const found = new Map<ProposedLink, OwnLink>();
  const used = new Set<OwnLink>();
  const isFree = (own: OwnLink) => !used.has(own);
  const listFree = ({ comparisonKey }: ProposedLink, isOffered: (own: OwnLink) => boolean) =>
    (ownLinks.get(comparisonKey ?? "") ?? []).filter((own) => isFree(own) && isOffered(own));
  const listSought = () => groups.flat().flatMap(({ link }) => (!found.has(link) && isShort(link) ? [link] : []));
  const take = (link: ProposedLink, own: OwnLink | undefined) => {
    if (!own || found.has(link) || used.has(own)) return;
    found.set(link, own);
    used.add(own);
  };

  return {
    found,
    isFree,

    match(...rules: Rule[]): void {
      const steps = groups.flatMap((group) => rules.flatMap((rule) => group.map((sought) => ({ sought, rule }))));
      for (const { sought, rule } of steps) take(sought.link, listFree(sought.link, (own) => rule(sought, own))[0]);
    },

    matchLikest(isOffered: (own: OwnLink) => boolean): void {
      const pairs = listSought().flatMap((link) => listFree(link, isOffered).map((own) => ({ link, own })));
      for (const { link, own } of sortByLikeness(pairs)) take(link, own);
    },

    /** Those with one title are all the same to an assistant: it can only mean the next one. */
    matchTwins(isOffered: (own: OwnLink) => boolean): void {
      for (const link of listSought()) {
        const [own, ...others] = listFree(link, isOffered);
        if (others.every(({ title }) => title === own?.title)) take(link, own);
      }
    },
  };
}

/**
 * An assistant may number its links by itself, or have answered an earlier request: when one of the names stands for
 * another address, or most new titles are rather those of other links, none is believed.
 */
function createNameRule(sought: SoughtLink[], ownLinks: OwnLinks): Rule {
  const addresses = new Map([...ownLinks.values()].flat().map(({ linkRef, shortUrl }) => [linkRef, shortUrl]));
  const areAddressesKept = sought.every(({ link: { clientKey, comparisonKey } }) => {
    const shortUrl = clientKey === null ? undefined : addresses.get(clientKey);
    return shortUrl === undefined || shortUrl === comparisonKey;
  });
  const hasName: Rule = ({ link }, own) => isShort(link) && own.linkRef !== null && link.clientKey === own.linkRef;
  const areNamesKept = areAddressesKept && doTitlesFit(sought, ownLinks, hasName);
  return (entry, own) => areNamesKept && hasName(entry, own);
}

function doTitlesFit(sought: SoughtLink[], ownLinks: OwnLinks, hasName: Rule): boolean {
  const getLikeness = createLikeness();
  const areFitting = sought.flatMap((entry) => {
    const { link } = entry;
    const lookalikes = ownLinks.get(link.comparisonKey ?? "") ?? [];
    const own = lookalikes.find((other) => hasName(entry, other));
    if (!own || hasTitle(entry, own)) return [];
    const likeness = getLikeness({ link, own });
    return [!lookalikes.some((other) => hasTitle(entry, other) || getLikeness({ link, own: other }) > likeness)];
  });
  return areFitting.filter(Boolean).length >= areFitting.length / 2;
}

interface Pair {
  link: ProposedLink;
  own: OwnLink;
}

/** The pairs whose titles are half the same at least, the likest first. */
function sortByLikeness(pairs: Pair[]): Pair[] {
  const getLikeness = createLikeness();
  const rated = pairs.map((pair) => ({ ...pair, likeness: getLikeness(pair) }));
  return rated.filter(({ likeness }) => likeness > 0).sort((left, right) => right.likeness - left.likeness);
}

/** How alike two titles are, from half the same up to 1, else 0; each is prepared once. */
function createLikeness(): (pair: Pair) => number {
  const titles = new Map<string, ComparedTitle>();
  const prepare = (text: string) => {
    const title = titles.get(text) ?? prepareTitle(text);
    titles.set(text, title);
    return title;
  };
  return ({ link, own }) => compareTitles(prepare(link.title ?? ""), prepare(own.title), 0.5);
}

/** Whether the address is as an assistant was shown it. A longer one can't be: it only looks like it in short. */
export function isShort({
  url,
  comparisonKey,
  normalizations,
}: Pick<ProposedLink, "url" | "comparisonKey" | "normalizations">): boolean {
  return normalizations.length === 0 && (url === comparisonKey || url === `${comparisonKey}/`);
}
