import type { CardRecord, DashboardConfig, LinkRecord } from "../../model/dashboard.ts";

/**
 * The stored document gives links no identifier. On this page each has one, under a symbol: copies take it along, and
 * JSON leaves it out. So a form or a question belongs to its link, wherever that goes.
 */
const KEY = Symbol("link key");

type KeyedLink = LinkRecord & { [KEY]?: string };

let count = 0;

export function createLinkKey(): string {
  count += 1;
  return `link_${count}`;
}

export function getLinkKey(link: KeyedLink): string {
  return link[KEY] ?? "";
}

export function setLinkKey(link: LinkRecord, key: string): LinkRecord {
  return Object.assign(link, { [KEY]: key });
}

/** By what a link is known again, from the surest to the least sure: it may have been moved, renamed or redirected. */
const TRAITS: ((link: LinkRecord, card: CardRecord) => unknown)[] = [
  ({ label, type, value }, card) => [card.id, label, type, value],
  ({ label, type, value }) => [label, type, value],
  ({ value }, card) => [card.id, value],
  ({ label }, card) => [card.id, label],
];

/** Gives the links of a document that was just loaded the keys that they had in those that are known here. */
export function recogniseLinks(
  loaded: DashboardConfig,
  known: (DashboardConfig | null)[],
  confirmed: DashboardConfig | null,
): void {
  const stored = new Set(linksOf(confirmed).map(({ link }) => getLinkKey(link)));
  const before = new Map<string, PlacedLink>();
  for (const placed of known.flatMap(linksOf)) {
    const key = getLinkKey(placed.link);
    if (!before.has(key)) before.set(key, placed);
  }
  let unknown = linksOf(loaded);
  for (const [level, trait] of TRAITS.entries()) {
    if (unknown.length === 0) return;
    const keys = new Map<string, string[]>();
    for (const [key, { link, card }] of before) {
      if (level > 1 && !stored.has(key)) continue; // nobody else can have changed what was never confirmed
      const name = JSON.stringify(trait(link, card));
      keys.set(name, [...(keys.get(name) ?? []), key]);
    }
    unknown = unknown.filter(({ link, card }) => {
      const key = keys.get(JSON.stringify(trait(link, card)))?.shift();
      if (key) setLinkKey(link, key);
      return !(key && before.delete(key));
    });
  }
  for (const { link } of unknown) setLinkKey(link, createLinkKey());
}

interface PlacedLink {
  link: LinkRecord;
  card: CardRecord;
}

function linksOf(config: DashboardConfig | null): PlacedLink[] {
  const cards = config?.workspaces.flatMap(({ blocks }) => blocks) ?? [];
  return cards.flatMap((card) => card.links.map((link) => ({ link, card })));
}
