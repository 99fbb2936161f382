import type { ImportMode } from "../../../model/ai-bridge/tasks-import.ts";
import { element } from "../../ui/element.ts";

const LABELS: readonly (readonly [ImportMode, string])[] = [
  ["add", "Добавить к текущим"],
  ["replace", "Заменить все задачи"],
];

/** What is to become of the tasks that there are. */
export function createImportMode(onChange: () => void) {
  let mode: ImportMode = "add";
  const explanation = element("p", { class: "field-hint" });
  const buttons = LABELS.map(([value, label]) => {
    const button = element("input", { type: "radio", class: "checkbox", value });
    button.name = "ai-task-import-mode";
    button.addEventListener("change", () => {
      set(value);
      onChange();
    });
    return { value, button, row: element("label", { class: "confirmation" }, button, label) };
  });

  function set(next: ImportMode): void {
    mode = next;
    for (const { value, button } of buttons) button.checked = value === mode;
    explanation.classList.toggle("loss", mode === "replace");
    explanation.textContent =
      mode === "replace"
        ? "Текущие задачи будут удалены только после отдельного подтверждения."
        : "Текущие задачи сохранятся, новые будут добавлены к ним.";
  }

  set("add");
  return {
    element: element(
      "fieldset",
      { class: "choices choices-stacked", "data-onboarding-id": "ai-bridge-tasks-import-mode" },
      element("legend", { class: "field-label" }, "Как импортировать задачи?"),
      element("p", { class: "field-hint" }, "Сначала выберите, что делать с уже существующими задачами."),
      ...buttons.map(({ row }) => row),
      explanation,
    ),
    get: () => mode,
    set,
  };
}
