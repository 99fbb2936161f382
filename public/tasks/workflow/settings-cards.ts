/** The settings that new tasks start with, and the dates by which they are planned. */

import { DATE_FIELDS, type DateField, PRIORITIES, type Priority } from "../../../model/tasks/state.ts";
import { element } from "../../ui/element.ts";
import { getWorkingStatuses, type TaskSnapshot } from "../snapshot.ts";
import { DATE_LABELS } from "../task-dates.ts";
import { PRIORITY_LABELS } from "../task-texts.ts";
import {
  createChoiceField,
  createSettingsForm,
  createSubmitButton,
  type SettingsForm,
  type WorkflowTools,
} from "./settings-form.ts";

/**
 * The element is built once and stays; `update` brings its fields in line with a newer snapshot
 * without overwriting unsaved changes.
 */
export interface SettingsCard {
  element: HTMLElement;
  update(snapshot: TaskSnapshot): void;
}

/**
 * Sends `defaultStatusId` alone, so saving here leaves priority and dates out of the patch. The
 * form passes on the result of the command: a change stays marked as unsaved until that result is
 * true.
 */
export function createMainSettings(tools: WorkflowTools): SettingsCard {
  const { commands } = tools;
  const status = createChoiceField("Статус по умолчанию", "defaultStatusId");
  const form = createSettingsForm(
    "settings",
    tools,
    () =>
      commands.executeWorkflow(
        () => commands.updateWorkflowSettings({ defaultStatusId: status.select.value }),
        "Статус по умолчанию сохранён.",
      ),
    status.element,
    createSubmitButton("Сохранить статус по умолчанию"),
  );
  form.element.className = "workflow-decision";
  return {
    element: createCard(
      "Основные настройки workflow",
      "Новые Task создаются в статусе по умолчанию",
      "workflow-line",
      form.element,
    ),
    update(snapshot) {
      // An empty string stands for a default status that isn't set. A status the user has picked
      // but not saved wins over the stored one as long as it is still among the options.
      form.showChoice(status, listStatusOptions(snapshot), snapshot.settings.defaultStatusId ?? "");
    },
  };
}

/**
 * Priority and all dates share one form and one submit button. Saving sends the whole group,
 * including the values the user hasn't touched, as they stand in the controls.
 */
export function createPlanningSettings(tools: WorkflowTools): SettingsCard {
  const { commands } = tools;
  const priority = createChoiceField("Приоритет по умолчанию", "defaultPriority");
  // One group of controls for each date field, made once. `read` collects its values when saving
  // and `update` refreshes them, so the list of fields is fixed when the card is created.
  const dates = DATE_FIELDS.map(createDateSetting);

  const form = createSettingsForm(
    "planning",
    tools,
    () =>
      commands.executeWorkflow(
        () =>
          commands.updateWorkflowSettings({
            defaultPriority: priority.select.value as Priority,
            dateFields: Object.fromEntries(dates.map((date) => [date.field, date.read()])),
          }),
        "Настройки планирования сохранены.",
      ),
    element("div", { class: "planning-fields" }, priority.element, ...dates.map((date) => date.element)),
    element(
      "div",
      { class: "section-heading section-footer" },
      element(
        "div",
        {},
        element("p", { class: "row-title" }, "Виджет Dashboard", element("span", { class: "badge" }, "Автоматически")),
        element(
          "p",
          { class: "field-hint" },
          "Во вкладках «Сегодня» и «Просрочено» показываются все подходящие Task. Длинный список прокручивается внутри виджета.",
        ),
      ),
      createSubmitButton("Сохранить настройки планирования"),
    ),
  );

  return {
    element: createCard(
      "Настройки планирования",
      "Отключение даты скрывает поле, но не удаляет значения",
      "",
      form.element,
    ),
    update(snapshot) {
      const priorities = PRIORITIES.map((value): [string, string] => [value, PRIORITY_LABELS[value]]);
      // "normal" is shown when no priority is stored, and since saving reads the control, it is
      // then also what gets sent.
      form.showChoice(priority, priorities, snapshot.settings.defaultPriority ?? "normal");
      // The form is handed over because it alone knows which controls hold unsaved changes.
      for (const date of dates) date.update(snapshot, form);
    },
  };
}

function createDateSetting(field: DateField) {
  const label = DATE_LABELS[field];
  const box = element("input", { type: "checkbox", class: "checkbox" });
  // The field is part of the name, which keeps the boxes of the different dates apart within the
  // one form.
  box.name = `enabled:${field}`;
  const state = element("span", { class: "field-hint" });
  const milestone = createChoiceField(`${label}: контрольный статус`, `milestone:${field}`);
  return {
    element: element(
      "div",
      { class: "planning-date" },
      element(
        "label",
        { class: "planning-date-switch" },
        box,
        element("span", {}, element("b", {}, `${label}: дата`), state),
      ),
      milestone.element,
    ),
    field,
    // The milestone is sent even when the box is not ticked, so switching a date off doesn't drop
    // its milestone status from the patch.
    read: () => ({ enabled: box.checked, milestoneStatusId: milestone.select.value }),
    update(snapshot: TaskSnapshot, form: SettingsForm): void {
      const stored = snapshot.settings.dateFields?.[field];
      // Dates are on unless switched off explicitly: missing settings or a missing `enabled` give
      // true, and just a stored false gives false.
      const isEnabled = stored?.enabled !== false;
      form.showTick(box, isEnabled);
      // Follows the stored value, not the box: after a tick is changed, the text stays as it was
      // until an update brings the saved setting.
      state.textContent = isEnabled ? "Поле включено" : "Поле скрыто";
      form.showChoice(milestone, listStatusOptions(snapshot), stored?.milestoneStatusId ?? "");
    },
  };
}

/**
 * `look` may be empty; the trim then removes the space left at the end of the class list.
 */
function createCard(title: string, hint: string, look: string, ...content: HTMLElement[]): HTMLElement {
  return element(
    "section",
    { class: `panel section-card ${look}`.trim() },
    element("div", {}, element("h3", { class: "card-title" }, title), element("p", { class: "field-hint" }, hint)),
    ...content,
  );
}

function listStatusOptions(snapshot: TaskSnapshot): [string, string][] {
  return getWorkingStatuses(snapshot).map(({ id, label }) => [id, label]);
}
