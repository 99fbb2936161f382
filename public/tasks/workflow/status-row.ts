/*
 * Draws one status with its facts, an edit form for name and colour, and buttons to move, switch
 * or delete it. `createStatusRow` builds the parts once, and its `update` passes newer data to
 * each. Edits are saved here through the commands, while the buttons just carry an action name and
 * a status id in their data attributes. The checks for label length and the colour list are
 * exported for use by other forms too.
 */
import type { StatusRecord } from "../../../model/tasks/state.ts";
import { createButton, createIconButton } from "../../ui/buttons.ts";
import { createChoice } from "../../ui/choice.ts";
import { formatCount } from "../../ui/count.ts";
import { element, setAttributes } from "../../ui/element.ts";
import { notify } from "../../ui/notifications.ts";
import type { Row } from "../../ui/rows.ts";
import { createSettingsForm, createSubmitButton, type WorkflowTools } from "./settings-form.ts";

export interface ShownStatus {
  status: StatusRecord;
  /** What the settings use it for. */
  roles: string[];
  taskCount: number;
  /**
   * Place among the statuses that tasks go through; both flags are false for a final status.
   */
  isFirst: boolean;
  isLast: boolean;
  /** It is about to be deleted or switched off. */
  isSelected: boolean;
}

const COLORS = ["gray", "purple", "blue", "cyan", "green", "amber", "orange", "red", "pink"];
const MAX_LABEL_LENGTH = 80;

/** What was pasted stays whole in its field, and the user is told. */
export function isTooLong(name: string): boolean {
  // Exactly 80 characters pass and 81 are refused. Length is counted in UTF-16 units, so an emoji
  // takes two or more.
  if (name.length <= MAX_LABEL_LENGTH) return false;
  const message = `Название статуса не должно быть длиннее ${MAX_LABEL_LENGTH} символов.`;
  notify(message, { tone: "warning", icon: "!", duration: 5000 });
  return true;
}

/** The colours to choose from, and the status's own when it is none of them. */
export function listColors(own = "gray"): [string, string][] {
  // The set drops a colour that is already listed: "gray" leaves the nine standard ones, while
  // "teal" is added as a tenth at the end.
  return [...new Set([...COLORS, own])].map((color) => [color, color]);
}

/** One status of the workflow: what it is, and what can be done with it. */
export function createStatusRow({ status: { id, terminalType } }: ShownStatus, tools: WorkflowTools): Row<ShownStatus> {
  const title = element("h4", { class: "row-title" });
  const facts = element("p", { class: "metrics" });
  const edit = createEditForm(id, tools);
  // Chosen once, from the `terminalType` at creation; later updates don't swap the buttons for the
  // mark or back.
  const buttons = terminalType === null ? createTools(id) : createFinalMark(terminalType);
  const row = element(
    "article",
    { class: "row status-row", "data-status-id": id },
    element("span", { class: "tone-dot" }),
    element("div", { class: "row-main" }, title, facts),
    edit.element,
    buttons.element,
  );
  return {
    element: row,
    update(shown) {
      const { status } = shown;
      setAttributes(row, {
        "aria-label": status.label, // tells the tools of the rows apart for those who hear them
        "data-status-color": status.color || "gray",
        "data-status-enabled": status.enabled !== false,
        "data-selected": shown.isSelected,
      });
      title.textContent = status.label;
      title.title = status.label;
      // The facts are rebuilt in full, because roles and protection can make the list longer or
      // shorter.
      facts.replaceChildren(...listFacts(shown).map((fact) => element("span", {}, fact)));
      edit.update(status);
      buttons.update(shown);
    },
  };
}

/**
 * A missing `enabled` counts as switched on, here as elsewhere in the row. Roles stand between the
 * state and the task count.
 */
function listFacts({ status, roles, taskCount }: ShownStatus): string[] {
  return [
    status.systemKey === null ? "Пользовательский" : "Системный",
    status.enabled === false ? "Отключён" : "Включён",
    ...(status.protected ? ["Защищён"] : []),
    ...roles,
    formatCount(taskCount, "задача"),
  ];
}

/** The name of a system status is fixed. */
function createEditForm(id: string, tools: WorkflowTools) {
  const { store, commands, redraw } = tools;
  const label = element("input", { class: "input", autocomplete: "off" });
  label.name = "label";
  const color = createChoice("workflow");
  color.select.name = "color";

  async function save(): Promise<boolean> {
    // Looked up at the time of saving, since the status may have gone or changed after the row was
    // drawn.
    const status = store.getStatusMap().get(id);
    if (!status) return false;
    const name = label.value.trim();
    if (isTooLong(name)) return false;
    // For a system status the spread of false adds nothing, so the patch holds the colour alone; a
    // custom one sends colour and trimmed name.
    const patch = { color: color.select.value, ...(status.systemKey === null && { label: name }) };
    const isSaved = await commands.executeWorkflow(
      () => commands.updateWorkflowStatus(id, patch),
      `Статус «${status.label}» сохранён.`,
    );
    // When an empty name isn't accepted, the changes are dropped and the redraw puts the stored
    // name back. After other failures the typed text stays for another try. `form` is declared
    // further down, but is set by the time a submit can run this.
    if (!isSaved && name === "") {
      form.forgetChanges();
      redraw();
    }
    return isSaved;
  }

  const form = createSettingsForm("status-edit", tools, save, label, color.element, createSubmitButton("Сохранить"));
  form.element.className = "status-edit";
  form.element.dataset.statusId = id;
  return {
    element: form.element,
    update(status: StatusRecord): void {
      const isFixed = status.systemKey !== null;
      label.disabled = isFixed;
      label.hidden = isFixed;
      label.ariaLabel = `Название статуса ${status.label}`;
      form.showText(label, status.label);
      // An empty colour is turned into undefined so that the default "gray" of `listColors`
      // applies; an empty string would be added as an option of its own.
      form.showChoice(color, listColors(status.color || undefined), status.color || "gray");
      // The select and the dropdown trigger both get the label, renewed on each update because it
      // contains the status name.
      for (const control of color.element.querySelectorAll("select, button.tasks-dropdown-trigger")) {
        control.ariaLabel = `Цвет статуса ${status.label}`;
      }
    },
  };
}

function createTools(statusId: string) {
  const upButton = createIconButton("↑", "Переместить статус выше");
  const downButton = createIconButton("↓", "Переместить статус ниже");
  const switchButton = createButton("tasks-button");
  const deleteButton = createButton("delete-button", "Удалить");
  upButton.dataset.workflowAction = "move-up";
  downButton.dataset.workflowAction = "move-down";
  deleteButton.dataset.workflowAction = "prepare-delete";
  const buttons = [deleteButton, upButton, downButton, switchButton];
  // The id goes on each button, so a click can be traced to its status from the button alone.
  for (const button of buttons) button.dataset.statusId = statusId;
  return {
    element: element("div", { class: "status-tools" }, ...buttons),
    update({ status, isFirst, isLast }: ShownStatus): void {
      const isEnabled = status.enabled !== false;
      upButton.disabled = isFirst;
      downButton.disabled = isLast;
      switchButton.textContent = isEnabled ? "Отключить" : "Включить";
      // Switching off is marked as a preparation, like deleting, since tasks and roles may have to
      // move first. Switching on has an action of its own.
      switchButton.dataset.workflowAction = isEnabled ? "prepare-disable" : "enable";
      deleteButton.hidden = status.systemKey !== null;
    },
  };
}

/**
 * Any type other than "done" is shown as Trash.
 */
function createFinalMark(terminalType: string) {
  const text = `Финальный статус ${terminalType === "done" ? "Done" : "Trash"}`;
  return {
    element: element("div", { class: "status-tools" }, element("span", { class: "badge", "data-tone": "gray" }, text)),
    // Does nothing, as the text is fixed at creation, but lets the row update either kind of
    // button area in the same way.
    update() {},
  };
}
