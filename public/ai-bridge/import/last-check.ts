import { createButton } from "../../ui/buttons.ts";
import { createCheckbox } from "../../ui/checkbox.ts";
import { element } from "../../ui/element.ts";
import { createField } from "../../ui/fields.ts";

export interface LastCheckTexts {
  text: string;
  confirmation: string;
  applyLabel: string;
  /** What is lost for good has to be agreed to by itself. */
  loss?: {
    confirmation: string;
    /** Has to be typed, letter by letter. */
    phrase?: { text: string; label: string };
    details?: HTMLElement;
  };
}

export type LastCheck = ReturnType<typeof createLastCheck>;

/** The user's word before anything is stored. It counts only for the very result that it stands under. */
export function createLastCheck(
  { text, confirmation, applyLabel, loss }: LastCheckTexts,
  tourName: string,
  { onChange, onApply }: { onChange(): void; onApply(): void },
) {
  const applyButton = createButton(loss?.phrase ? "delete-button" : "button button-primary", applyLabel);
  applyButton.dataset.onboardingId = `${tourName}-apply`;
  applyButton.addEventListener("click", onApply);

  const reviewed = createCheckbox(confirmation, false, onChange);
  const agreed = loss && createCheckbox(loss.confirmation, false, onChange, { className: "loss" });
  const boxes = [reviewed, agreed].flatMap((row) => row?.querySelector("input") ?? []);
  const phraseField = loss?.phrase && element("input", { class: "input", autocomplete: "off" });
  if (phraseField) {
    phraseField.setAttribute("aria-label", loss?.phrase?.label ?? "");
    phraseField.addEventListener("input", onChange);
  }

  const fields = element(
    "fieldset",
    { class: "bridge-part" },
    reviewed,
    agreed,
    phraseField && element("div", { class: "columns" }, createField(`Введите: ${loss?.phrase?.text}`, phraseField)),
  );

  return {
    element: element(
      "section",
      { class: "bridge-part", "data-onboarding-id": `${tourName}-confirmation` },
      element(
        "div",
        {},
        element("h3", { class: "section-title" }, "Последняя проверка"),
        element("p", { class: "section-text" }, text),
      ),
      loss?.details,
      fields,
      element("div", { class: "actions" }, applyButton),
    ),
    applyButton,
    hasBegun: () => boxes[0]?.checked === true,
    isComplete: () => boxes.every((box) => box.checked) && (!phraseField || phraseField.value === loss?.phrase?.text),
    agreesToLoss: () => boxes[1]?.checked === true,

    reset(): void {
      for (const box of boxes) box.checked = false;
      if (phraseField) phraseField.value = "";
    },

    update({ canApply, isLocked, isApplying }: { canApply: boolean; isLocked: boolean; isApplying: boolean }): void {
      fields.disabled = isLocked;
      applyButton.disabled = !canApply;
      applyButton.textContent = isApplying ? "Импортируем…" : applyLabel;
    },
  };
}
