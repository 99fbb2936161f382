import { createCheckbox } from "../../ui/checkbox.ts";
import { createChoice } from "../../ui/choice.ts";
import { type Attributes, element } from "../../ui/element.ts";
import { createField } from "../../ui/fields.ts";

interface LongText {
  caption: string;
  value: string;
  rows: number;
  placeholder: string;
  hint?: string;
  onInput(text: string): void;
}

/** Hears every keystroke. */
export function createLongText({ caption, value, rows, placeholder, hint, onInput }: LongText) {
  const field = element("textarea", { class: "input", placeholder });
  field.rows = rows;
  field.maxLength = 2000;
  field.value = value;
  field.addEventListener("input", () => onInput(field.value));
  return createField(caption, field, ...(hint ? [hint] : []));
}

/**
 * Hears every keystroke, like the long texts: what a change shows or hides must not move the button that is just being
 * pressed. What has been made of the number is shown once it is entered.
 */
export function createNumberField(
  caption: string,
  value: number,
  [min, max]: readonly [number, number],
  onChange: (value: number) => number,
): HTMLElement {
  const field = element("input", { type: "number", class: "input", value });
  field.min = String(min);
  field.max = String(max);
  field.step = "1";
  let kept = value;
  field.addEventListener("input", () => {
    kept = onChange(Number(field.value));
  });
  field.addEventListener("change", () => {
    if (kept !== Number(field.value) || field.value === "") field.value = String(kept);
  });
  return createField(caption, field);
}

type Options<Value extends string> = readonly (readonly [value: Value, label: string])[];

export function createChoiceField<Value extends string>(
  caption: string,
  onChange: (value: Value) => void,
  hint = "",
  attributes: Attributes = {},
) {
  const choice = createChoice("ai-bridge", attributes);
  choice.select.addEventListener("change", () => onChange(choice.select.value as Value));
  return {
    element: createField(caption, choice.element, ...(hint ? [hint] : [])),
    show: (options: Options<Value>, chosen: Value, isDisabled = false) => choice.show(options, chosen, isDisabled),
  };
}

/** Several of a few things, each with a box; `chosen` follows what is ticked. */
export function createTicks<Value extends string>(
  legend: string,
  options: Options<Value>,
  chosen: Set<Value>,
  onChange: () => void,
): HTMLFieldSetElement {
  return element(
    "fieldset",
    { class: "choices" },
    element("legend", { class: "field-label" }, legend),
    ...options.map(([value, label]) =>
      createCheckbox(label, chosen.has(value), (isTicked) => {
        if (isTicked) chosen.add(value);
        else chosen.delete(value);
        onChange();
      }),
    ),
  );
}
