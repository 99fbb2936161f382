import { stripOuterQuotes } from "../../../model/link-text.ts";
import { element } from "../../ui/element.ts";
import {
  generateLinkLabel,
  getCommandAppBadgeText,
  getFileExtensionBadgeText,
  getLinkSecondaryText,
} from "./link-display.ts";
import { createBadge, createTypeSign } from "./link-icon.ts";
import { getLinkType } from "./link-types.ts";

/** Shows the link's button as it will look, while the link is being typed. No icon is fetched for it. */
export function createLinkFormPreview(
  labelInput: HTMLInputElement,
  typeSelect: HTMLSelectElement,
  valueInput: HTMLInputElement,
): HTMLElement {
  const preview = element("div", { class: "link-form-preview" });
  function update(): void {
    const type = typeSelect.value;
    const value = stripOuterQuotes(valueInput.value).trim();
    const label = labelInput.value.trim() || generateLinkLabel(type, value).trim() || "Название ссылки";
    const secondaryText = getLinkSecondaryText({ type, value }) || getLinkType(type).description;
    preview.replaceChildren(
      createIcon(type, value),
      element("span", { class: "link-button-text" }, label),
      element("span", { class: "link-button-secondary" }, secondaryText),
    );
  }
  typeSelect.addEventListener("change", update);
  for (const input of [valueInput, labelInput]) input.addEventListener("input", update);
  update();
  return element("div", { class: "field" }, element("span", { class: "field-label" }, "Предпросмотр"), preview);
}

function createIcon(type: string, value: string): HTMLElement {
  if (type === "file") return createBadge("file", getFileExtensionBadgeText(value));
  if (type === "command") return createBadge("app", getCommandAppBadgeText(value));
  return createTypeSign(type);
}
