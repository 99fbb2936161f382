import { element } from "../../ui/element.ts";
import { createField } from "../../ui/fields.ts";
import { createInput, showText } from "./controls.ts";
import type { Section } from "./view.ts";

export function createTextFields(): Section {
  const title = createInput("title", { placeholder: "Например: Подготовить отчёт за месяц" });
  title.required = true;
  const description = element("textarea", {
    class: "input",
    placeholder: "Контекст, ожидаемый результат и важные детали задачи",
    "data-task-details-field": "description",
  });
  description.rows = 7;
  return {
    element: element(
      "div",
      { class: "tasks-details-fields" },
      createField("Название", title),
      createField("Описание", description),
    ),
    update({ draft }) {
      showText(title, draft.title);
      showText(description, draft.description);
    },
  };
}
