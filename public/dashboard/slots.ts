import { keepPlace } from "./keep-place.ts";
import { dashboard } from "./state.ts";

export interface Slot {
  /** Tells which thing is shown, wherever it stands among the others. */
  key: string;
  /** All that the element shows: it is drawn anew when this is no longer equal. */
  data: unknown;
  draw(): HTMLElement;
}

interface DrawnSlot {
  data: string;
  element: HTMLElement;
}

const drawnSlots = new WeakMap<Element, Map<string, DrawnSlot>>();

/** Makes the slots' elements the content of the page's element with that id, and leaves alone what is there already. */
export function drawSlots(parentId: string, slots: Slot[]): void {
  const parent = document.getElementById(parentId);
  if (!parent) return;
  const before = drawnSlots.get(parent) ?? new Map<string, DrawnSlot>();
  const now = new Map<string, DrawnSlot>();
  const keptPlaces: (() => void)[] = [];
  for (const { key, data, draw } of slots) {
    const text = JSON.stringify(data);
    const drawn = before.get(key);
    if (drawn?.data === text) {
      now.set(key, drawn);
      continue;
    }
    const element = draw();
    now.set(key, { data: text, element });
    if (drawn) keptPlaces.push(keepPlace(drawn.element, element));
  }
  placeChildren(
    parent,
    [...now.values()].map(({ element }) => element),
  );
  for (const restorePlace of keptPlaces) restorePlace();
  drawnSlots.set(parent, now);
}

/** Draws everything in it anew next time, for whoever has rearranged the elements by hand. */
export function forgetDrawnSlots(parentId: string): void {
  const parent = document.getElementById(parentId);
  if (parent) drawnSlots.delete(parent);
}

function placeChildren(parent: Element, elements: HTMLElement[]): void {
  dashboard.isDrawing = true;
  for (const child of [...parent.children]) {
    if (!elements.includes(child as HTMLElement)) child.remove();
  }
  elements.forEach((element, index) => {
    if (parent.children[index] !== element) parent.insertBefore(element, parent.children[index] ?? null);
  });
  dashboard.isDrawing = false;
}
