import { createIconButton } from "../../ui/buttons.ts";
import { element } from "../../ui/element.ts";
import { listenForEnd } from "../../ui/fields.ts";
import { emoji } from "../../ui/icons.ts";
import { whileBusy } from "../../ui/while-busy.ts";
import { createIconPicker } from "../editing/icon-picker.ts";

const DEFAULT_ICON = "🌙";
const TITLE_PLACEHOLDER = "Название workspace";
const ICON_PLACEHOLDER = "Иконка";

export interface WorkspaceFormOptions {
  title: string;
  icon: string;
  iconLabel: string;
  saveLabel: string;
  /** Whether Escape in the title closes an open picker alone, or everything. */
  escapeClosesPickerFirst: boolean;
  /** Ends without a failure, whatever comes of it: an open form can be sent once more. */
  save(title: string, icon: string): Promise<void>;
  cancel(): void;
}

/** The fields and buttons by which a workspace is made or changed, to stand in a row. */
export function createWorkspaceForm(options: WorkspaceFormOptions): HTMLElement[] {
  // Hidden, but a field: a chosen icon counts as typed.
  const icon = element("input", { value: options.icon || DEFAULT_ICON, placeholder: ICON_PLACEHOLDER, hidden: true });
  const title = element("input", {
    class: "input",
    value: options.title,
    placeholder: TITLE_PLACEHOLDER,
    "aria-label": TITLE_PLACEHOLDER,
  });
  const iconButton = createIconButton(emoji(icon.value), options.iconLabel, "workspace-icon-button");
  const saveButton = createIconButton("✓", options.saveLabel);
  const cancelButton = createIconButton("×", "Отмена");
  const pickerPlace = element("div", { class: "workspace-icon-place" });

  icon.addEventListener("input", () => iconButton.replaceChildren(emoji(icon.value)));
  iconButton.addEventListener("click", () => togglePicker(!isPickerOpen()));
  iconButton.addEventListener("keydown", ({ key }) => key === "Escape" && isPickerOpen() && togglePicker(false));
  saveButton.addEventListener("click", submit);
  cancelButton.addEventListener("click", options.cancel);
  listenForEnd(title, submit, () => {
    if (options.escapeClosesPickerFirst && isPickerOpen()) togglePicker(false);
    else options.cancel();
  });
  togglePicker(false);

  function isPickerOpen(): boolean {
    return pickerPlace.hasChildNodes();
  }

  function togglePicker(isOpen: boolean): void {
    iconButton.ariaExpanded = String(isOpen);
    pickerPlace.replaceChildren(...(isOpen ? [createWorkspaceIconPicker()] : []));
  }

  function createWorkspaceIconPicker(): HTMLElement {
    return createIconPicker({
      className: "panel-overlay workspace-icon-picker",
      title: "Иконка workspace",
      currentIcon: icon.value,
      ownIconLabel: "Выбрать свою иконку",
      choose(text) {
        icon.value = text.trim() || DEFAULT_ICON;
        icon.dispatchEvent(new Event("input"));
        togglePicker(false);
        title.focus();
      },
      close() {
        togglePicker(false);
        iconButton.focus();
      },
    });
  }

  function submit(): void {
    void whileBusy(saveButton, async () => {
      title.readOnly = true; // what is typed meanwhile would go with the form
      await options.save(title.value, icon.value);
      title.readOnly = false;
    });
  }

  return [iconButton, icon, title, saveButton, cancelButton, pickerPlace];
}
