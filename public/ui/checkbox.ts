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
  const box = element("input", { type: "checkbox", class: "checkbox" });
  box.checked = isChecked;
  box.disabled = disabled;
  box.addEventListener("change", () => onChange?.(box.checked));
  return element("label", { class: `confirmation ${className}` }, box, label);
}
