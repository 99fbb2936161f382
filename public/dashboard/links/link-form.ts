import type { LinkRecord } from "../../../model/dashboard.ts";
import { getErrorMessage } from "../../ui/api-error.ts";
import { createButton, createSmallButton } from "../../ui/buttons.ts";
import { element } from "../../ui/element.ts";
import { listenForEnd, markInvalid } from "../../ui/fields.ts";
import { icon } from "../../ui/icons.ts";
import { showErrorNotification } from "../../ui/notifications.ts";
import { whileBusy } from "../../ui/while-busy.ts";
import { connectAutoLinkLabel, connectTypeHints, createLinkFormField } from "./link-form-fields.ts";
import { createLinkFormPreview } from "./link-preview.ts";
import { createLinkTypePicker, readType } from "./link-type-picker.ts";
import { generateLinkLabel, LINK_TYPES } from "./link-types.ts";
import { createPathPickerButton } from "./path-picker-button.ts";

export interface LinkFormOptions {
  mode: "add" | "edit";
  initialLink: LinkRecord;
  /** Fails when the link could not be saved: the form then tells why, and keeps what was typed. */
  onSave(link: LinkRecord): Promise<void>;
  onCancel(): void;
}

const TEXTS = {
  add: {
    className: "add-link-panel",
    successor: "Добавить ссылку",
    glyph: "＋",
    title: "Новая ссылка",
    subtitle: "Сначала выбери тип, затем укажи адрес или локальный путь.",
    saveGlyph: "＋",
    save: "Добавить",
    failure: "Не удалось добавить ссылку.",
  },
  edit: {
    className: "edit-link-form-panel",
    successor: "Изменить ссылку",
    glyph: "✎",
    title: "Редактирование ссылки",
    subtitle: "Проверь тип, адрес и название перед сохранением.",
    saveGlyph: "✓",
    save: "Сохранить",
    failure: "Не удалось сохранить ссылку.",
  },
};

/** The form for a new link and for one that exists, with the field that is typed into first. */
export function createLinkFormPanel({ mode, initialLink, onSave, onCancel }: LinkFormOptions) {
  const texts = TEXTS[mode];
  const { typeSelect, valueInput, labelInput, fields } = createFields(initialLink);
  const message = createMessage([valueInput, labelInput]);
  const cancelButton = createSmallButton("Отмена");
  const saveButton = createButton("button button-primary", icon(texts.saveGlyph), texts.save);
  saveButton.type = "submit";

  function updateSaveButton(): void {
    saveButton.disabled = valueInput.value.trim() === "";
  }
  function submit(): void {
    const type = readType(typeSelect);
    const value = LINK_TYPES[type].read(valueInput.value).trim();
    if (!value) {
      message.show("!", LINK_TYPES[type].demand, valueInput);
      return;
    }
    const label = labelInput.value.trim() || generateLinkLabel(type, value).trim();
    if (!label) {
      message.show("!", "Укажи название ссылки.", labelInput);
      return;
    }
    void whileBusy(saveButton, () => save({ label, type, value }), "Сохраняю...");
  }
  async function save(link: LinkRecord): Promise<void> {
    const setReadOnly = (isSaving: boolean) => {
      for (const input of [valueInput, labelInput]) input.readOnly = isSaving;
    };
    setReadOnly(true); // what is typed meanwhile would go with the form
    message.show("i", "Сохраняю изменения...");
    try {
      await onSave(link);
    } catch (error) {
      console.error(error);
      setReadOnly(false);
      message.show("!", getErrorMessage(error, texts.failure));
      // Another workspace is shown, or the card is gone.
      if (!form.isConnected) showErrorNotification(error, texts.failure, texts.failure);
    }
  }

  // Enter counts even while the save button is disabled, and then tells what is missing.
  for (const input of [valueInput, labelInput]) listenForEnd(input, submit, onCancel);
  typeSelect.addEventListener("change", message.clear);
  valueInput.addEventListener("input", updateSaveButton);
  cancelButton.addEventListener("click", onCancel);
  updateSaveButton();
  const form = element(
    "form",
    { class: `panel panel-raised link-form-panel ${texts.className}`, "data-successor": texts.successor },
    element(
      "div",
      { class: "form-heading" },
      icon(texts.glyph),
      element("h3", { class: "form-title" }, texts.title),
      element("p", { class: "form-subtitle", title: texts.subtitle }, texts.subtitle),
    ),
    ...fields,
    element("div", { class: "form-actions" }, message.element, cancelButton, saveButton),
  );
  form.addEventListener("submit", (event) => {
    event.preventDefault();
    submit();
  });
  return { element: form, firstField: initialLink.value === "" ? valueInput : labelInput };
}

function createFields({ label, type, value }: LinkRecord) {
  const { element: typePicker, select: typeSelect } = createLinkTypePicker(type);
  const valueInput = element("input", { class: "input", value, autocomplete: "off", spellcheck: "false" });
  const labelInput = element("input", { class: "input", value: label, placeholder: "Название ссылки" });
  // Whoever has clicked on a type goes on typing; the arrow keys may be on their way to another one.
  typePicker.addEventListener("click", ({ detail }) => detail > 0 && valueInput.focus());
  const pathPicker = createPathPickerButton(typeSelect, valueInput);
  const valueRow = element("div", { class: "link-form-value" }, valueInput, pathPicker);
  const valueField = createLinkFormField("", valueInput, "", valueRow);
  const labelHint = "Название создаётся автоматически. Его можно заменить своим.";
  const labelField = createLinkFormField("Название", labelInput, labelHint);
  connectTypeHints(typeSelect, valueInput, valueField);
  connectAutoLinkLabel(labelInput, typeSelect, valueInput);
  const preview = createLinkFormPreview(labelInput, typeSelect, valueInput);
  const columns = element("div", { class: "link-form-columns" }, labelField.element, preview);
  return { typeSelect, valueInput, labelInput, fields: [typePicker, valueField.element, columns] };
}

/** The line beside the buttons. What it says is over as soon as one of the inputs changes. */
function createMessage(inputs: HTMLInputElement[]) {
  const line = element("p", { class: "link-form-message", "aria-live": "polite" });
  const clear = () => {
    line.replaceChildren();
    for (const input of inputs) markInvalid(input, false);
  };
  for (const input of inputs) input.addEventListener("input", clear);
  return {
    element: line,
    clear,
    show(glyph: "!" | "i", text: string, failedInput?: HTMLInputElement): void {
      clear();
      line.classList.toggle("link-form-message-error", glyph === "!");
      line.replaceChildren(icon(glyph), text);
      if (failedInput) markInvalid(failedInput, true);
      failedInput?.focus();
      line.parentElement?.scrollIntoView({ block: "nearest" });
    },
  };
}
