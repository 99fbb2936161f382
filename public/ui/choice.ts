/*
 * Pairs a native select with the dropdown drawn for it, and lets `show` change options, chosen
 * value and disabled state in one call.
 */
import { createDropdown, syncDropdown } from "./dropdown.ts";
import { type Attributes, element } from "./element.ts";

export interface Choice {
  /** Goes where the choice list should stand. */
  element: HTMLElement;
  select: HTMLSelectElement;
  show(
    options: readonly (readonly [value: string, label: string])[],
    chosen: string | null,
    isDisabled?: boolean,
  ): void;
}

/** A choice list whose options may change while it stands there. */
export function createChoice(variant: string, attributes: Attributes = {}): Choice {
  const select = element("select", attributes);
  return {
    element: createDropdown(select, { variant }),
    select,
    show(options, chosen, isDisabled = false) {
      const isShown = ([value, label]: readonly [string, string], index: number) =>
        select.options[index]?.value === value && select.options[index]?.text === label;
      // The lengths are compared too: going from three options to the first two, `every` alone
      // would find nothing changed.
      if (select.length !== options.length || !options.every(isShown)) {
        select.replaceChildren(...options.map(([value, label]) => new Option(label, value)));
      }
      // Comes after the options, since a select can only take a value that one of them has.
      select.value = chosen ?? "";
      select.disabled = isDisabled;
      // Setting a select from code fires no change event, so the dropdown has to be told.
      syncDropdown(select);
    },
  };
}
