import type { LinkType } from "../../../model/dashboard.ts";
import { createSmallButton, labelButton } from "../../ui/buttons.ts";
import { icon } from "../../ui/icons.ts";
import { showErrorNotification, showNotification } from "../../ui/notifications.ts";
import { whileBusy } from "../../ui/while-busy.ts";
import { selectLocalPath } from "../requests.ts";
import { readType } from "./link-type-picker.ts";
import { LINK_TYPES } from "./link-types.ts";

/** Fills the value with a path that the user picks in the system's own window. */
export function createPathPickerButton(typeSelect: HTMLSelectElement, valueInput: HTMLInputElement): HTMLButtonElement {
  const button = createSmallButton("");

  function update(): void {
    const { pick, valueLabel, icon: sign } = LINK_TYPES[readType(typeSelect)];
    button.hidden = !pick;
    if (!pick || button.ariaBusy === "true") return;
    if (valueInput.value.trim() === "") {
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
    }
  }

  typeSelect.addEventListener("change", update);
  valueInput.addEventListener("input", update);
  button.addEventListener("click", () => void whileBusy(button, pickPath, "Открываю...").then(update));
  update();
  return button;
}
