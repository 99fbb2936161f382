import { element } from "../../ui/element.ts";
import { listenForEnd } from "../../ui/fields.ts";
import type { TextEditorOptions } from "./edited-text.ts";

/**
 * A title edited where it stands. Enter and leaving the field save, Escape discards; whichever comes first counts. One
 * that was refused waits for the user's word: another window may have given it a name that would be replaced.
 */
export function createInlineInput(
  placeholder: string,
  { value, typed, save, discard }: TextEditorOptions,
): HTMLInputElement {
  const input = element("input", { class: "inline-block-input", value, placeholder, "aria-label": placeholder });
  input.value = typed;
  let isClosed = false;
  const close = (finish: () => void) => {
    if (isClosed) return;
    isClosed = true;
    finish();
  };
  const finish = () => close(() => save(input.value));
  listenForEnd(input, finish, () => close(discard));
  const wasRefused = typed !== value;
  input.addEventListener("blur", ({ relatedTarget }) => {
    const isInterrupted = relatedTarget instanceof Element && relatedTarget.closest(".dialog-layer") !== null;
    if (wasRefused || isInterrupted) return; // the dialog gives the focus back
    // So does a redraw, unless the input has gone, and another window, from which a name may be copied.
    queueMicrotask(() => input.isConnected && document.activeElement !== input && finish());
  });
  return input;
}
