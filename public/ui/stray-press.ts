/**
 * The second press of a double click was meant for what the first one has met. What has come into its place since, such as
 * a screen, a dialog or the next row, neither hears it nor takes the focus.
 */
export function ignoreStrayPresses(root: HTMLElement): void {
  let pressed: Element | null = null;
  let isStray = false;
  root.addEventListener(
    "mousedown",
    (event) => {
      const target = event.target as Element;
      const control = target.closest("button, a, input, textarea, label, [role='button']") ?? target;
      isStray = event.detail > 1 && control !== pressed;
      pressed = control;
      if (isStray) event.preventDefault();
    },
    { capture: true },
  );
  root.addEventListener(
    "click",
    (event) => {
      if (!isStray || event.detail < 2) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    { capture: true },
  );
}
