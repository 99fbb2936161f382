import { element } from "./element.ts";
import { openKeyLayer } from "./key-layers.ts";

export interface Drag {
  /** How many pixels the pointer travels before the press becomes a drag. */
  distance: number;
  /** Gives the picture that follows the pointer. */
  begin(): HTMLElement;
  /** The pointer has moved, or the page under it. */
  move(x: number, y: number): void;
  /** Follows on `begin`, however the drag ends. */
  end(isDropped: boolean): void;
}

interface Press {
  /** There as soon as the press has become a drag. */
  preview: HTMLElement | null;
  end(isDropped: boolean): void;
}

let ongoing: Press | null = null;

/** True from the press on a handle until the pointer is released. */
export function isDragging(): boolean {
  return ongoing !== null;
}

/** Breaks off the drag that is under way, if there is one. */
export function cancelDrag(): void {
  if (ongoing?.preview) ongoing.end(false);
}

/** Follows the pointer that pressed a handle, until it is released. */
export function startDrag(event: PointerEvent, handle: HTMLElement, drag: Drag): void {
  ongoing?.end(false);
  const { pointerId, clientX: startX, clientY: startY } = event;
  const pointer = { x: startX, y: startY };
  const listeners = new AbortController();
  const press: Press = { preview: null, end };
  let closeKeyLayer = () => {};
  ongoing = press;

  listen("pointermove", (move) => {
    pointer.x = move.clientX;
    pointer.y = move.clientY;
    if (!press.preview && Math.hypot(pointer.x - startX, pointer.y - startY) >= drag.distance) begin();
    if (press.preview) update();
  });
  listen("pointerup", () => end(true));
  listen("pointercancel", () => end(false));
  capturePointer(handle, pointerId);

  function listen(type: "pointermove" | "pointerup" | "pointercancel", react: (event: PointerEvent) => void): void {
    const options = { capture: true, signal: listeners.signal };
    window.addEventListener(type, (event) => event.pointerId === pointerId && react(event), options);
  }

  function begin(): void {
    if (!handle.checkVisibility()) {
      end(false); // a redraw has taken it away since it was pressed
      return;
    }
    press.preview = element("div", { class: "drag-preview", "aria-hidden": true }, drag.begin());
    press.preview.inert = true;
    document.body.append(press.preview);
    capturePointer(press.preview, pointerId);
    window.addEventListener("scroll", update, { signal: listeners.signal });
    closeKeyLayer = openKeyLayer(({ key }) => {
      if (key === "Escape") end(false);
      return key === "Escape";
    });
    requestAnimationFrame(scrollPage);
  }

  function update(): void {
    drag.move(pointer.x, pointer.y);
    if (press.preview) press.preview.style.translate = `${pointer.x}px ${pointer.y}px`;
  }

  function scrollPage(): void {
    if (listeners.signal.aborted) return;
    const speed = getScrollSpeed(pointer.y, window.innerHeight);
    // What is pressed near an edge can be drawn away from it without the page running along.
    if (Math.sign(speed) === Math.sign(pointer.y - startY)) window.scrollBy(0, speed);
    requestAnimationFrame(scrollPage);
  }

  function end(isDropped: boolean): void {
    if (listeners.signal.aborted) return;
    listeners.abort();
    ongoing = null;
    closeKeyLayer();
    press.preview?.remove();
    if (press.preview) drag.end(isDropped);
  }
}

/**
 * Lets the pointer be followed outside the window, under the cursor of the element that captures it. During the drag that
 * is the preview: the handle may move on the page, and loses the pointer then.
 */
function capturePointer(element: HTMLElement, pointerId: number): void {
  try {
    element.setPointerCapture(pointerId);
  } catch {
    // The pointer has gone already; inside the window everything works without it.
  }
}

const EDGE = 56;
const MAX_SPEED = 18;

/** Pixels for each frame, the more the closer the pointer is to the upper or lower edge. */
function getScrollSpeed(position: number, end: number): number {
  const speedAt = (depth: number) => Math.ceil(MAX_SPEED * (1 - Math.max(depth, 0) / EDGE));
  if (position < EDGE) return -speedAt(position);
  if (position > end - EDGE) return speedAt(end - position);
  return 0;
}
