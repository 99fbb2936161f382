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
