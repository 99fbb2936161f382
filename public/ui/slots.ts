import { keepPlace } from "./keep-place.ts";

export interface Slot {
  /** Tells which thing is shown, wherever it stands among the others. */
  key: string;
  /** All that the element shows: it is drawn anew when this is no longer equal. */
  data: unknown;
  /** Gives a new element or, brought up to date, the one that has shown the same thing until now. */
  draw(shown?: HTMLElement): HTMLElement;
}

interface DrawnSlot {
  data: string;
  element: HTMLElement;
}

const drawnSlots = new WeakMap<Element, Map<string, DrawnSlot>>();

/**
 * Makes the slots' elements the content of the page's element with that id, and leaves alone what is there already.
 * `beforeChange` is called only when something has to be replaced or moved.
 */
export function drawSlots(parentId: string, slots: Slot[], beforeChange?: () => void): void {
  const parent = document.getElementById(parentId);
  if (!parent) return;
  const wanted = slots.map((slot) => ({ ...slot, data: JSON.stringify(slot.data) }));
  const before = drawnSlots.get(parent) ?? new Map<string, DrawnSlot>();
  const keys = [...before.keys()];
  const isShown = wanted.every(({ key, data }, index) => key === keys[index] && data === before.get(key)?.data);
  if (isShown && keys.length === wanted.length) return;

  beforeChange?.();
  // For all of them first: what one draws may be taken over from another, such as a form whose thing has moved.
  const keptPlaces = wanted.flatMap(({ key, data }) => {
    const shown = before.get(key);
    return shown && shown.data !== data ? [{ key, restore: keepPlace(shown.element) }] : [];
  });
  const now = new Map<string, DrawnSlot>();
  for (const { key, data, draw } of wanted) {
    const shown = before.get(key);
    now.set(key, shown?.data === data ? shown : { data, element: draw(shown?.element) });
  }
  drawnSlots.set(parent, now);
  placeChildren(
    parent,
    Array.from(now.values(), ({ element }) => element),
  );
  for (const { key, restore } of keptPlaces) restore(now.get(key)?.element as HTMLElement);
}

/**
 * Makes the elements the content of their parent. Only those are moved that changed their place among the others: an
 * element that is put in anew loses its scroll position, and costs its whole layout.
 */
export function placeChildren(parent: Element, children: (HTMLElement | false)[]): void {
  const elements = children.filter((child) => child !== false);
  const wanted = new Set<Element>(elements);
  const places = new Map<Element, number>();
  for (const child of [...parent.children]) {
    if (wanted.has(child)) places.set(child, places.size);
    else child.remove();
  }
  const staying = findLongestRise(elements.map((element) => places.get(element) ?? -1));
  let next: Element | null = null;
  for (let index = elements.length - 1; index >= 0; index -= 1) {
    const element = elements[index] as HTMLElement;
    if (!staying.has(index)) parent.insertBefore(element, next);
    next = element;
  }
}

/** The positions of the longest series of numbers that rise from left to right; numbers below 0 don't count. */
function findLongestRise(numbers: number[]): Set<number> {
  /** By length less one, where the series of that length that ends lowest has its end. */
  const ends: number[] = [];
  const previous: (number | undefined)[] = [];
  numbers.forEach((number, index) => {
    if (number < 0) return;
    let low = 0;
    let high = ends.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((numbers[ends[middle] as number] as number) < number) low = middle + 1;
      else high = middle;
    }
    previous[index] = ends[low - 1];
    ends[low] = index;
  });
  const rise = new Set<number>();
  for (let index = ends.at(-1); index !== undefined; index = previous[index]) rise.add(index);
  return rise;
}
