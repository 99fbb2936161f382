import { type Child, element } from "./element.ts";
import { showIcon } from "./icons.ts";

/** A button with a text; `className` is its look: "button", "button button-primary", "settings-button", … */
export function createButton(className: string, ...content: Child[]): HTMLButtonElement {
  return element("button", { type: "button", class: className }, ...content);
}

/** A small square button: one of the program's own signs, or an element such as the user's emoji. */
export function createIconButton(icon: string | HTMLElement, label: string, extraClass = ""): HTMLButtonElement {
  const button = createButton(`icon-button ${extraClass}`.trim());
  if (typeof icon === "string") showIcon(button, icon);
  else button.append(icon);
  labelButton(button, label);
  return button;
}

export function createSmallButton(label: string): HTMLButtonElement {
  return createButton("settings-button", label);
}

export function createDeleteButton(label: string): HTMLButtonElement {
  return createButton("delete-button", label);
}

/** Gives a button one tooltip and accessible label. */
export function labelButton(button: HTMLElement, label: string): void {
  button.title = label;
  button.setAttribute("aria-label", label);
}

/** Disables a button for a reason that its tooltip gives. */
export function lockButton(button: HTMLButtonElement, reason: string): void {
  button.disabled = true;
  button.title = reason;
  button.classList.add("is-locked");
}

export function setPressed(button: HTMLElement, pressed: boolean): void {
  button.classList.toggle("active", pressed);
  button.setAttribute("aria-pressed", String(pressed));
}
