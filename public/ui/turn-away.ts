/** Tells when the user presses or focuses something beside these elements. Returns what ends it. */
export function watchTurnAway(elements: HTMLElement[], onTurnAway: () => void): () => void {
  const listeners = new AbortController();
  const { signal } = listeners;
  const listen = ({ target }: Event) => {
    if (!elements.some((element) => element.contains(target as Node))) onTurnAway();
  };
  document.addEventListener("pointerdown", listen, { capture: true, signal });
  document.addEventListener("focusin", listen, { signal });
  return () => listeners.abort();
}
