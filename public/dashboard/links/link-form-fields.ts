import { element } from "../../ui/element.ts";
import { readType } from "./link-type-picker.ts";
import { generateLinkLabel, LINK_TYPES } from "./link-types.ts";

export interface LinkFormField {
  element: HTMLElement;
  label: HTMLElement;
  hint: HTMLElement;
}

let fieldCount = 0;

/** An input between its label and a hint; `controls` is what stands on its line, when that is more than the input. */
export function createLinkFormField(
  labelText: string,
  input: HTMLInputElement,
  hintText: string,
  controls: HTMLElement = input,
): LinkFormField {
  fieldCount += 1;
  input.id = `linkFormInput${fieldCount}`;
  const label = element("label", { class: "field-label", for: input.id }, labelText);
  const hint = element("span", { class: "field-hint", id: `linkFormHint${fieldCount}` }, hintText);
  input.setAttribute("aria-describedby", hint.id);
  return { element: element("div", { class: "field" }, label, controls, hint), label, hint };
}

/** Keeps label, placeholder and hint of the value in step with the type. */
export function connectTypeHints(
  typeSelect: HTMLSelectElement,
  valueInput: HTMLInputElement,
  { label, hint }: LinkFormField,
): void {
  const update = () => {
    const type = LINK_TYPES[readType(typeSelect)];
    label.textContent = type.valueLabel;
    valueInput.placeholder = type.placeholder;
    hint.textContent = type.hint;
  };
  typeSelect.addEventListener("change", update);
  update();
}

/** Proposes a label for what is being typed, until the user writes one; an emptied label brings the proposals back. */
export function connectAutoLinkLabel(
  labelInput: HTMLInputElement,
  typeSelect: HTMLSelectElement,
  valueInput: HTMLInputElement,
): void {
  let isOwnLabel = labelInput.value.trim() !== "";
  const propose = () => {
    const proposal = isOwnLabel ? "" : generateLinkLabel(typeSelect.value, valueInput.value);
    if (proposal === "") return;
    labelInput.value = proposal;
    labelInput.dispatchEvent(new Event("input"));
    isOwnLabel = false;
  };
  labelInput.addEventListener("input", () => {
    isOwnLabel = labelInput.value.trim() !== "";
  });
  typeSelect.addEventListener("change", propose);
  valueInput.addEventListener("input", propose);
  propose();
}
