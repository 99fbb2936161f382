import type { LinkRecord } from "../../model/dashboard.ts";
import { getWebAddress, stripOuterQuotes } from "../../model/link-text.ts";
import { createButton, createSmallButton } from "../ui/buttons.ts";
import { element } from "../ui/element.ts";
import { icon } from "../ui/icons.ts";
import { getErrorMessage } from "../ui/request.ts";
import { connectAutoLinkLabel, connectTypeHints, createLinkFormField } from "./link-form-fields.ts";
import { generateLinkLabel } from "./link-label.ts";
import { createLinkFormPreview } from "./link-preview.ts";
import { createLinkTypePicker } from "./link-type-picker.ts";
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

/** The form for a new link and for one that exists. */
export function createLinkFormPanel({ mode, initialLink, onSave, onCancel }: LinkFormOptions): HTMLFormElement {
  const texts = TEXTS[mode];
  const typePicker = createLinkTypePicker(initialLink.type);
  const typeSelect = typePicker.select;
  const valueInput = element("input", {
    class: "input",
    value: initialLink.value,
    autocomplete: "off",
    spellcheck: "false",
  });
  const labelInput = element("input", { class: "input", value: initialLink.label, placeholder: "Название ссылки" });
  const pathPicker = createPathPickerButton(typeSelect, valueInput);
  const valueRow = element("div", { class: "link-form-value" }, valueInput, pathPicker);
  const valueField = createLinkFormField("", valueInput, "", valueRow);
  const labelHint = "Название создаётся автоматически. Его можно заменить своим.";
  const labelField = createLinkFormField("Название", labelInput, labelHint);
  connectTypeHints(typeSelect, valueInput, valueField);
  connectAutoLinkLabel(labelInput, typeSelect, valueInput);

  const message = element("p", { class: "link-form-message", "aria-live": "polite" });
  const cancelButton = createSmallButton("Отмена");
  const saveButton = createButton("button button-primary");
  saveButton.type = "submit";
  let isSaving = false;

  function showMessage(glyph: "!" | "i", text: string, failedInput?: HTMLInputElement): void {
    clearMessage();
    message.classList.toggle("link-form-message-error", glyph === "!");
    message.replaceChildren(icon(glyph), text);
    failedInput?.classList.add("input-invalid");
    failedInput?.focus();
    message.parentElement?.scrollIntoView({ block: "nearest" });
  }
  function clearMessage(): void {
    message.replaceChildren();
    for (const input of [valueInput, labelInput]) input.classList.remove("input-invalid");
  }
  function updateSaveButton(): void {
    saveButton.replaceChildren(...(isSaving ? ["Сохраняю..."] : [icon(texts.saveGlyph), texts.save]));
    saveButton.disabled = isSaving || valueInput.value.trim() === "";
  }
  async function submit(): Promise<void> {
    if (isSaving) return;
    const type = typeSelect.value;
    const value = normalizeLinkFormValue(type, valueInput.value);
    if (!value) {
      showMessage("!", type === "url" ? "Укажи корректный адрес сайта." : "Укажи путь или команду.", valueInput);
      return;
    }
    const label = labelInput.value.trim() || generateLinkLabel(type, value).trim();
    if (!label) {
      showMessage("!", "Укажи название ссылки.", labelInput);
      return;
    }
    // A disabled button would lose the focus.
    if (document.activeElement === saveButton) valueInput.focus();
    isSaving = true;
    updateSaveButton();
    showMessage("i", "Сохраняю изменения...");
    try {
      await onSave({ label, type, value });
    } catch (error) {
      console.error(error);
      isSaving = false;
      updateSaveButton();
      showMessage("!", getErrorMessage(error, texts.failure));
      if (document.activeElement === document.body) valueInput.focus();
    }
  }

  for (const input of [valueInput, labelInput]) {
    input.addEventListener("input", clearMessage);
    input.addEventListener("keydown", (event) => {
      if (event.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
      event.preventDefault();
      // Enter counts even while the save button is disabled, and then tells what is missing.
      if (event.key === "Enter") void submit();
      else onCancel();
    });
  }
  typeSelect.addEventListener("change", clearMessage);
  valueInput.addEventListener("input", updateSaveButton);
  cancelButton.addEventListener("click", onCancel);
  updateSaveButton();
  setTimeout(() => {
    (initialLink.value === "" ? valueInput : labelInput).focus();
    if (initialLink.value !== "") labelInput.select();
  });

  const form = element(
    "form",
    { class: `link-form-panel ${texts.className}`, "data-successor": texts.successor },
    element(
      "div",
      { class: "form-heading" },
      icon(texts.glyph),
      element("h3", { class: "form-title" }, texts.title),
      element("p", { class: "form-subtitle", title: texts.subtitle }, texts.subtitle),
    ),
    typePicker.element,
    valueField.element,
    element(
      "div",
      { class: "link-form-columns" },
      labelField.element,
      createLinkFormPreview(labelInput, typeSelect, valueInput),
    ),
    element("div", { class: "form-actions" }, message, cancelButton, saveButton),
  );
  form.addEventListener("submit", (event) => {
    event.preventDefault();
    void submit();
  });
  return form;
}

/** The value as it will be stored; null when it leads nowhere. */
function normalizeLinkFormValue(type: string, rawValue: string): string | null {
  const value = stripOuterQuotes(rawValue).trim();
  return type === "url" ? (getWebAddress(value)?.href ?? null) : value || null;
}
