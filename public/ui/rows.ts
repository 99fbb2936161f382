import { placeChildren } from "./slots.ts";

export interface Row<Item> {
  element: HTMLElement;
  update(item: Item): void;
}

/** Gives what shows a list. A row stays, with its focus, caret and open choices, for as long as its thing does. */
export function createRows<Item>(
  list: HTMLElement,
  keyOf: (item: Item) => string,
  createRow: (item: Item) => Row<Item>,
): (items: Item[]) => void {
  let rows = new Map<string, Row<Item>>();
  return (items) => {
    const before = rows;
    rows = new Map();
    for (const item of items) {
      const row = before.get(keyOf(item)) ?? createRow(item);
      row.update(item);
      rows.set(keyOf(item), row);
    }
    placeChildren(
      list,
      Array.from(rows.values(), ({ element }) => element),
    );
  };
}
