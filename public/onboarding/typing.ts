const REST_MS = 5000;
const FIELDS = "input, select, textarea, [contenteditable]";

let lastAct = Number.NEGATIVE_INFINITY;
let lastTyped = Number.NEGATIVE_INFINITY;
let typedIn: Element | null = null;

const note = (event: Event) => {
  lastAct = performance.now();
  const field = event.target instanceof Element && event.target.closest(FIELDS);
  // Tab only goes through the fields, and so does the pointer: to have the focus is not to type.
  if (!field || /^(pointerdown|wheel)$/.test(event.type) || (event as KeyboardEvent).key === "Tab") return;
  lastTyped = lastAct;
  typedIn = field;
};
for (const type of ["keydown", "input", "change", "pointerdown", "wheel"]) {
  window.addEventListener(type, note, { capture: true, passive: true });
}

/** Whoever has just typed goes on: what takes the focus now would swallow the words. */
export function isTyping(): boolean {
  return performance.now() - lastTyped < REST_MS;
}

/** Settles when whoever has typed has left the field and does nothing else either. */
export async function whenAtRest(): Promise<void> {
  do await new Promise((resolve) => setTimeout(resolve, REST_MS));
  while (performance.now() - lastAct < REST_MS || document.activeElement === typedIn);
}
