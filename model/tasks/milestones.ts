/** The control statuses: each date counts as kept once its task has reached the status that the settings name for it. */

import { DATE_FIELDS, type StatusRecord, type TaskRecord, type TaskSettings } from "./state.ts";

export function hasReachedMilestone(
  task: TaskRecord,
  milestoneStatusId: string,
  statuses: ReadonlyMap<string, StatusRecord>,
): boolean {
  const status = statuses.get(task.statusId);
  const milestone = statuses.get(milestoneStatusId);
  if (!status || !milestone || status.terminalType === "trash") return false;
  if (status === milestone || status.terminalType === "done") return true;
  return status.position >= milestone.position && (milestone.systemKey === null || isPartOfWorkflow(status, statuses));
}

/**
 * A status of the user's own is added behind all others, for waiting or whatever else it may be for. Only where it was put
 * among those that the program came with, its place says how far a task has come.
 */
function isPartOfWorkflow(status: StatusRecord, statuses: ReadonlyMap<string, StatusRecord>): boolean {
  if (status.systemKey !== null) return true;
  for (const { systemKey, terminalType, position } of statuses.values()) {
    if (systemKey !== null && terminalType === null && position > status.position) return true;
  }
  return false;
}

/**
 * Whether the control statuses of the dates, given by their positions, follow one another as the dates do. A date that is
 * switched off asks for nothing.
 */
export function areMilestonesInOrder(dateFields: TaskSettings["dateFields"], positions: number[]): boolean {
  const inUse = positions.filter((_, index) => dateFields[DATE_FIELDS[index] ?? "startDate"].enabled);
  return inUse.every((position, index) => position >= (inUse[index - 1] ?? 0));
}
