/** The places of the statuses in the workflow: working ones, then Done, then Trash. */

import { spaceStatuses } from "../../model/tasks/moves.ts";
import { getTerminalStatus } from "../../model/tasks/selectors.ts";
import type { StatusRecord, TaskState } from "../../model/tasks/state.ts";
import { getStatusOrThrow, requireString, serviceError } from "./input.ts";
import { buildWorkflowSlice } from "./public-state.ts";

/** The middle between the last working status and Done; every status is spaced anew when nothing lies between them. */
export function chooseCustomStatusPosition(state: TaskState): number {
  const middle = () => {
    const left = Math.max(0, ...state.statuses.filter(isWorking).map(({ position }) => position));
    const right = getTerminalStatus(state, "done")?.position ?? 0;
    const position = Math.floor((left + right) / 2);
    return position > left && position < right ? position : null;
  };
  const position = middle();
  if (position !== null) return position;
  spaceStatuses(buildWorkflowSlice(state).statuses);
  return middle() as number;
}

/** A free place before Done. */
export function requirePosition({ statuses, settings }: TaskState, position: unknown, status: StatusRecord): number {
  if (!Number.isInteger(position) || (position as number) <= 0) {
    const message = "position должен быть положительным целым числом.";
    serviceError(message, "TASK_STATUS_POSITION_INVALID", { position }, 422);
  }
  if (statuses.some((other) => other.id !== status.id && other.position === position)) {
    serviceError("Status position уже используется.", "TASK_STATUS_POSITION_DUPLICATE", { position }, 409);
  }
  const donePosition = getStatusOrThrow({ statuses }, settings.doneStatusId).position;
  if ((position as number) >= donePosition) {
    const message = "Рабочий status должен находиться перед Done.";
    serviceError(message, "TASK_WORKFLOW_ORDER_INVALID", { position, donePosition }, 422);
  }
  return position as number;
}

/** The listed statuses, when the list holds every working status exactly once. */
export function requireWorkingOrder({ statuses }: TaskState, orderedStatusIds: unknown[]): StatusRecord[] {
  const listedIds = orderedStatusIds.map((id, index) =>
    requireString(id, `orderedStatusIds[${index}]`, { required: true }),
  );
  const working = new Map(statuses.filter(isWorking).map((status) => [status.id, status]));
  const duplicateIds = listedIds.filter((id, index) => listedIds.indexOf(id) < index);
  const missingIds = [...working.keys()].filter((id) => !listedIds.includes(id));
  const unknownIds = listedIds.filter((id) => !working.has(id));
  if (duplicateIds.length + missingIds.length + unknownIds.length > 0) {
    const message = "orderedStatusIds должен содержать каждый рабочий status ровно один раз.";
    serviceError(message, "TASK_STATUS_ORDER_INVALID", { duplicateIds, missingIds, unknownIds }, 422);
  }
  return listedIds.flatMap((id) => working.get(id) ?? []);
}

export function isWorking({ terminalType }: StatusRecord): boolean {
  return terminalType === null;
}
