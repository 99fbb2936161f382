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

/** Where the key that is down was pressed. */
let pressedAt: EventTarget | null = null;

// One listener for all layers, ahead of every other: a stopped event would still reach listeners beside it.
window.addEventListener(
  "keydown",
  (event) => {
    if (!event.repeat) pressedAt = event.target;
    const isSpent = event.repeat && (isOneAct(event) || (isTyped(event) && event.target !== pressedAt));
    if (isSpent) event.preventDefault();
    if (!event.isComposing && (isSpent || isTaken(event))) event.stopImmediatePropagation();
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

/** A held letter or blank goes on where it began: the blank that has opened a task types none into its title. */
function isTyped({ key }: KeyboardEvent): boolean {
  return key.length === 1;
}

function isTaken(event: KeyboardEvent): boolean {
  for (const layer of layers.toReversed()) {
    if (layer.handle(event)) return true;
    if (layer.modal) return false;
  }
  return false;
}
