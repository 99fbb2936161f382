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
 * do: so the title and the name in the request decide first, then how alike the titles are, then where the links stand.
 * Each link is found once, by the earlier groups before the later ones.
 */
export function matchLinks(groups: SoughtLink[][], ownLinks: OwnLinks, { isListed, isGivenUp }: LinkFates): FoundLinks {
  const found = new Map<ProposedLink, OwnLink>();
  const used = new Set<OwnLink>();
  const lookalikesOf = ({ comparisonKey }: ProposedLink) => ownLinks.get(comparisonKey ?? "") ?? [];
  const take = (link: ProposedLink, own: OwnLink | undefined) => {
    if (!own || found.has(link) || used.has(own)) return;
    found.set(link, own);
    used.add(own);
  };
  const match = (...rules: Rule[]) => {
    const steps = groups.flatMap((group) => rules.flatMap((rule) => group.map((sought) => ({ sought, rule }))));
    for (const { sought, rule } of steps) {
      if (found.has(sought.link)) continue;
      take(
        sought.link,
        lookalikesOf(sought.link).find((own) => !used.has(own) && rule(sought, own)),
      );
    }
  };

  const all = groups.flat();
  const hasName = createNameRule(all, ownLinks);
  match(both(hasTitle, hasName), both(hasTitle, isAtHome), hasTitle, hasName);
  const isSought = ({ link }: SoughtLink) => !found.has(link) && isShort(link);
  const listFree = (link: ProposedLink, isOffered: (own: OwnLink) => boolean) =>
    lookalikesOf(link).filter((own) => !used.has(own) && isOffered(own));
  const matchLikest = (isOffered: (own: OwnLink) => boolean) => {
    const pairs = all.filter(isSought).flatMap(({ link }) => listFree(link, isOffered).map((own) => ({ link, own })));
    for (const { link, own } of sortByLikeness(pairs)) take(link, own);
  };
  /** Those with one title are all the same to an assistant: it can only mean the next one. */
  const matchTwins = (isOffered: (own: OwnLink) => boolean) => {
    for (const { link } of all.filter(isSought)) {
      const [own, ...others] = listFree(link, isOffered);
      if (others.every(({ title }) => title === own?.title)) take(link, own);
    }
  };
  matchLikest(isListed);
  match(both(isAtHome, hasAddress), both(isAtHome, isShown));
  matchTwins((own) => isGivenUp(own, found));
  // It may also have been shown on a card that stays as it is, if none is missing that it could be.
  const isShared = ({ linkRef, shortUrl }: OwnLink) =>
    linkRef !== null && !ownLinks.get(shortUrl)?.some((own) => !used.has(own) && isListed(own));
  matchLikest(isShared);
  matchTwins(isShared);
  // The assistant may put a link on a second card too.
  for (const sought of all) {
    if (found.has(sought.link)) continue;
    const own = lookalikesOf(sought.link).find((other) => hasTitle(sought, other) || hasName(sought, other));
    if (own) found.set(sought.link, { ...own, stored: { ...own.stored }, card: null });
  }
  return found;
}

/**
 * An assistant may number its links by itself, or have answered an earlier request: when one of the names stands for
 * another address, none is believed.
 */
function createNameRule(sought: SoughtLink[], ownLinks: OwnLinks): Rule {
  const addresses = new Map([...ownLinks.values()].flat().map(({ linkRef, shortUrl }) => [linkRef, shortUrl]));
  const areNamesKept = sought.every(({ link: { clientKey, comparisonKey } }) => {
    const shortUrl = clientKey === null ? undefined : addresses.get(clientKey);
    return shortUrl === undefined || shortUrl === comparisonKey;
  });
  return ({ link }, own) => areNamesKept && isShort(link) && own.linkRef !== null && link.clientKey === own.linkRef;
}

interface Pair {
  link: ProposedLink;
  own: OwnLink;
}

/** The pairs whose titles are half the same at least, the likest first; each title is prepared once. */
function sortByLikeness(pairs: Pair[]): Pair[] {
  const titles = new Map<string, ComparedTitle>();
  const prepare = (text: string) => {
    const title = titles.get(text) ?? prepareTitle(text);
    titles.set(text, title);
    return title;
  };
  const rated = pairs.map((pair) => {
    return { ...pair, likeness: compareTitles(prepare(pair.link.title ?? ""), prepare(pair.own.title), 0.5) };
  });
  return rated.filter(({ likeness }) => likeness > 0).sort((left, right) => right.likeness - left.likeness);
}

/** Whether the address is as an assistant was shown it. A longer one can't be: it only looks like it in short. */
export function isShort({
  url,
  comparisonKey,
  normalizations,
}: Pick<ProposedLink, "url" | "comparisonKey" | "normalizations">): boolean {
  return normalizations.length === 0 && (url === comparisonKey || url === `${comparisonKey}/`);
}
