import type { LinkType } from "../../../model/dashboard.ts";
import { createSmallButton, labelButton } from "../../ui/buttons.ts";
import { icon } from "../../ui/icons.ts";
import { showErrorNotification, showNotification } from "../../ui/notifications.ts";
import { selectLocalPath } from "../requests.ts";
import { readType } from "./link-type-picker.ts";
import { LINK_TYPES } from "./link-types.ts";

/** Fills the value with a path that the user picks in the system's own window. */
export function createPathPickerButton(typeSelect: HTMLSelectElement, valueInput: HTMLInputElement): HTMLButtonElement {
  const button = createSmallButton("");
  let isPicking = false;

  function update(): void {
    const { pick, valueLabel, icon: sign } = LINK_TYPES[readType(typeSelect)];
    button.hidden = !pick;
    button.disabled = isPicking;
    if (!pick) return;
    if (isPicking) {
      button.replaceChildren("Открываю...");
    } else if (valueInput.value.trim() === "") {
      button.replaceChildren(icon(sign), pick);
      labelButton(button, pick);
    } else {
      button.replaceChildren("Изменить");
      labelButton(button, `Выбрать другой путь: ${valueLabel.toLowerCase()}`);
    }
  }

  async function pickPath(): Promise<void> {
    const type = readType(typeSelect);
    const replaced = valueInput.value;
    isPicking = true;
    update();
    try {
      const path = await selectLocalPath(type as Exclude<LinkType, "url">);
      const isOutdated = valueInput.value !== replaced || readType(typeSelect) !== type;
      if (path && (isOutdated || valueInput.readOnly)) {
        // The user went on typing meanwhile, or has saved the form.
        showNotification({ title: "Выбранный путь не вставлен", message: path, duration: 0 });
      } else if (path) {
        valueInput.value = path;
        valueInput.dispatchEvent(new Event("input"));
      }
    } catch (error) {
      console.error(error);
      showErrorNotification(error, "Не удалось открыть окно выбора.");
    } finally {
      isPicking = false;
      update();
      // A disabled button loses the focus.
      if (document.activeElement === document.body) button.focus();
    }
  }

  typeSelect.addEventListener("change", update);
  valueInput.addEventListener("input", update);
  button.addEventListener("click", () => void pickPath());
  update();
  return button;
}
