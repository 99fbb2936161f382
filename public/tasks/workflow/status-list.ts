/*
 * Shows the statuses as rows below a form that creates another one. On `update` the snapshot is
 * turned into one record per status, with its task count, role labels and place in the order, and
 * the rows are drawn from these records. Creating a status goes through the commands, and the list
 * picks it up from a later snapshot.
 */
import type { StatusRecord } from "../../../model/tasks/state.ts";
import { element } from "../../ui/element.ts";
import { createField } from "../../ui/fields.ts";
import { icon } from "../../ui/icons.ts";
import { createRows } from "../../ui/rows.ts";
import type { TaskSnapshot } from "../snapshot.ts";
import { createChoiceField, createSettingsForm, createSubmitButton, type WorkflowTools } from "./settings-form.ts";
import { listRoles } from "./status-roles.ts";
import { createStatusRow, isTooLong, listColors, type ShownStatus } from "./status-row.ts";

/** All statuses in the order of the board, and a form for another one. */
export function createStatusList(tools: WorkflowTools) {
  const creation = createCreationForm(tools);
  const list = element("div", { class: "panel rows status-rows" });
  // Rows are matched by status id, so a status keeps its identity when its label, colour or
  // position changes.
  const showRows = createRows(
    list,
    ({ status }: ShownStatus) => status.id,
    (shown) => createStatusRow(shown, tools),
  );
  return {
    elements: [creation.element, list],
    update(snapshot: TaskSnapshot, selectedId: string | null): void {
      creation.update();
      showRows(listStatuses(snapshot, selectedId));
    },
  };
}

/** Those that tasks go through, in their order; the switched-off ones keep their places. */
export function listMovableStatuses({ statuses }: TaskSnapshot): StatusRecord[] {
  return sortByPosition(statuses.filter(({ terminalType }) => terminalType === null));
}

function listStatuses(snapshot: TaskSnapshot, selectedId: string | null): ShownStatus[] {
  const counts = new Map<string, number>();
  // Counts in one pass instead of searching the tasks for each status: tasks in a, b, a give a 2
  // and b 1. Statuses without tasks are missing from the map and get 0 below.
  for (const { statusId } of snapshot.tasks) counts.set(statusId, (counts.get(statusId) ?? 0) + 1);
  const movable = listMovableStatuses(snapshot);
  const final = sortByPosition(snapshot.statuses.filter(({ terminalType }) => terminalType !== null));
  // Final statuses come last whatever their position. First and last refer to the movable ones, so
  // a final status is neither, and a lone movable status is both.
  return [...movable, ...final].map((status) => ({
    status,
    roles: listRoles(snapshot, status.id).map(({ label }) => label),
    taskCount: counts.get(status.id) ?? 0,
    isFirst: status === movable[0],
    isLast: status === movable.at(-1),
    isSelected: status.id === selectedId,
  }));
}

function sortByPosition(statuses: StatusRecord[]): StatusRecord[] {
  // `sort` reorders the array it is given. The callers pass the fresh result of a `filter`;
  // passing `snapshot.statuses` itself would reorder the snapshot.
  return statuses.sort((left, right) => left.position - right.position);
}

function createCreationForm(tools: WorkflowTools) {
  const { commands } = tools;
  const label = element("input", {
    class: "input",
    autocomplete: "off",
    placeholder: "Новый пользовательский статус",
  });
  label.name = "label";
  label.required = true;
  const color = createChoiceField("Цвет", "color");

  async function create(): Promise<boolean> {
    const status = { label: label.value.trim(), color: color.select.value };
    // Spaces alone satisfy `required` but are empty after trimming. Returning false keeps the
    // typed text in the field.
    if (status.label === "" || isTooLong(status.label)) return false;
    return commands.executeWorkflow(() => commands.createWorkflowStatus(status), `Статус «${status.label}» создан.`);
  }

  const form = createSettingsForm(
    "create-status",
    tools,
    create,
    createField("Название", label),
    color.element,
    createSubmitButton(" Добавить статус", "tasks-button tasks-button-primary", icon("+")),
  );
  form.element.className = "filters";
  return {
    element: form.element,
    update(): void {
      // The stored value is empty, so the field clears on the first update after a successful
      // save, once the form no longer counts it as changed.
      form.showText(label, "");
      form.showChoice(color, listColors(), "purple");
    },
  };
}
