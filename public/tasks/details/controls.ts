/** The controls of the details panel. Each carries the field of the draft that it edits, each button its command. */

import { createButton } from "../../ui/buttons.ts";
import { type Choice, createChoice as createChoiceList } from "../../ui/choice.ts";
import { type Attributes, type Child, element } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";

export function createInput(field: string, attributes: Attributes = {}): HTMLInputElement {
  const input = element("input", { class: "input", autocomplete: "off", ...attributes });
  input.dataset.taskDetailsField = field;
  return input;
}

/** Shows a text unless the field has it already: writing it anew would move the caret. */
export function showText(field: HTMLInputElement | HTMLTextAreaElement, text: string): void {
  if (field.value !== text) field.value = text;
}

export function createChoice(field: string, variant: string, attributes: Attributes = {}): Choice {
  return createChoiceList(variant, { ...attributes, "data-task-details-field": field });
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
