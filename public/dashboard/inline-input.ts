import { element } from "../ui/element.ts";
import { focusField, listenForEnd } from "../ui/fields.ts";
import { dashboard } from "./state.ts";

export interface InlineInputOptions {
  value: string;
  placeholder: string;
  save(text: string): void;
  discard(): void;
}

/** A title edited where it stands. Enter and leaving the field save, Escape discards; whichever comes first counts. */
export function createInlineInput({ value, placeholder, save, discard }: InlineInputOptions): HTMLInputElement {
  const input = element("input", { class: "inline-block-input", value, placeholder, "aria-label": placeholder });
  let isClosed = false;
  const close = (finish: () => void) => {
    if (isClosed) return;
    isClosed = true;
    finish();
  };
  const finish = () => close(() => save(input.value));
  listenForEnd(input, finish, () => close(discard));
  input.addEventListener("blur", () => {
    if (dashboard.isCancellingEditMode) return;
    queueMicrotask(() => {
      // A redraw that takes the input from the page takes away its focus too.
      if (input.isConnected) finish();
    });
  });
  focusField(input);
  return input;
}
