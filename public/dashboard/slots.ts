import { keepPlace } from "./keep-place.ts";
import { dashboard } from "./state.ts";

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
  const texts = slots.map((slot) => JSON.stringify(slot.data));
  const drawn = [...(drawnSlots.get(parent) ?? [])];
  const isShown = ([key, slot]: [string, DrawnSlot], index: number) =>
    key === slots[index]?.key && slot.data === texts[index];
  if (drawn.length === slots.length && drawn.every(isShown)) return;

  beforeChange?.();
  const before = drawnSlots.get(parent);
  const now = new Map<string, DrawnSlot>();
  const keptPlaces: (() => void)[] = [];
  for (const [index, { key, draw }] of slots.entries()) {
    const data = texts[index] ?? "";
    const previous = before?.get(key);
    if (previous?.data === data) {
      now.set(key, previous);
      continue;
    }
    const restorePlace = previous && keepPlace(previous.element);
    const element = draw(previous?.element);
    if (restorePlace) keptPlaces.push(() => restorePlace(element));
    now.set(key, { data, element });
  }
  drawnSlots.set(parent, now);
  placeChildren(
    parent,
    [...now.values()].map(({ element }) => element),
  );
  for (const restorePlace of keptPlaces) restorePlace();
}

/** Makes the elements the content of their parent. Those that stand there already are not touched. */
export function placeChildren(parent: Element, children: (HTMLElement | false)[]): void {
  const elements = children.filter((child) => child !== false);
  dashboard.isDrawing = true;
  for (const child of [...parent.children]) {
    if (!elements.includes(child as HTMLElement)) child.remove();
  }
  elements.forEach((element, index) => {
    if (parent.children[index] !== element) parent.insertBefore(element, parent.children[index] ?? null);
  });
  dashboard.isDrawing = false;
}
