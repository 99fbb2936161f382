import { type Choice, createChoice } from "../../ui/choice.ts";
import { type Child, element } from "../../ui/element.ts";
import { createField } from "../../ui/fields.ts";
import { whileBusy } from "../../ui/while-busy.ts";
import type { TaskCommands } from "../actions/commands.ts";
import type { TaskStore } from "../store/store.ts";

/** What every piece of the workflow settings works with. */
export interface WorkflowTools {
  store: TaskStore;
  commands: TaskCommands;
  /** Brings the screen in line with the tasks and with what is open on it. */
  redraw(): void;
}

type Control = HTMLInputElement | HTMLSelectElement;

/** Each field shows what is stored, until the user has typed or chosen something else. */
export interface SettingsForm {
  element: HTMLFormElement;
  showText(field: HTMLInputElement, stored: string): void;
  /** What was chosen may be gone meanwhile. */
  showChoice(choice: Choice, options: [value: string, label: string][], stored: string): void;
  showTick(box: HTMLInputElement, isStored: boolean): void;
  /** Goes back to what is stored. */
  forgetChanges(): void;
}

/**
 * A form whose changes stay as they are until they are saved, whatever is loaded meanwhile, and also while the user looks
 * at the board. `save` answers whether they were.
 */
export function createSettingsForm(
  name: string,
  { redraw }: WorkflowTools,
  save: () => Promise<boolean>,
  ...content: Child[]
): SettingsForm {
  /** What the user has changed, and whether it is being saved: what is typed meanwhile still has to be. */
  const changed = new Map<Control, boolean>();
  const form = element("form", { "data-workflow-form": name }, ...content);
  const showWhetherChanged = () => form.setAttribute("data-changed", String(changed.size > 0));
  form.addEventListener("input", ({ target }) => {
    changed.set(target as Control, false);
    showWhetherChanged();
  });
  form.addEventListener("submit", (event) => {
    event.preventDefault();
    void whileBusy(event.submitter as HTMLButtonElement, submit); // other forms wait their turn behind this one
  });

  async function submit(): Promise<void> {
    for (const control of changed.keys()) changed.set(control, true);
    if (!(await save())) return;
    for (const [control, isSaved] of changed) if (isSaved) changed.delete(control);
    showWhetherChanged();
    redraw();
  }

  return {
    element: form,
    showText(field, stored) {
      field.defaultValue = stored;
      if (!changed.has(field) && field.value !== stored) field.value = stored;
    },
    showChoice({ select, show }, options, stored) {
      const isChosen = changed.has(select) && options.some(([value]) => value === select.value);
      show(options, isChosen ? select.value : stored);
    },
    showTick(box, isStored) {
      if (!changed.has(box)) box.checked = isStored;
    },
    forgetChanges() {
      changed.clear();
      showWhetherChanged();
    },
  };
}

/** A name that is typed into one of the forms, and not saved. */
export function holdsTypedName(screen: HTMLElement): boolean {
  const names = screen.querySelectorAll<HTMLInputElement>("input[name='label']");
  return [...names].some(({ value, defaultValue }) => value !== defaultValue);
}

/** A choice list under its label. */
export function createChoiceField(label: string, name: string): Choice {
  const choice = createChoice("workflow");
  choice.select.name = name;
  return { ...choice, element: createField(label, choice.element) };
}

export function createSubmitButton(label: string, className = "tasks-button", ...glyph: Child[]): HTMLButtonElement {
  return element("button", { type: "submit", class: className }, ...glyph, label);
}
