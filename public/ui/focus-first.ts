/** Moves the focus to what the first fitting selector finds, and brings it into view. */
export function focusFirst(root: HTMLElement | null, selectors: string[]): boolean {
  for (const selector of selectors) {
    const found = root?.querySelector<HTMLElement>(selector);
    found?.focus();
    if (found && document.activeElement === found) return true;
  }
  return false;
}
