import { createButton } from "../../ui/buttons.ts";
import { element } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";
import type { AnswerTexts } from "./import-kind.ts";

interface AnswerHandlers {
  onInput(): void;
  onFile(file: File): void;
  onCheck(): void;
  onClear(): void;
}

export interface CheckButton {
  label: string;
  disabled: boolean;
}

/** Where the answer is pasted. The field stays as it is, whatever happens around it. */
export function createAnswerCard(
  { fieldId, placeholder }: AnswerTexts,
  tourName: string,
  options: HTMLFieldSetElement | undefined,
  notes: HTMLElement[],
  { onInput, onFile, onCheck, onClear }: AnswerHandlers,
) {
  const field = element("textarea", {
    class: "input code",
    id: fieldId,
    spellcheck: "false",
    placeholder,
    "data-onboarding-id": `${tourName}-json`,
  });
  field.addEventListener("input", onInput);

  const checkButton = createButton("button button-primary");
  checkButton.addEventListener("click", onCheck);
  const chooser = element("input", { type: "file", hidden: true });
  chooser.accept = ".json,application/json";
  chooser.addEventListener("change", () => {
    const [file] = chooser.files ?? [];
    if (file) onFile(file);
    chooser.value = ""; // or the same file could not be chosen again
  });
  const fileButton = createButton("button", icon("📄"), " Выбрать файл с ответом");
  fileButton.addEventListener("click", () => chooser.click());
  const clearButton = createButton("button", "Очистить поле");
  clearButton.addEventListener("click", onClear);

  const label = element("label", { class: "field-label", for: fieldId }, "Ответ нейросети");
  const answer = element("div", { class: "field" }, label, field);
  return {
    element: element(
      "section",
      { class: "panel section-card" },
      options ? element("div", { class: "answer" }, answer, options) : answer,
      element(
        "div",
        { class: "actions", "data-onboarding-id": `${tourName}-check` },
        checkButton,
        fileButton,
        clearButton,
        chooser,
      ),
      element("div", { class: "disclosures" }, ...notes),
    ),
    getText: () => field.value,
    setText(text: string): void {
      field.value = text;
    },
    focus: () => field.focus(),
    focusCheck: () => checkButton.focus(),

    /** Without a check button here, another place leads on. */
    update(check: CheckButton | null, state: { isLocked: boolean; isApplying: boolean; hasPreview: boolean }): void {
      checkButton.hidden = check === null;
      checkButton.disabled = check?.disabled ?? true;
      checkButton.textContent = check?.label ?? "";
      checkButton.classList.toggle("button-primary", !state.hasPreview);
      const rows = state.hasPreview ? 5 : 16;
      if (field.rows !== rows) {
        field.rows = rows;
        field.scrollTop = 0;
      }
      field.disabled = state.isLocked;
      fileButton.disabled = state.isLocked;
      clearButton.disabled = state.isApplying;
      if (options) options.disabled = state.isLocked;
    },
  };
}
