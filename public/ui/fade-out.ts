/** Hides an element as its style says, and removes it when it has faded. */
export async function fadeOut(element: HTMLElement): Promise<void> {
  element.classList.add("is-hidden");
  await Promise.allSettled(element.getAnimations().map((animation) => animation.finished));
  element.remove();
}
