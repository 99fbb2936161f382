/** What is typed into the details panel before it is saved. */

import { isSameJson } from "../../../model/json.ts";
import type { AttachmentInput, UpdateTaskPayload } from "../../../model/tasks/api.ts";
import {
  type AttachmentRecord,
  type AttachmentType,
  DATE_FIELDS,
  type DateField,
  type Priority,
  type TaskRecord,
} from "../../../model/tasks/state.ts";
import type { TaskSnapshot } from "../store/snapshot.ts";

/** A draft, and the state of the task that it started from. */
interface Change {
  draft: TaskDraft;
  baseline: TaskDraft;
}

export interface AttachmentDraft {
  /** Only of an attachment that the server has saved. */
  id?: string;
  /** Names the row while the panel lives. */
  draftKey: string;
  type: AttachmentType;
  title: string;
  target: string;
}

export interface TaskDraft {
  title: string;
  description: string;
  /** Where to create the task or to move it; null when there is no such place. */
  statusId: string | null;
  priority: Priority;
  projectIds: string[];
  attachments: AttachmentDraft[];
  dates: Record<DateField, string | null>;
}

export function createDraft(task: TaskRecord): TaskDraft {
  const { title, description, statusId, priority, projectIds, attachments, dates } = task;
  return {
    title,
    description,
    statusId,
    priority,
    projectIds: [...projectIds],
    attachments: attachments.map(draftSavedAttachment),
    dates: { startDate: dates.startDate, dueDate: dates.dueDate, releaseDate: dates.releaseDate },
  };
}

export function createEmptyDraft({ settings }: TaskSnapshot, statusId: string | null): TaskDraft {
  return {
    title: "",
    description: "",
    statusId,
    priority: settings.defaultPriority ?? "normal",
    projectIds: [],
    attachments: [],
    dates: { startDate: null, dueDate: null, releaseDate: null },
  };
}

let newAttachmentCount = 0;

export function draftNewAttachment(type: AttachmentType, title = "", target = ""): AttachmentDraft {
  newAttachmentCount += 1;
  return { draftKey: `new:${newAttachmentCount}`, type, title, target };
}

function draftSavedAttachment({ id, type, title, target }: AttachmentRecord): AttachmentDraft {
  return { id, draftKey: `saved:${id}`, type, title, target };
}

/** The form in which attachments are compared and sent. */
export function serializeAttachment({ id, type, title, target }: AttachmentDraft): AttachmentInput {
  return { ...(id ? { id } : {}), type, title: title.trim(), target: target.trim() };
}

/** Whether there is something that only "Сохранить" sends. */
export function hasExplicitChanges({ draft, baseline }: Change): boolean {
  return (
    draft.title !== baseline.title ||
    draft.description !== baseline.description ||
    !isSameJson(draft.dates, baseline.dates) ||
    !isSameJson(draft.projectIds, baseline.projectIds) ||
    hasAttachmentChanges({ draft, baseline })
  );
}

/** Whether closing the panel would lose something. A status that was only chosen doesn't count. */
export function hasDraftChanges({ draft, baseline }: Change): boolean {
  return draft.priority !== baseline.priority || hasExplicitChanges({ draft, baseline });
}

/**
 * Only what differs. Attachments above all stay out while they are unchanged: with them the server checks every local
 * file of the task, and refuses the whole change when one is gone.
 */
export function createPatch({ draft, baseline }: Change): UpdateTaskPayload {
  const patch: UpdateTaskPayload = {};
  const title = draft.title.trim();
  if (title !== baseline.title) patch.title = title;
  if (draft.description !== baseline.description) patch.description = draft.description;
  if (!isSameJson(draft.projectIds, baseline.projectIds)) patch.projectIds = [...draft.projectIds];
  if (hasAttachmentChanges({ draft, baseline })) patch.attachments = draft.attachments.map(serializeAttachment);
  const changedDates = DATE_FIELDS.filter((field) => draft.dates[field] !== baseline.dates[field]);
  if (changedDates.length > 0)
    patch.dates = Object.fromEntries(changedDates.map((field) => [field, draft.dates[field]]));
  return patch;
}

function hasAttachmentChanges({ draft, baseline }: Change): boolean {
  return !isSameJson(draft.attachments.map(serializeAttachment), baseline.attachments.map(serializeAttachment));
}
