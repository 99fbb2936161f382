import { element } from "./element.ts";
import { fadeOut } from "./fade-out.ts";
import { openKeyLayer } from "./key-layers.ts";
import { lockScrolling } from "./scroll-lock.ts";

export interface ModalOptions {
  /** The dialog itself, with its role and name. */
  dialog: HTMLElement;
  /** Escape, or a press beside the dialog. It stays open unless this closes it. */
  onDismiss(): void;
  /** Takes the focus at first; without it, the first control does. */
  initialFocus?: HTMLElement;
  /** Where the focus goes afterwards, when a redraw may have replaced the element that had it. */
  returnFocus?: () => HTMLElement | null | undefined;
}

/** Shows a dialog over the page, which waits until the returned operation closes it; that one ends when it is gone. */
export function openModal(options: ModalOptions): () => Promise<void> {
  const { dialog, onDismiss } = options;
  const layer = element("div", { class: "dialog-layer is-hidden" }, dialog);
  const opener = document.activeElement;

  // A key typed into the dialog is heard there, but not by the screen below.
  layer.addEventListener("keydown", (event) => event.stopPropagation());
  layer.addEventListener("mousedown", (event) => {
    if (event.target !== layer) return;
    event.preventDefault(); // the press would take away the focus that a closing dialog gives back
    onDismiss();
  });
  const closeKeyLayer = openKeyLayer((event) => handleKey(event, dialog, onDismiss), { modal: true });
  const unlockScrolling = lockScrolling();
  document.body.append(layer);

  let closing: Promise<void> | undefined;
  requestAnimationFrame(() => {
    if (closing) return;
    layer.classList.remove("is-hidden");
    (options.initialFocus ?? focusableIn(dialog)[0])?.focus();
  });

  return () => {
    closing ??= close();
    return closing;
  };

  async function close(): Promise<void> {
    closeKeyLayer();
    unlockScrolling();
    const fading = fadeOut(layer);
    // At once: whatever is drawn next finds the focus at its place, and keeps it there.
    const hadFocus = layer.contains(document.activeElement) || document.activeElement === document.body;
    if (hadFocus) (options.returnFocus?.() ?? (opener as HTMLElement | null))?.focus();
    await fading;
  }
}

function handleKey(event: KeyboardEvent, dialog: HTMLElement, onDismiss: () => void): boolean {
  if (event.key === "Escape") {
    event.preventDefault();
    onDismiss();
    return true;
  }
  if (event.key === "Tab") {
    keepFocusInside(event, dialog);
    return true;
  }
  return !dialog.contains(event.target as Node);
}

/** Lets Tab go round inside a dialog. */
export function keepFocusInside(event: KeyboardEvent, dialog: HTMLElement): void {
  const controls = focusableIn(dialog);
  const first = controls[0];
  const last = controls.at(-1);
  const active = document.activeElement;
  const leaves = !dialog.contains(active) || [dialog, event.shiftKey ? first : last].includes(active as HTMLElement);
  if (!leaves) return;
  event.preventDefault();
  (event.shiftKey && dialog.contains(active) ? last : first)?.focus();
}

function focusableIn(dialog: HTMLElement): HTMLElement[] {
  const controls = dialog.querySelectorAll<HTMLElement>(
    "a[href], button, input, select, textarea, summary, [contenteditable='true'], [tabindex]",
  );
  return [...controls].filter(
    (control) =>
      control.tabIndex >= 0 &&
      !control.matches(":disabled") &&
      !isPassedOver(control, dialog) &&
      control.checkVisibility({ visibilityProperty: true }),
  );
}

/** Tab stops only at the chosen one of several radio buttons. */
function isPassedOver(control: HTMLElement, dialog: HTMLElement): boolean {
  if (!(control instanceof HTMLInputElement) || control.type !== "radio" || control.checked) return false;
  return dialog.querySelector(`input[name="${CSS.escape(control.name)}"]:checked`) !== null;
}
