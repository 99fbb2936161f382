let isPressed = false;
let waiting: (() => void)[] = [];

window.addEventListener("pointerdown", ({ button }) => press(button), { capture: true });
window.addEventListener("pointerup", release, { capture: true });
window.addEventListener("pointercancel", release, { capture: true });

/** Settles at once, or when the pointer's pressed button is let go and the click that follows has been heard. */
export function whenReleased(): Promise<void> {
  return isPressed ? new Promise((resolve) => waiting.push(resolve)) : Promise.resolve();
}

function press(button: number): void {
  if (button === 0) isPressed = true;
}

function release(): void {
  isPressed = false;
  setTimeout(() => {
    for (const resolve of waiting) resolve();
    waiting = [];
  });
}

const CONTROLS = "a, button, input, label, select, summary, textarea, [contenteditable], [tabindex]";
/** What the first press of a click, a double click or a triple one has met. */
let pressed: Element | null = null;
let isAstray = false;
let lastPress = 0;
/** Browsers count clicks up to half a second apart, which is how fast one ticks off a list. */
const DOUBLE_CLICK_MS = 300;

/**
 * Whoever clicks twice means the thing that was there at first. Something else may stand in its place by now: a form, a
 * question, the next row of a list. That hears nothing of the second press, unless it is the like of the first thing and
 * the press comes slowly enough to be meant for it.
 */
window.addEventListener(
  "mousedown",
  (event) => {
    const control = (event.target as Element).closest(CONTROLS);
    const isNext = control?.className === pressed?.className && event.timeStamp - lastPress >= DOUBLE_CLICK_MS;
    // Who goes on means each press.
    isAstray = event.detail === 2 && pressed !== null && control !== pressed && !isNext;
    lastPress = event.timeStamp;
    if (isAstray) drop(event);
    else pressed = control;
  },
  { capture: true },
);

window.addEventListener("click", (event) => isAstray && event.detail > 1 && drop(event), { capture: true });

function drop(event: MouseEvent): void {
  event.preventDefault(); // the focus stays as well
  event.stopImmediatePropagation();
}
