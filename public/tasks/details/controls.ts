/** The controls of the details panel. Each carries the field of the draft that it edits, each button its command. */

import { createButton } from "../../ui/buttons.ts";
import { createDropdown, syncDropdown } from "../../ui/dropdown.ts";
import { type Attributes, type Child, element } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";

export function createField(caption: string, control: HTMLElement, ...hint: Child[]): HTMLElement {
  return element(
    "label",
    { class: "field" },
    element("span", { class: "field-label" }, caption),
    control,
    hint.length > 0 && element("span", { class: "field-hint" }, ...hint),
  );
}

export function createInput(field: string, attributes: Attributes = {}): HTMLInputElement {
  const input = element("input", { class: "input", autocomplete: "off", ...attributes });
  input.dataset.taskDetailsField = field;
  return input;
}

/** Shows a text unless the field has it already: writing it anew would move the caret. */
export function showText(field: HTMLInputElement | HTMLTextAreaElement, text: string): void {
  if (field.value !== text) field.value = text;
}

export interface Choice {
  /** Goes where the choice list should stand. */
  element: HTMLElement;
  show(options: [value: string, label: string][], chosen: string | null, isDisabled?: boolean): void;
}

export function createChoice(field: string, variant: string, attributes: Attributes = {}): Choice {
  const select = element("select", { ...attributes, "data-task-details-field": field });
  return {
    element: createDropdown(select, { variant }),
    show(options, chosen, isDisabled = false) {
      const isShown = ([value, label]: [string, string], index: number) =>
        select.options[index]?.value === value && select.options[index]?.text === label;
      if (select.length !== options.length || !options.every(isShown)) {
        select.replaceChildren(...options.map(([value, label]) => new Option(label, value)));
      }
      select.value = chosen ?? "";
      select.disabled = isDisabled;
      syncDropdown(select);
    },
  };
}

export function createAction(action: string, label: string, { className = "button", glyph = "" } = {}) {
  const button = createButton(className, glyph !== "" && icon(glyph), label);
  button.dataset.taskDetailsAction = action;
  return button;
}

export function createSection(title: string, hint: string, ...content: Child[]): HTMLElement {
  return element(
    "section",
    { class: "tasks-details-section" },
    element(
      "div",
      { class: "tasks-details-section-header" },
      element("h3", { class: "tasks-details-section-title" }, title),
      hint !== "" && element("p", { class: "field-hint" }, hint),
    ),
    ...content,
  );
}
