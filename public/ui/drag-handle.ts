import { createIconButton } from "./buttons.ts";

export interface DragHandleOptions {
  glyph: string;
  label: string;
  /** Pressed with the main button or the first finger. */
  press(event: PointerEvent, handle: HTMLButtonElement): void;
  /** What each arrow key does: the way of the keyboard to move the same thing. */
  keys: Record<string, () => void>;
}

/** The handle by which a link or a card is dragged, or moved with the arrow keys. */
export function createHandle({ glyph, label, press, keys }: DragHandleOptions): HTMLButtonElement {
  const handle = createIconButton(glyph, label, "drag-handle");
  handle.setAttribute("aria-grabbed", "false");
  handle.setAttribute("aria-keyshortcuts", Object.keys(keys).join(" "));
  handle.addEventListener("pointerdown", (event) => {
    if (event.isPrimary && event.button === 0) press(event, handle);
  });
  handle.addEventListener("keydown", (event) => {
    const move = keys[event.key];
    if (!move) return;
    event.preventDefault();
    move();
  });
  return handle;
}

/** After a move by key the focus stays on the handle, which is drawn anew at another place. */
export function followHandle(selector: string): void {
  const handle = document.querySelector<HTMLElement>(`${selector} .drag-handle`);
  handle?.focus({ preventScroll: true });
  handle?.scrollIntoView({ block: "nearest" });
}
