/** The page's screens: one of them is shown at a time, or none. */

import { focusLater } from "./focus-later.ts";
import { lockScrolling } from "./scroll-lock.ts";

export type ScreenId = "dashboardScreen" | "tasksScreen" | "aiBridgeScreen" | "recoveryScreen";

export interface ShownScreen {
  /** The screen is as high as the window and scrolls inside itself. */
  fillsWindow?: boolean;
  /** Hears an Escape that nothing on the screen and no layer over it has taken. */
  onEscape?(event: KeyboardEvent): void;
  /** The screen is no longer shown, whoever put another in its place. */
  onHide?(): void;
  /** Where the focus goes when the screen is closed: a redraw may have replaced the element that opened it. */
  returnFocus?(): HTMLElement | null | undefined;
}

let shown: (ShownScreen & { id: ScreenId; unlockScrolling?: () => void }) | null = null;
const scrollPositions = new Map<ScreenId, number>();
const preparations: { id: ScreenId; prepare: () => void }[] = [];

export function screenElement(id: ScreenId): HTMLElement {
  const element = document.getElementById(id);
  if (!element) throw new Error(`The page has no ${id}.`);
  return element;
}

export function isScreenShown(id: ScreenId): boolean {
  return shown?.id === id;
}

/** Lets a screen that is not drawn while it is hidden catch up each time before it is seen. */
export function prepareScreen(id: ScreenId, prepare: () => void): void {
  preparations.push({ id, prepare });
}

/** Shows a screen in place of the one that is there, where it was scrolled to when it was left. */
export function showScreen(id: ScreenId, options: ShownScreen = {}): void {
  const isNew = shown?.id !== id;
  if (isNew) hideScreen();
  shown?.unlockScrolling?.();
  shown = { ...options, id };
  if (options.fillsWindow) shown.unlockScrolling = lockScrolling();
  if (isNew) for (const preparation of preparations) if (preparation.id === id) preparation.prepare();
  screenElement(id).hidden = false;
  if (isNew) window.scrollTo(0, scrollPositions.get(id) ?? 0);
}

/** Hides the screen that is shown, or only the named one. */
export function hideScreen(id: ScreenId | undefined = shown?.id): void {
  if (!shown || shown.id !== id) return;
  scrollPositions.set(id, window.scrollY);
  const { unlockScrolling, onHide } = shown;
  shown = null;
  unlockScrolling?.();
  screenElement(id).hidden = true;
  onHide?.();
}

/**
 * Leaves a screen for the one that it was opened from, or for none. Settles in the next frame, when the focus is back
 * where the user came from.
 */
export async function closeScreen(id: ScreenId, next: ScreenId | null): Promise<void> {
  const returnFocus = isScreenShown(id) ? shown?.returnFocus : undefined;
  hideScreen(id);
  if (next) showScreen(next);
  await focusLater(() => returnFocus?.());
}

document.addEventListener("keydown", (event) => {
  if (event.key === "Escape" && !event.defaultPrevented && !event.isComposing) shown?.onEscape?.(event);
});
