/** What is typed into the details panel before it is saved. */

import type { AttachmentInput } from "../../../model/tasks/api.ts";
import type { AttachmentRecord, AttachmentType, DateField, Priority, TaskRecord } from "../../../model/tasks/state.ts";
import type { TaskSnapshot } from "../snapshot.ts";

/** Neither a draft nor what is in it ever changes: an edit makes a new one. So the draft before it can share the rest. */
export interface TaskDraft {
  readonly title: string;
  readonly description: string;
  /** Where to create the task or to move it; null when there is no such place. */
  readonly statusId: string | null;
  readonly priority: Priority;
  readonly projectIds: readonly string[];
  readonly attachments: readonly AttachmentDraft[];
  readonly dates: Readonly<Record<DateField, string | null>>;
}

export interface AttachmentDraft {
  /** Only of an attachment that the server has saved. */
  readonly id?: string;
  /** Names the row while the panel lives. */
  readonly draftKey: string;
  readonly type: AttachmentType;
  readonly title: string;
  readonly target: string;
}

export function createDraft(task: TaskRecord): TaskDraft {
  const { title, description, statusId, priority, projectIds, dates } = task;
  const { startDate, dueDate, releaseDate } = dates;
  const attachments = task.attachments.map(draftSavedAttachment);
  return {
    title,
    description,
    statusId,
    priority,
    projectIds,
    attachments,
    dates: { startDate, dueDate, releaseDate },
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

export function editAttachment(
  draft: TaskDraft,
  draftKey: string | undefined,
  edited: Partial<AttachmentDraft>,
): TaskDraft {
  const edit = (entry: AttachmentDraft) => (entry.draftKey === draftKey ? { ...entry, ...edited } : entry);
  return { ...draft, attachments: draft.attachments.map(edit) };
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
