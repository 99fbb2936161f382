const places = new Set<() => boolean>();

/**
 * The browser asks before the page is closed or reloaded for as long as one of these places holds something typed that
 * isn't saved. Returns what ends it.
 */
export function askBeforeLeaving(holdsUnsavedInput: () => boolean): () => void {
  places.add(holdsUnsavedInput);
  return () => {
    places.delete(holdsUnsavedInput);
  };
}

window.addEventListener("beforeunload", (event) => {
  if ([...places].some((holdsUnsavedInput) => holdsUnsavedInput())) event.preventDefault();
});
