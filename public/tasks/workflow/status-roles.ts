/** What the settings use a status for, and which status can take its place. */

import { DATE_FIELDS, type DateField, type StatusRecord } from "../../../model/tasks/state.ts";
import { getWorkingStatuses, type TaskSnapshot } from "../snapshot.ts";
import { DATE_LABELS } from "../task-dates.ts";

export interface StatusRole {
  key: "defaultStatusId" | DateField;
  label: string;
}

export function listRoles({ settings }: TaskSnapshot, statusId: string): StatusRole[] {
  const roles: StatusRole[] = [];
  if (settings.defaultStatusId === statusId) roles.push({ key: "defaultStatusId", label: "Статус по умолчанию" });
  for (const field of DATE_FIELDS) {
    if (settings.dateFields?.[field]?.milestoneStatusId === statusId) {
      roles.push({ key: field, label: `${DATE_LABELS[field]}: контрольный статус` });
    }
  }
  return roles;
}

/** Where the tasks and roles of a status can go. */
export function listSuccessors(snapshot: TaskSnapshot, statusId: string): StatusRecord[] {
  return getWorkingStatuses(snapshot).filter(({ id }) => id !== statusId);
}

/**
 * The nearest status that can take over all milestones of this one: those of start, due and release must stay in their
 * order.
 */
export function findMilestoneSuccessor(snapshot: TaskSnapshot, status: StatusRecord): StatusRecord | undefined {
  const { settings, statuses } = snapshot;
  const milestones = DATE_FIELDS.map((field) => {
    const id = settings.dateFields?.[field]?.milestoneStatusId;
    return statuses.find((candidate) => candidate.id === id)?.position ?? status.position;
  });
  const earlier = Math.max(...milestones.filter((position) => position < status.position), Number.NEGATIVE_INFINITY);
  const later = Math.min(...milestones.filter((position) => position > status.position), Number.POSITIVE_INFINITY);
  const candidates = listSuccessors(snapshot, status.id).filter(
    ({ position }) => position >= earlier && position <= later,
  );
  return candidates.find(({ position }) => position > status.position) ?? candidates.at(-1);
}
