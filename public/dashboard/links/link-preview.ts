import { stripOuterQuotes } from "../../../model/link-text.ts";
import { element } from "../../ui/element.ts";
import { createSubstituteIcon } from "./link-icon.ts";
import { readType } from "./link-type-picker.ts";
import { generateLinkLabel, getLinkSecondaryText, LINK_TYPES } from "./link-types.ts";

/** Shows the link's button as it will look, while the link is being typed. No icon is fetched for it. */
export function createLinkFormPreview(
  labelInput: HTMLInputElement,
  typeSelect: HTMLSelectElement,
  valueInput: HTMLInputElement,
): HTMLElement {
  const preview = element("div", { class: "link-form-preview" });
  function update(): void {
    const type = readType(typeSelect);
    const value = stripOuterQuotes(valueInput.value).trim();
    const label = labelInput.value.trim() || generateLinkLabel(type, value).trim() || "Название ссылки";
    const secondaryText = getLinkSecondaryText({ type, value }) || LINK_TYPES[type].description;
    preview.replaceChildren(
      createSubstituteIcon({ type, value }),
      element("span", { class: "link-button-text" }, label),
      element("span", { class: "link-button-secondary" }, secondaryText),
    );
  }
  typeSelect.addEventListener("change", update);
  for (const input of [valueInput, labelInput]) input.addEventListener("input", update);
  update();
  return element("div", { class: "field" }, element("span", { class: "field-label" }, "Предпросмотр"), preview);
}
