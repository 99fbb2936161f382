let calls = 0;

/**
 * Moves the focus in the next frame, when what should have it is drawn. Whoever has gone on elsewhere by then stays
 * there, and of several calls the newest counts.
 */
export async function focusLater(find: () => Element | null | undefined): Promise<void> {
  const before = document.activeElement;
  calls += 1;
  const call = calls;
  await new Promise(requestAnimationFrame);
  const { activeElement } = document;
  const hasGoneOn = activeElement !== before && activeElement !== document.body;
  if (call === calls && !hasGoneOn) (find() as HTMLElement | null | undefined)?.focus({ preventScroll: true });
}
