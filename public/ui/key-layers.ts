/** Answers true when the key was meant for this layer alone. */
export type KeyHandler = (event: KeyboardEvent) => boolean;

interface KeyLayer {
  handle: KeyHandler;
  modal: boolean;
}

const layers: KeyLayer[] = [];

/**
 * Lets something that lies over the screen (a dialog, a menu) take keys before the screen does, the newest first.
 * Under a modal layer no other layer hears anything. Returns what ends it.
 */
export function openKeyLayer(handle: KeyHandler, options: { modal?: boolean } = {}): () => void {
  const layer = { handle, modal: options.modal === true };
  layers.push(layer);
  return () => {
    const index = layers.indexOf(layer);
    if (index >= 0) layers.splice(index, 1);
  };
}

// One listener for all layers, ahead of every other: a stopped event would still reach listeners beside it.
window.addEventListener(
  "keydown",
  (event) => {
    const isHeld = isOneAct(event) && event.repeat;
    if (isHeld) event.preventDefault();
    if (!event.isComposing && (isHeld || isTaken(event))) event.stopImmediatePropagation();
  },
  { capture: true },
);

/**
 * One press does one thing, however long it is held: Escape closes one layer, not the whole stack and then the screen
 * below; Enter makes one workspace, and does not answer the question that it has opened. In a longer text it makes lines.
 */
function isOneAct({ key, target }: KeyboardEvent): boolean {
  const isInText = target instanceof HTMLTextAreaElement || (target instanceof HTMLElement && target.isContentEditable);
  return key === "Escape" || (key === "Enter" && !isInText);
}

function isTaken(event: KeyboardEvent): boolean {
  for (const layer of layers.toReversed()) {
    if (layer.handle(event)) return true;
    if (layer.modal) return false;
  }
  return false;
}
