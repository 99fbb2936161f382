/*
 * Offers a card that restores the standard workflow and moves the tasks of custom statuses to one
 * target. `update` writes the current counts and fills the target list; submitting asks for
 * confirmation, then sends the reset command with the selected target. Both steps count custom
 * statuses by the same rule.
 */
import { confirm } from "../../ui/choice-dialog.ts";
import { element } from "../../ui/element.ts";
import type { TaskSnapshot } from "../snapshot.ts";
import { createChoiceField, createSettingsForm, createSubmitButton, type WorkflowTools } from "./settings-form.ts";

/**
 * Fixed ids and labels instead of statuses from the snapshot, so the list stays the same however
 * the current statuses are named, ordered or switched.
 */
const TARGETS: [string, string][] = [
  ["status_backlog", "Backlog"],
  ["status_specification", "Specification"],
  ["status_to_do", "To do"],
  ["status_in_progress", "In progress"],
  ["status_ready_to_release", "Ready to release"],
  ["status_release", "Выпуск"],
];

/** Puts the workflow back that the program came with. */
export function createResetCard(tools: WorkflowTools) {
  const { store, commands } = tools;
  const text = element("p", { class: "section-text" });
  const target = createChoiceField("Куда перенести задачи пользовательских статусов", "migrationTargetStatusId");

  async function reset(): Promise<boolean> {
    // Counted from the store at the moment of submitting, so the dialog doesn't depend on the
    // snapshot last drawn.
    const { customCount } = countCustom(store.getState().snapshot);
    const isConfirmed = await confirm({
      eyebrow: "Восстановление стандартного workflow",
      title: "Восстановить стандартный workflow?",
      text: `Пользовательские статусы будут удалены: ${customCount}. Системные названия, цвета и порядок будут восстановлены.`,
      confirmLabel: "Восстановить workflow",
      description: "Приоритеты, включённость дат, настройки доски и виджета сохранятся",
      danger: true,
    });
    if (!isConfirmed) return false;
    return commands.executeWorkflow(
      () => commands.resetWorkflow({ migrationTargetStatusId: target.select.value }),
      "Стандартный workflow восстановлен.",
    );
  }

  const form = createSettingsForm(
    "reset",
    tools,
    reset,
    target.element,
    createSubmitButton("Восстановить стандартный workflow", "delete-button"),
  );
  form.element.className = "workflow-decision";
  return {
    element: element(
      "section",
      { class: "panel section-card" },
      element(
        "div",
        {},
        element(
          "div",
          { class: "form-heading" },
          element("h3", { class: "card-title" }, "Восстановление стандартного workflow"),
          element("span", { class: "badge", "data-tone": "red" }, "Опасное действие"),
        ),
        text,
      ),
      form.element,
    ),
    update(snapshot: TaskSnapshot): void {
      const { customCount, taskCount } = countCustom(snapshot);
      text.textContent = `Будут восстановлены 8 системных статусов. Пользовательских статусов: ${customCount}; задач для переноса: ${taskCount}.`;
      // Backlog is preselected until the user picks another target; the form then keeps that pick
      // through later updates.
      form.showChoice(target, TARGETS, "status_backlog");
    },
  };
}

/**
 * A status is custom when its `systemKey` is null. Two such statuses, one empty and one with three
 * tasks, give a `customCount` of 2 and a `taskCount` of 3.
 */
function countCustom({ statuses, tasks }: TaskSnapshot): { customCount: number; taskCount: number } {
  const custom = new Set(statuses.filter(({ systemKey }) => systemKey === null).map(({ id }) => id));
  return { customCount: custom.size, taskCount: tasks.filter(({ statusId }) => custom.has(statusId)).length };
}
