import { element } from "../ui/element.ts";

/** A text for the user to take along, as it is. */
export function createReadOnlyText(text: string, rows: number, label: string): HTMLTextAreaElement {
  const field = element("textarea", { class: "input code", "aria-label": label, spellcheck: "false" });
  field.readOnly = true;
  field.rows = rows;
  field.value = text;
  return field;
}
