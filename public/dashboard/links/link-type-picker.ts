import type { LinkType } from "../../../model/dashboard.ts";
import { createButton } from "../../ui/buttons.ts";
import { element } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";
import { findLinkType, LINK_TYPES } from "./link-types.ts";

const STEPS: Record<string, number> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

/** Four tiles that act as radio buttons. A hidden list holds the chosen type and tells of every change. */
export function createLinkTypePicker(value: string): { element: HTMLElement; select: HTMLSelectElement } {
  const types = Object.entries(LINK_TYPES);
  const options = types.map(([type, { label }]) => element("option", { value: type }, label));
  const select = element("select", { hidden: true }, ...options);
  if (findLinkType(value)) select.value = value; // any other text gets the first type
  const buttons = types.map(([, type]) =>
    createButton(
      "link-type-choice",
      icon(type.icon),
      element("span", { class: "link-type-choice-title" }, type.label),
      element("span", { class: "link-type-choice-text" }, type.description),
    ),
  );

  function choose(index: number): void {
    if (index === select.selectedIndex) return;
    select.selectedIndex = index;
    select.dispatchEvent(new Event("change"));
  }
  function showChosen(): void {
    buttons.forEach((button, index) => {
      const isChosen = index === select.selectedIndex;
      button.classList.toggle("active", isChosen);
      button.setAttribute("aria-checked", String(isChosen));
      button.tabIndex = isChosen ? 0 : -1;
    });
  }
  function chooseByKey(event: KeyboardEvent): void {
    const step = STEPS[event.key];
    if (!step) return;
    event.preventDefault();
    choose((select.selectedIndex + step + buttons.length) % buttons.length);
    buttons[select.selectedIndex]?.focus();
  }

  buttons.forEach((button, index) => {
    button.setAttribute("role", "radio");
    button.addEventListener("click", () => choose(index));
  });
  select.addEventListener("change", showChosen);
  showChosen();
  const title = "Тип ссылки";
  const group = { class: "link-type-picker", role: "radiogroup", "aria-label": title };
  const picker = element("div", group, ...buttons, select);
  picker.addEventListener("keydown", chooseByKey);
  const heading = element("span", { class: "field-label", "aria-hidden": true }, title);
  return { element: element("div", { class: "field" }, heading, picker), select };
}

/** The type that the hidden list holds now. */
export function readType(select: HTMLSelectElement): LinkType {
  return select.value as LinkType;
}
