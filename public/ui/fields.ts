import { type Child, element, setAttributes } from "./element.ts";

/** A control under its caption. */
export function createField(caption: string, control: HTMLElement, ...hint: Child[]): HTMLElement {
  return element(
    "label",
    { class: "field" },
    element("span", { class: "field-label" }, caption),
    control,
    hint.length > 0 && element("span", { class: "field-hint" }, ...hint),
  );
}

/** Enter finishes what is typed into a field, Escape gives it up. A word that is being composed needs both for itself. */
export function listenForEnd(field: HTMLInputElement, finish: () => void, giveUp: () => void): void {
  const ends: Record<string, () => void> = { Enter: finish, Escape: giveUp };
  field.addEventListener("keydown", (event) => {
    const end = !event.isComposing && ends[event.key];
    if (!end) return;
    event.preventDefault();
    end();
  });
}

/** Tells a field whose content is refused from the others, for the eye and for the ear. */
export function markInvalid(field: HTMLElement, isInvalid: boolean): void {
  field.classList.toggle("input-invalid", isInvalid);
  setAttributes(field, { "aria-invalid": isInvalid || null });
}
