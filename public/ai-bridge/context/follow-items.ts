import type { CatalogItem } from "./groups.ts";

/** The selectors, in a newer catalogue, of what was chosen in the one before and still exists. */
export function followItems(chosen: ReadonlySet<string>, before: CatalogItem[], next: CatalogItem[]): string[] {
  const selectors = new Map(nameItems(next));
  return nameItems(before).flatMap(([name, selectorId]) => (chosen.has(selectorId) && selectors.get(name)) || []);
}

/** A link's selector changes with its place on the card, so it goes by what it is; equal ones are counted. */
function nameItems(items: CatalogItem[]): [name: string, selectorId: string][] {
  const counts = new Map<string, number>();
  return items.map((item) => {
    if (!("label" in item)) return [item.selectorId, item.selectorId];
    const card = "cardId" in item ? item.cardId : item.cardTitle;
    const name = JSON.stringify([card, item.label, item.displayUrl]);
    const count = (counts.get(name) ?? 0) + 1;
    counts.set(name, count);
    return [`${name} ${count}`, item.selectorId];
  });
}
