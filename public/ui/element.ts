type Text = string | number;

/** Attributes by their names in markup. One without a value (null, undefined, false) is left out. */
export interface Attributes {
  class?: string | null;
  id?: string;
  title?: string | null;
  role?: string;
  hidden?: boolean;
  type?: string;
  value?: Text;
  placeholder?: string;
  autocomplete?: string;
  spellcheck?: "true" | "false";
  src?: string;
  alt?: string;
  for?: string;
  [state: `aria-${string}`]: Text | boolean | null | undefined;
  [data: `data-${string}`]: Text | boolean | null | undefined;
}

export type Child = Node | string | null | undefined | false;

/** Makes an element. Texts go in as text nodes, so nothing that a user wrote can become markup. */
export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  attributes: Attributes = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag);
  setAttributes(made, attributes);
  made.append(...children.filter((child) => child != null && child !== false));
  return made;
}

/** Brings an element's attributes up to date: those without a value go. */
export function setAttributes(target: HTMLElement, attributes: Attributes): void {
  for (const [name, value] of Object.entries(attributes)) {
    // States such as aria-pressed say "false" too; other attributes are there or not.
    const isState = /^(aria|data)-/.test(name);
    if (value == null || (value === false && !isState)) target.removeAttribute(name);
    else target.setAttribute(name, value === true && !isState ? "" : String(value));
  }
}

/** Leaves a text alone that is there already: wherever changes are read out, it would be heard again. */
export function setText(target: HTMLElement, text: string): void {
  if (target.textContent !== text) target.textContent = text;
}
