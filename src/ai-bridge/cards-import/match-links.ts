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

type Rule = (sought: SoughtLink, own: OwnLink) => boolean;

const hasTitle: Rule = ({ link }, own) => link.title === own.title;
const isAtHome: Rule = ({ home }, own) => own.card !== null && own.card === home;

/**
 * Finds out which of the user's links are handed back. Many can share a short address, as all documents of one service
 * do: so the title and the name in the request decide first, and each link is found once, by the earlier groups before
 * the later ones. `isGivenUp` tells whether the card of a link is to do without it.
 */
export function matchLinks(
  groups: SoughtLink[][],
  ownLinks: OwnLinks,
  isGivenUp: (own: OwnLink, found: FoundLinks) => boolean,
): FoundLinks {
  const found = new Map<ProposedLink, OwnLink>();
  const used = new Set<OwnLink>();
  const hasName = createNameRule(groups.flat(), ownLinks);
  const knownRules: Rule[] = [
    (sought, own) => hasTitle(sought, own) && hasName(sought, own),
    (sought, own) => hasTitle(sought, own) && isAtHome(sought, own),
    hasTitle,
    hasName,
  ];
  const isLeft = (own: OwnLink) => !used.has(own) && isGivenUp(own, found);
  const hasLikeTitle = createTitleRule();
  const likelyRules: Rule[] = [
    (sought, own) => isAtHome(sought, own) && own.stored.value === sought.link.url,
    (sought, own) => isShort(sought.link) && hasLikeTitle(sought, own) && (isAtHome(sought, own) || isLeft(own)),
    (sought, own) => isShort(sought.link) && isAtHome(sought, own),
    ({ link }, own) => isShort(link) && isLeft(own) && lookalikesOf(link).filter(isLeft).length === 1,
  ];
  const lookalikesOf = ({ comparisonKey }: ProposedLink) => ownLinks.get(comparisonKey ?? "") ?? [];
  const match = (sought: SoughtLink, rule: Rule) => {
    if (found.has(sought.link)) return;
    const own = lookalikesOf(sought.link).find((other) => !used.has(other) && rule(sought, other));
    if (!own) return;
    found.set(sought.link, own);
    used.add(own);
  };
  for (const rules of [knownRules, likelyRules]) {
    for (const group of groups) for (const rule of rules) for (const sought of group) match(sought, rule);
  }
  // The assistant may put a link on a second card too.
  for (const sought of groups.flat()) {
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

/** Half of the title is enough among links that look alike; each title is prepared once. */
function createTitleRule(): Rule {
  const titles = new Map<string, ComparedTitle>();
  const prepare = (text: string) => {
    const title = titles.get(text) ?? prepareTitle(text);
    titles.set(text, title);
    return title;
  };
  return ({ link }, own) => compareTitles(prepare(link.title ?? ""), prepare(own.title), 0.5) > 0;
}

/** Whether the address is as an assistant was shown it. A longer one can't be: it only looks like it in short. */
export function isShort({
  url,
  comparisonKey,
  normalizations,
}: Pick<ProposedLink, "url" | "comparisonKey" | "normalizations">): boolean {
  return normalizations.length === 0 && (url === comparisonKey || url === `${comparisonKey}/`);
}
