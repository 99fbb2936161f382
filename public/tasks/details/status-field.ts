import type { StatusRecord } from "../../../model/tasks/state.ts";
import { element } from "../../ui/element.ts";
import { getBoardStatuses } from "../snapshot.ts";
import { createAction, createChoice } from "./controls.ts";
import type { DetailsView, Section } from "./view.ts";

export function createStatusField(): Section {
  const choice = createChoice("statusId", "details", { "aria-label": "Статус" });
  const move = createAction("move", "Переместить");
  return {
    element: element(
      "div",
      { class: "field" },
      element("span", { class: "field-label" }, "Статус"),
      element("div", { class: "tasks-details-row" }, choice.element, move),
    ),
    update(view) {
      const { task, draft } = view;
      const options = offerStatuses(view);
      const isInTrash = options.some(({ id, terminalType }) => id === task?.statusId && terminalType === "trash");
      choice.show(
        options.map(({ id, label }) => [id, label]),
        draft.statusId,
        isInTrash,
      );
      move.hidden = !task;
      move.disabled = isInTrash || draft.statusId === task?.statusId;
    },
  };
}

/** The task's own status is always among them, also when it is switched off or has no column. */
function offerStatuses({ task, draft, snapshot }: DetailsView): StatusRecord[] {
  const own = task ? task.statusId : draft.statusId;
  const columns = new Set(getBoardStatuses(snapshot));
  const isOffered = (status: StatusRecord) =>
    columns.has(status) && (task ? status.terminalType !== "trash" : status.terminalType === null);
  return snapshot.statuses
    .filter((status) => status.id === own || isOffered(status))
    .sort((left, right) => left.position - right.position);
}
