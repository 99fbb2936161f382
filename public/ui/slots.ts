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
  const now = new Map<string, DrawnSlot>();
  const keptPlaces: (() => void)[] = [];
  for (const { key, data, draw } of wanted) {
    const shown = before.get(key);
    if (shown?.data === data) {
      now.set(key, shown);
      continue;
    }
    const restorePlace = shown && keepPlace(shown.element);
    const element = draw(shown?.element);
    if (restorePlace) keptPlaces.push(() => restorePlace(element));
    now.set(key, { data, element });
  }
  drawnSlots.set(parent, now);
  placeChildren(
    parent,
    Array.from(now.values(), ({ element }) => element),
  );
  for (const restorePlace of keptPlaces) restorePlace();
}

/** Makes the elements the content of their parent. Those that stand there already are not touched. */
export function placeChildren(parent: Element, children: (HTMLElement | false)[]): void {
  const elements = children.filter((child) => child !== false);
  for (const child of [...parent.children]) {
    if (!elements.includes(child as HTMLElement)) child.remove();
  }
  elements.forEach((element, index) => {
    if (parent.children[index] !== element) parent.insertBefore(element, parent.children[index] ?? null);
  });
}
