/** How a tour finds the elements that its steps point at. */

import type { TourDefinition, TourStep } from "./registry.ts";

/** On the page, and not inside anything marked hidden. */
export function isShown(element: Element): boolean {
  return element.isConnected && !element.closest("[hidden]");
}

/** What is only scrolled away counts as visible. */
export function isElementVisible(element: Element | null | undefined): element is HTMLElement {
  if (!element || !isShown(element)) return false;
  const { display, visibility } = getComputedStyle(element);
  return display !== "none" && visibility !== "hidden";
}

/** The part of the page that a tour is about: an element, the first one of a selector, or else everything. */
export function resolveRoot(candidate: HTMLElement | string | null | undefined): HTMLElement | null {
  if (typeof candidate === "string") return document.querySelector<HTMLElement>(candidate);
  return candidate ?? document.documentElement;
}

/** The element that a step points at, as long as it is to be seen. */
export function resolveTarget({ target }: TourStep, root: HTMLElement): HTMLElement | null {
  try {
    const found = typeof target === "string" ? root.querySelector(target) : target(root, document);
    return isElementVisible(found) ? found : null;
  } catch {
    return null; // no selector, or a search that failed: there is nothing to point at
  }
}

/** The first step from there on that can be shown. The search ends at a step that must not be passed over. */
export function findAvailableStep({ steps }: TourDefinition, root: HTMLElement, startIndex: number, direction: 1 | -1) {
  for (let index = startIndex; ; index += direction) {
    const step = steps[index];
    if (!step) return null;
    if (resolveTarget(step, root)) return { index, step };
    if (!step.optional) return null;
  }
}
