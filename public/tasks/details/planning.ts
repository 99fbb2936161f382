import { findDatesOutOfOrder } from "../../../model/tasks/dates.ts";
import { DATE_FIELDS, type DateField, PRIORITIES } from "../../../model/tasks/state.ts";
import { createDateProblem } from "../../ui/date-problem.ts";
import { element } from "../../ui/element.ts";
import { createField } from "../../ui/fields.ts";
import { icon } from "../../ui/icons.ts";
import { placeChildren } from "../../ui/slots.ts";
import { getEnabledDateFields } from "../query/query-state.ts";
import type { TaskSnapshot } from "../snapshot.ts";
import { DATE_ICONS } from "../task-dates.ts";
import { PRIORITY_LABELS } from "../task-texts.ts";
import { DATE_CAPTIONS, PRIORITY_DESCRIPTIONS } from "./choices.ts";
import { createChoice, createInput, createSection, showText } from "./controls.ts";
import type { Section } from "./view.ts";

/** Priority and dates. */
export function createPlanning(isNew: boolean): Section {
  const priority = createChoice("priority", "details");
  const dates = DATE_FIELDS.map((name) => ({ name, ...createDateField(name) }));
  const dateRow = element("div", { class: "tasks-details-dates" });
  const note = element(
    "p",
    { class: "field-hint" },
    "Все типы дат отключены в workflow → настройках планирования. Сохранённые даты не удалены.",
  );
  const hint = isNew ? "Используются стандартные настройки Task Tracker" : "Приоритет сохраняется сразу";
  return {
    element: createSection("Планирование", hint, createField("Приоритет", priority.element), dateRow, note),
    update({ draft, snapshot }) {
      priority.show(
        PRIORITIES.map((value) => [value, `${PRIORITY_LABELS[value]} — ${PRIORITY_DESCRIPTIONS[value]}`]),
        draft.priority,
      );
      // One that is switched off but in the way can be mended.
      const wanted = [...getEnabledDateFields(snapshot), ...(findDatesOutOfOrder(draft.dates) ?? [])];
      const shown = dates.filter(({ name }) => wanted.includes(name));
      for (const { name, update } of shown) update(draft.dates[name], snapshot);
      placeChildren(
        dateRow,
        shown.map((date) => date.element),
      );
      note.hidden = shown.length > 0;
    },
  };
}

function createDateField(name: DateField) {
  const input = createInput(name, { type: "date" });
  input.min = "0100-01-01";
  input.max = "9999-12-31"; // without it the year takes six digits
  const milestone = element("span");
  return {
    element: element(
      "div",
      {},
      createField(DATE_CAPTIONS[name], input, icon(DATE_ICONS[name]), milestone),
      createDateProblem(input),
    ),
    update(date: string | null, { settings, statuses }: TaskSnapshot) {
      showText(input, date ?? "");
      const milestoneId = settings.dateFields?.[name]?.milestoneStatusId;
      const status = statuses.find(({ id }) => id === milestoneId);
      milestone.textContent = ` Контрольный статус: ${status?.label ?? "не настроен"}`;
    },
  };
}
