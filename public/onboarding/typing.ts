const QUIET_MS = 5000;
const FIELDS = "input, select, textarea, [contenteditable]";

let lastTyped = Number.NEGATIVE_INFINITY;
const note = (event: Event) => {
  const isInField = event.target instanceof Element && event.target.closest(FIELDS) !== null;
  // Tab only goes through the fields: to have the focus is not to type.
  if (isInField && (event as KeyboardEvent).key !== "Tab") lastTyped = performance.now();
};
for (const type of ["keydown", "input", "change"]) window.addEventListener(type, note, { capture: true });

/** Whoever has just typed goes on: what takes the focus now would swallow the words. */
export function isTyping(): boolean {
  return performance.now() - lastTyped < QUIET_MS;
}
