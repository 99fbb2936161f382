import { element } from "./element.ts";

interface CheckboxOptions {
  className?: string;
  disabled?: boolean;
}

/** A box to tick, with its words behind it. */
export function createCheckbox(
  label: string,
  isChecked: boolean,
  onChange?: (isChecked: boolean) => void,
  { className = "ai-bridge-confirmation-row", disabled = false }: CheckboxOptions = {},
): HTMLLabelElement {
  const box = createTickBox(null, isChecked, onChange);
  box.disabled = disabled;
  return element("label", { class: `confirmation ${className}` }, box, label);
}

/** The box alone, for a row that says by itself what is ticked; `label` tells it to those who don't see the row. */
export function createTickBox(
  label: string | null,
  isChecked: boolean,
  onChange?: (isChecked: boolean) => void,
): HTMLInputElement {
  const box = element("input", { type: "checkbox", class: "checkbox", "aria-label": label });
  box.checked = isChecked;
  box.addEventListener("change", () => onChange?.(box.checked));
  return box;
}
