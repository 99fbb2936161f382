/*
 * Builds the panel that moves the tasks and settings roles of one status elsewhere and then
 * deletes it or switches it off. `update` draws the fields from a snapshot and records what it
 * drew in `shown`; submitting the form runs `migrate`, which takes `shown` and the selected
 * values, asks for confirmation and sends a single command. Until the first `update` a submit does
 * nothing. The panel calls `close` once the command has succeeded.
 */
import type { SettingsPatch } from "../../../model/tasks/api.ts";
import type { StatusRecord } from "../../../model/tasks/state.ts";
import { createButton } from "../../ui/buttons.ts";
import type { Choice } from "../../ui/choice.ts";
import { confirm } from "../../ui/choice-dialog.ts";
import { formatCount } from "../../ui/count.ts";
import { element } from "../../ui/element.ts";
import { placeChildren } from "../../ui/slots.ts";
import type { TaskSnapshot } from "../snapshot.ts";
import { createChoiceField, createSettingsForm, createSubmitButton, type WorkflowTools } from "./settings-form.ts";
import { findMilestoneSuccessor, listRoles, listSuccessors, type StatusRole } from "./status-roles.ts";

export type MigrationMode = "delete" | "disable";

const TEXTS = {
  delete: { verb: "Удалить", eyebrow: "Удаление пользовательского статуса", done: "Custom status удалён." },
  disable: { verb: "Отключить", eyebrow: "Отключение статуса", done: "Статус отключён." },
};

/** Asks where the tasks and roles of a status go before it is deleted or switched off. */
export function createMigration(statusId: string, mode: MigrationMode, tools: WorkflowTools, close: () => void) {
  const { store, commands } = tools;
  const { verb, eyebrow, done } = TEXTS[mode];
  const title = element("h3", { class: "card-title" });
  const target = createChoiceField("", "targetStatusId");
  // Role fields are made when first needed and then reused. The form remembers unsaved changes by
  // their select element, so a new field on each redraw would lose the user's choice.
  const replacements = new Map<StatusRole["key"], Choice>();
  const error = element(
    "p",
    { class: "form-error", role: "alert" },
    "Нет другого включённого рабочего статуса. Сначала включите или создайте статус.",
  );
  const submitLook = mode === "delete" ? "delete-button" : "tasks-button tasks-button-primary";
  const submitButton = createSubmitButton(`${verb} статус`, submitLook);
  const cancelButton = createButton("tasks-button tasks-button-secondary", "Отмена");
  cancelButton.dataset.workflowAction = "cancel-migration";
  const actions = element("div", { class: "form-actions" }, cancelButton, submitButton);
  /** As it was last drawn: what the user has agreed to. */
  let shown: { status: StatusRecord; roles: StatusRole[]; taskCount: number } | null = null;

  async function migrate(): Promise<boolean> {
    if (!shown) return false;
    // Taken apart, with the target and the patch, before the dialog is awaited. A redraw meanwhile
    // replaces `shown`, but the command still matches what the dialog describes.
    const { status, roles, taskCount } = shown;
    const targetStatusId = taskCount > 0 && target.select.value !== "" ? target.select.value : undefined;
    const workflowSettingsPatch = buildSettingsPatch(roles);
    const isConfirmed = await confirm({
      eyebrow,
      title: `${verb} «${status.label}»?`,
      text: "Настройки и задачи будут изменены атомарно.",
      confirmLabel: verb,
      description: taskCount > 0 ? `Будет перенесено задач: ${taskCount}` : "Задач для миграции нет",
      danger: mode === "delete",
    });
    if (!isConfirmed) return false;
    const isDone = await commands.executeWorkflow(
      () =>
        mode === "delete"
          ? commands.deleteWorkflowStatus(statusId, { targetStatusId, workflowSettingsPatch })
          : commands.updateWorkflowStatus(statusId, {
              enabled: false,
              migrationTargetStatusId: targetStatusId,
              workflowSettingsPatch,
            }),
      done,
    );
    // After a failure the panel stays open with its choices, and the returned false keeps them
    // marked as unsaved.
    if (isDone) close();
    return isDone;
  }

  // A status that is the default and also the milestone of one date gives a patch with
  // `defaultStatusId` and one entry in `dateFields`. Roles without a selected successor are
  // skipped.
  function buildSettingsPatch(roles: StatusRole[]): SettingsPatch | undefined {
    const patch: SettingsPatch = {};
    for (const { key } of roles) {
      const successorId = replacements.get(key)?.select.value;
      if (!successorId) continue;
      // The spread keeps the dates gathered in earlier rounds; without it just the last date role
      // would reach the patch.
      if (key === "defaultStatusId") patch.defaultStatusId = successorId;
      else patch.dateFields = { ...patch.dateFields, [key]: { milestoneStatusId: successorId } };
    }
    return roles.length > 0 ? patch : undefined;
  }

  const form = createSettingsForm("migration", tools, migrate);
  form.element.dataset.statusId = statusId;
  form.element.dataset.mode = mode;

  function showChoice(choice: Choice, successors: StatusRecord[], wantedId: string | undefined): HTMLElement {
    // The wanted status may not be among the successors: when the default status itself is being
    // removed, the first successor is preselected instead.
    const wanted = successors.find(({ id }) => id === wantedId) ?? successors[0];
    form.showChoice(
      choice,
      successors.map(({ id, label }) => [id, label]),
      wanted?.id ?? "",
    );
    return choice.element;
  }

  function showReplacement({ key, label }: StatusRole, snapshot: TaskSnapshot, status: StatusRecord): HTMLElement {
    const choice = replacements.get(key) ?? createChoiceField(`Замена: ${label}`, `replacement:${key}`);
    replacements.set(key, choice);
    const successors = listSuccessors(snapshot, statusId);
    // Milestones have to keep their order, so the suggestion stays between the neighbouring ones.
    // For a status at position 3 with other milestones at 2 and 5, and working statuses at 1, 2, 4
    // and 5, it is the one at 4. This is a preselection; the list still offers all successors.
    const wanted = key === "defaultStatusId" ? successors[0] : findMilestoneSuccessor(snapshot, status);
    return showChoice(choice, successors, wanted?.id);
  }

  return {
    element: element(
      "section",
      { class: "migration", "data-status-id": statusId },
      element(
        "div",
        {},
        title,
        element("p", { class: "section-text" }, "Зависимости и задачи будут изменены одной атомарной операцией."),
      ),
      form.element,
    ),
    statusId,

    /** False when the status is gone. */
    update(snapshot: TaskSnapshot, isWaiting: boolean): boolean {
      const status = store.getStatusMap(snapshot).get(statusId);
      if (!status) return false;
      const roles = listRoles(snapshot, statusId);
      const taskCount = snapshot.tasks.filter((task) => task.statusId === statusId).length;
      shown = { status, roles, taskCount };
      const successors = listSuccessors(snapshot, statusId);
      // A lack of successors matters just when something has to move. With no tasks and no roles
      // the status can go even if no other is left; a single task is enough to block it.
      const isStuck = successors.length === 0 && (taskCount > 0 || roles.length > 0);
      title.textContent = `${verb} «${status.label}»`;
      submitButton.disabled = isWaiting || isStuck;
      const label = target.element.querySelector(".field-label");
      if (label) label.textContent = `Куда перенести ${formatCount(taskCount, "задачу")}`;
      const choices = [
        taskCount > 0 && showChoice(target, successors, snapshot.settings.defaultStatusId),
        ...roles.map((role) => showReplacement(role, snapshot, status)),
      ];
      // The message takes the place of all choices when stuck, while the actions stay, so that the
      // panel can still be cancelled.
      placeChildren(form.element, [...(isStuck ? [error] : choices), actions]);
      return true;
    },
  };
}
