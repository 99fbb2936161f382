import type { CatalogItem } from "./groups.ts";

/**
 * By what an item is known again. The selector of a link changes with its title and its place, which every import of an
 * assistant's answer may do to all of them: it goes by where it leads then, on the same card before any other.
 */
const NAMES: ((item: CatalogItem) => string | null)[] = [
  ({ selectorId }) => selectorId,
  (item) => ("targetChecksum" in item ? `${item.targetChecksum} ${item.cardTitle}` : null),
  (item) => ("targetChecksum" in item ? item.targetChecksum : null),
];

/** The selectors, in a newer catalogue, of what was chosen in the one before and still exists. */
export function followItems(chosen: ReadonlySet<string>, before: CatalogItem[], next: CatalogItem[]): string[] {
  const followed = new Set<string>();
  let missing = before.filter(({ selectorId }) => chosen.has(selectorId));
  for (const nameOf of NAMES) {
    const free = new Map<string, string[]>();
    for (const item of next) {
      const name = nameOf(item);
      if (name === null || followed.has(item.selectorId)) continue;
      const namesakes = free.get(name) ?? [];
      free.set(name, namesakes);
      namesakes.push(item.selectorId);
    }
    missing = missing.filter((item) => {
      const selectorId = free.get(nameOf(item) ?? "")?.shift();
      if (selectorId !== undefined) followed.add(selectorId);
      return selectorId === undefined;
    });
  }
  return [...followed];
}
