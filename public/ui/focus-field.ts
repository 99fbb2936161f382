/** Lets a field take the focus, all its text selected, once it is on the page: before the next key is heard. */
export function focusField(field: HTMLInputElement | HTMLTextAreaElement | null): void {
  queueMicrotask(() => {
    // After a redraw the caret is back already, in the middle of what is being typed.
    if (!field || document.activeElement === field) return;
    field.focus();
    field.select();
  });
}
