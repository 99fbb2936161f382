/**
 * Lets the user go on where they were when an element is replaced by a newer drawing of the same thing. Called before
 * that is drawn, as it may take over parts of the old one, such as an open form; the returned operation follows once the
 * new element has taken its place.
 */
export function keepPlace(previous: HTMLElement): (next: HTMLElement) => void {
  const focused = previous.contains(document.activeElement) ? (document.activeElement as HTMLElement) : null;
  const fields = [...previous.querySelectorAll<Field>("input, textarea")];
  const typed = fields.filter(isTyped);
  const start = isField(focused) ? focused.selectionStart : null;
  const end = isField(focused) ? focused.selectionEnd : null;
  const opened = [...previous.querySelectorAll<HTMLElement>("details[open] > summary")];

  return (next) => {
    for (const field of typed) {
      const counterpart = field.isConnected ? null : findCounterpart(field, next);
      // A field that was there before, or comes back from elsewhere, has a text of its own.
      if (!isField(counterpart) || fields.includes(counterpart) || isTyped(counterpart)) continue;
      counterpart.value = field.value;
      counterpart.dispatchEvent(new Event("input", { bubbles: true }));
    }

    for (const summary of opened) findCounterpart(summary, next)?.closest("details")?.setAttribute("open", "");

    const isFocusTaken = document.activeElement !== null && document.activeElement !== document.body;
    if (!focused || isFocusTaken) return;
    const counterpart = focused.isConnected
      ? focused // perhaps elsewhere by now
      : (findCounterpart(focused, next) ?? findSuccessor(focused, next));
    counterpart?.focus({ preventScroll: true });
    if (start !== null && isField(counterpart)) counterpart.setSelectionRange(start, end);
  };
}

type Field = HTMLInputElement | HTMLTextAreaElement;

function isField(control: Element | null | undefined): control is Field {
  return control instanceof HTMLInputElement || control instanceof HTMLTextAreaElement;
}

function isTyped(field: Field): boolean {
  return field.value !== field.defaultValue;
}

/** The control itself, or the one that says the same; rows of equal controls are told apart by their `data-row`. */
function findCounterpart(control: HTMLElement, next: HTMLElement): HTMLElement | undefined {
  const wanted = describe(control);
  return [...next.querySelectorAll<HTMLElement>(control.tagName)].find((candidate) => describe(candidate) === wanted);
}

/** What goes when it has done its work names in `data-successor` the button that it leaves the focus to. */
function findSuccessor(control: Element, next: HTMLElement): HTMLElement | undefined {
  const words = control.closest<HTMLElement>("[data-successor]")?.dataset.successor;
  if (words === undefined) return undefined;
  const wanted = describe(control, words);
  return [...next.querySelectorAll("button")].find((candidate) => describe(candidate) === wanted);
}

function describe(control: Element, words = wordsOf(control)): string {
  return `${control.closest<HTMLElement>("[data-row]")?.dataset.row ?? ""} ${words}`;
}

function wordsOf(control: Element): string {
  return control.getAttribute("aria-label") ?? control.getAttribute("placeholder") ?? control.textContent;
}
