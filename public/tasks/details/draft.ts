/** What is typed into the details panel before it is saved. */

import type { AttachmentInput } from "../../../model/tasks/api.ts";
import type { AttachmentRecord, AttachmentType, DateField, Priority, TaskRecord } from "../../../model/tasks/state.ts";
import type { TaskSnapshot } from "../snapshot.ts";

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

/** To be stored anew: the server no longer knows it. */
export function asNewAttachment({ id: _, ...attachment }: AttachmentDraft): AttachmentDraft {
  return attachment;
}

/** The form in which attachments are compared and sent. */
export function serializeAttachment({ id, type, title, target }: AttachmentDraft): AttachmentInput {
  return { ...(id ? { id } : {}), type, title: title.trim(), target: target.trim() };
}
