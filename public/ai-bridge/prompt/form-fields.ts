import { createCheckbox } from "../../ui/checkbox.ts";
import { createChoice } from "../../ui/choice.ts";
import { type Child, element } from "../../ui/element.ts";
import { createField, markInvalid } from "../../ui/fields.ts";
import { whenReleased } from "../../ui/press.ts";

/**
 * Puts a field under its caption and lets it say there what is wrong with its content. Nothing that was typed is cut or
 * dropped for it, and no request is made as long as it says so.
 */
function createJudgedField(
  caption: string,
  field: HTMLInputElement | HTMLTextAreaElement,
  hint: string,
  findFault: () => string,
): HTMLElement {
  const words = element("span", { class: "field-hint" });
  const judge = async () => {
    const fault = findFault();
    field.setCustomValidity(fault);
    await whenReleased(); // the words would move the button that is being pressed
    if (fault !== field.validationMessage) return;
    markInvalid(field, fault !== "");
    words.classList.toggle("form-error", fault !== "");
    words.textContent = fault || hint;
    words.hidden = words.textContent === "";
  };
  for (const event of ["input", "change", "blur"]) field.addEventListener(event, judge);
  void judge();
  const made = createField(caption, field);
  made.append(words);
  return made;
}

interface LongText {
  caption: string;
  value: string;
  rows: number;
  placeholder: string;
  hint?: string;
  maxLength: number;
  onInput(text: string): void;
}

/** Hears every keystroke. */
export function createLongText({ caption, value, rows, placeholder, hint = "", maxLength, onInput }: LongText) {
  const field = element("textarea", { class: "input", placeholder });
  field.rows = rows;
  field.value = value;
  field.addEventListener("input", () => onInput(field.value));
  const findFault = () => {
    const { length } = field.value;
    return length > maxLength ? `Слишком длинно: ${length} знаков, а можно не больше ${maxLength}.` : "";
  };
  return createJudgedField(caption, field, hint, findFault);
}

interface NumberField {
  caption: string;
  /** The server's name for the setting. */
  name: string;
  value: number;
  hint?: Child;
  /** Gives what has been made of the number. */
  onChange(value: number): number;
}

/** Hears every keystroke, like the long texts. What has been made of the number is shown once it is entered. */
export function createNumberField({ caption, name, value, hint, onChange }: NumberField) {
  const field = element("input", { type: "number", class: "input", value });
  field.name = `settings.${name}`;
  let kept = value;
  field.addEventListener("input", () => {
    kept = onChange(Number(field.value));
  });
  field.addEventListener("change", () => {
    field.value = String(kept);
  });
  return { element: createField(caption, field, ...(hint ? [hint] : [])), field };
}

/** A day of the calendar or nothing. What is no day yet is kept in view, and said. */
export function createDateField(caption: string, value: string, onChange: (date: string) => void) {
  const field = element("input", { type: "date", class: "input", value });
  field.max = "9999-12-31"; // the browser would take years of five digits
  field.addEventListener("change", () => onChange(field.value));
  const findFault = () => {
    const isUnfinished = field.validity.badInput || (field.value !== "" && field.value < "1900");
    return isUnfinished ? "Такой даты нет, или она введена не до конца: нужны день, месяц и год." : "";
  };
  return { element: createJudgedField(caption, field, "", findFault), field };
}

type Options<Value extends string> = readonly (readonly [value: Value, label: string])[];

export function createChoiceField<Value extends string>(caption: string, onChange: (value: Value) => void, hint = "") {
  const choice = createChoice("ai-bridge");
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
