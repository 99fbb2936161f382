import { element } from "./element.ts";
import { openKeyLayer } from "./key-layers.ts";

export interface Drag {
  /** How many pixels the pointer travels before the press becomes a drag. */
  distance: number;
  /** Gives the picture that follows the pointer, or null while it must not begin: the next move asks again. */
  begin(): HTMLElement | null;
  /** The pointer has moved, or the page under it. */
  move(x: number, y: number): void;
  /** Scrolls what lies under the pointer, once a frame; without it the page scrolls. */
  scroll?(x: number, y: number): void;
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
  const closeKeyLayer = openKeyLayer(({ key }) => {
    if (key === "Escape") end(false);
    return key === "Escape";
  });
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
    const picture = drag.begin();
    if (!picture) return;
    press.preview = element("div", { class: "drag-preview", "aria-hidden": true }, picture);
    press.preview.inert = true;
    document.body.append(press.preview);
    capturePointer(press.preview, pointerId);
    // Whatever scrolls: the page or a box in it, by the wheel or by the drag itself.
    window.addEventListener("scroll", update, { capture: true, signal: listeners.signal });
    requestAnimationFrame(scroll);
  }

  function update(): void {
    drag.move(pointer.x, pointer.y);
    if (press.preview) press.preview.style.translate = `${pointer.x}px ${pointer.y}px`;
  }

  function scroll(): void {
    if (listeners.signal.aborted) return;
    if (drag.scroll) drag.scroll(pointer.x, pointer.y);
    else scrollPage();
    requestAnimationFrame(scroll);
  }

  function scrollPage(): void {
    const height = window.innerHeight;
    const speed = getAutoscrollSpeed(Math.min(Math.max(pointer.y, 0), height), 0, height);
    // What is pressed near an edge can be drawn away from it without the page running along.
    if (Math.sign(speed) === Math.sign(pointer.y - startY)) window.scrollBy(0, speed);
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

/** Pixels for each frame, the more the closer the position is to the start or the end of what scrolls. */
export function getAutoscrollSpeed(position: number, start: number, end: number): number {
  const speedAt = (depth: number) => Math.ceil(MAX_SPEED * (1 - depth / EDGE));
  if (position < start || position > end) return 0;
  if (position < start + EDGE) return -speedAt(position - start);
  return position > end - EDGE ? speedAt(end - position) : 0;
}
