import { element } from "../../ui/element.ts";
import { createField } from "../../ui/fields.ts";
import { createInput, showText } from "./controls.ts";
import type { TaskDraft } from "./draft.ts";
import type { TextName } from "./fields.ts";
import type { Section } from "./view.ts";

type TextControl = HTMLInputElement | HTMLTextAreaElement;

/** In the order in which they are shown. */
const TEXTS: Readonly<Record<TextName, { caption: string; createControl(): TextControl }>> = {
  title: { caption: "Название", createControl: createTitle },
  description: { caption: "Описание", createControl: createDescription },
};

const NAMES = Object.keys(TEXTS) as TextName[];

export const isTextName = (field: string | undefined): field is TextName => NAMES.includes(field as TextName);

export const listTexts = (draft: TaskDraft) =>
  NAMES.map((name) => ({ name, caption: TEXTS[name].caption, text: draft[name] }));

export function createTextFields(): Section {
  const fields = NAMES.map((name) => ({ name, caption: TEXTS[name].caption, control: TEXTS[name].createControl() }));
  return {
    element: element(
      "div",
      { class: "tasks-details-fields" },
      ...fields.map(({ caption, control }) => createField(caption, control)),
    ),
    update({ draft }) {
      for (const { name, control } of fields) showText(control, draft[name]);
    },
  };
}

function createTitle(): TextControl {
  const title = createInput("title", { placeholder: "Например: Подготовить отчёт за месяц" });
  title.required = true;
  return title;
}

function createDescription(): TextControl {
  const description = element("textarea", {
    class: "input",
    placeholder: "Контекст, ожидаемый результат и важные детали задачи",
    "data-task-details-field": "description",
  });
  description.rows = 7;
  return description;
}
