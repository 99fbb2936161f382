import { type Child, element } from "../../ui/element.ts";
import type { TaskCommands } from "../commands.ts";
import type { TaskStore } from "../store/store.ts";

/** What every piece of the workflow settings works with. */
export interface WorkflowTools {
  store: TaskStore;
  commands: TaskCommands;
  /** Brings the screen in line with the tasks and with what is open on it. */
  redraw(): void;
}

type Control = HTMLInputElement | HTMLSelectElement;

export interface SettingsForm {
  element: HTMLFormElement;
  /** What the field is to show: the stored value, until the user has chosen another. */
  valueFor(control: Control, stored: string): string;
  isChanged(control: Control): boolean;
  /** Goes back to what is stored. */
  forgetChanges(): void;
}

/**
 * A form whose changes stay as they are until they are saved, whatever is loaded meanwhile. `save` answers whether they
 * were.
 */
export function createSettingsForm(
  name: string,
  { redraw }: WorkflowTools,
  save: () => Promise<boolean>,
  ...content: Child[]
): SettingsForm {
  const changed = new Set<EventTarget>();
  /** Since the last press: what is typed while the form is being saved is still to be saved. */
  const changedSince = new Set<EventTarget>();
  let isSaving = false;
  const form = element("form", { "data-workflow-form": name }, ...content);
  form.addEventListener("input", ({ target }) => {
    if (!target) return;
    changed.add(target);
    changedSince.add(target);
  });
  form.addEventListener("submit", async (event) => {
    event.preventDefault();
    if (isSaving) return; // a second press would save the same again; other forms wait their turn behind this one
    isSaving = true;
    changedSince.clear();
    const isSaved = await save();
    isSaving = false;
    if (!isSaved) return;
    for (const control of changed) if (!changedSince.has(control)) changed.delete(control);
    redraw();
  });
  return {
    element: form,
    valueFor: (control, stored) => (changed.has(control) ? control.value : stored),
    isChanged: (control) => changed.has(control),
    forgetChanges: () => changed.clear(),
  };
}

export function createSubmitButton(label: string, className = "tasks-button", ...glyph: Child[]): HTMLButtonElement {
  return element("button", { type: "submit", class: className }, ...glyph, label);
}
