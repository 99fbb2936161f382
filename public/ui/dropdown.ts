import { type DropdownList, openList } from "./dropdown-list.ts";
import { element } from "./element.ts";
import { showIcon } from "./icons.ts";

export interface DropdownOptions {
  /** The look: "query", "details", "project-color", "workflow", "lifecycle". */
  variant?: string;
}

interface Dropdown {
  select: HTMLSelectElement;
  wrapper: HTMLElement;
  trigger: HTMLButtonElement;
  value: HTMLElement;
  listbox: HTMLElement;
}

const dropdowns = new WeakMap<HTMLSelectElement, Dropdown>();
let dropdownCount = 0;
let openDropdown: (DropdownList & { dropdown: Dropdown }) | null = null;

/**
 * Gives a choice list a face of our own, which works by keyboard and pointer. The choice list stays inside as the holder
 * of the value: forms send it, and its events tell of every choice. The returned element goes where it should stand.
 */
export function createDropdown(select: HTMLSelectElement, { variant }: DropdownOptions = {}): HTMLElement {
  const known = dropdowns.get(select);
  if (known) return known.wrapper;

  dropdownCount += 1;
  const dropdown = createParts(select, dropdownCount, variant);
  dropdowns.set(select, dropdown);
  dropdown.trigger.addEventListener("click", () => {
    if (isOpen(dropdown)) close({ focusTrigger: true });
    else open(dropdown);
  });
  dropdown.trigger.addEventListener("keydown", (event) => openByKey(event, dropdown));
  select.addEventListener("change", () => syncDropdown(select));
  new MutationObserver(() => syncDropdown(select)).observe(select, {
    attributeFilter: ["disabled", "selected", "label", "value", "hidden", "aria-invalid"],
    childList: true,
    subtree: true,
  });
  syncDropdown(select);
  if (!select.hasAttribute("aria-label")) requestAnimationFrame(() => nameByLabel(dropdown));
  return dropdown.wrapper;
}

/** Shows what code has set on the choice list without an event. False when it has no dropdown. */
export function syncDropdown(select: HTMLSelectElement): boolean {
  const dropdown = dropdowns.get(select);
  if (!dropdown) return false;
  const { wrapper, trigger, value } = dropdown;
  const chosen = select.selectedOptions[0]?.text;
  value.textContent = chosen ?? "Выберите значение";
  value.title = chosen ?? "";
  trigger.disabled = select.disabled;
  trigger.setAttribute("aria-disabled", String(select.disabled));
  wrapper.dataset.disabled = String(select.disabled);
  const invalid = select.getAttribute("aria-invalid");
  if (invalid === null) trigger.removeAttribute("aria-invalid");
  else trigger.setAttribute("aria-invalid", invalid);

  if (isOpen(dropdown)) {
    if (select.disabled) close();
    else openDropdown?.refresh();
  }
  return true;
}

/** Focuses the trigger, or the choice list itself when it has none. True when there was a trigger to focus. */
export function focusDropdown(select: HTMLSelectElement | null | undefined, options?: FocusOptions): boolean {
  const trigger = select && dropdowns.get(select)?.trigger;
  if (trigger?.isConnected) {
    trigger.focus(options);
    return true;
  }
  select?.focus(options);
  return false;
}

/** Closes the open list, if there is one, and leaves the focus where it is. */
export function closeDropdown(): void {
  close();
}

function createParts(select: HTMLSelectElement, number: number, variant: string | undefined): Dropdown {
  const listId = `tasks-dropdown-listbox-${number}`;
  const triggerId = `tasks-dropdown-trigger-${number}`;
  const value = element("span", { class: "tasks-dropdown-value", id: `tasks-dropdown-value-${number}` });
  const arrow = element("span", { class: "tasks-dropdown-arrow", "aria-hidden": true });
  showIcon(arrow, "⌄");
  const trigger = element(
    "button",
    {
      type: "button",
      class: "tasks-dropdown-trigger",
      id: triggerId,
      role: "combobox",
      "aria-haspopup": "listbox",
      "aria-expanded": false,
      "aria-controls": listId,
    },
    value,
    arrow,
  );
  // Whoever looks for the control by its data finds the trigger, which stands first and can take the focus.
  for (const { name, value: given } of select.attributes) {
    if (/^(data-.*|aria-label|aria-describedby|title)$/.test(name)) trigger.setAttribute(name, given);
  }
  const listbox = element("div", {
    class: "panel panel-overlay tasks-dropdown-listbox",
    id: listId,
    role: "listbox",
    "aria-labelledby": triggerId,
    hidden: true,
  });
  select.classList.add("tasks-dropdown-native");
  select.setAttribute("aria-hidden", "true");
  select.tabIndex = -1;
  const look = variant ? ` tasks-dropdown-${variant}` : "";
  const wrapper = element("span", { class: `tasks-dropdown${look}` }, trigger, select, listbox);
  return { select, wrapper, trigger, value, listbox };
}

/** Lets the trigger be announced as the text of the label around it, followed by the current choice. */
function nameByLabel({ wrapper, trigger, value }: Dropdown): void {
  const label = wrapper.closest("label");
  const text = [...(label?.children ?? [])].find((child) => child !== wrapper && child.textContent.trim() !== "");
  if (!text) return;
  text.id ||= value.id.replace("value", "label");
  trigger.setAttribute("aria-labelledby", `${text.id} ${value.id}`);
}

const OPENING_KEYS: Readonly<Record<string, "start" | "end" | "selected">> = {
  Enter: "selected",
  " ": "selected",
  ArrowDown: "selected",
  ArrowUp: "selected",
  Home: "start",
  End: "end",
};

function openByKey(event: KeyboardEvent, dropdown: Dropdown): void {
  const highlighted = OPENING_KEYS[event.key];
  if (!highlighted || isOpen(dropdown)) return;
  event.preventDefault();
  // The Enter that has just made a choice must not open the list again while it is still held.
  if (!event.repeat) open(dropdown, highlighted);
}

function isOpen(dropdown: Dropdown): boolean {
  return openDropdown?.dropdown === dropdown;
}

function open(dropdown: Dropdown, highlighted: "start" | "end" | "selected" = "selected"): void {
  const { select, wrapper, trigger, listbox } = dropdown;
  if (trigger.matches(":disabled")) return;
  close();
  wrapper.classList.add("is-open");
  trigger.setAttribute("aria-expanded", "true");
  const list = openList({ select, wrapper, trigger, listbox, highlighted, choose, close });
  openDropdown = { ...list, dropdown };

  function choose(index: number): void {
    const isNew = index !== select.selectedIndex;
    close({ focusTrigger: true });
    if (!isNew) return;
    select.selectedIndex = index;
    syncDropdown(select);
    select.dispatchEvent(new Event("input", { bubbles: true }));
    select.dispatchEvent(new Event("change", { bubbles: true }));
  }
}

function close({ focusTrigger = false } = {}): void {
  if (!openDropdown) return;
  const { dropdown, end } = openDropdown;
  const { wrapper, trigger } = dropdown;
  openDropdown = null;
  end();
  wrapper.classList.remove("is-open");
  trigger.setAttribute("aria-expanded", "false");
  trigger.removeAttribute("aria-activedescendant");
  if (focusTrigger) trigger.focus({ preventScroll: true });
}
