import { isSameJson } from "../../../model/json.ts";
import { type AttachmentDraft, serializeAttachment, type TaskDraft } from "./draft.ts";

/**
 * Brings a draft in line with its task, which was changed elsewhere since: what the user has not touched shows the new
 * values, and what they have stays as typed.
 */
export function followTask(draft: TaskDraft, before: TaskDraft, now: TaskDraft): TaskDraft {
  const follow = <Value>(mine: Value, old: Value, theirs: Value) => (isSameJson(mine, old) ? theirs : mine);
  const followDate = (field: keyof TaskDraft["dates"]) =>
    follow(draft.dates[field], before.dates[field], now.dates[field]);
  return {
    title: follow(draft.title, before.title, now.title),
    description: follow(draft.description, before.description, now.description),
    // Where to move the task is a choice of its own, which is over when the task has moved.
    statusId: now.statusId === before.statusId ? draft.statusId : now.statusId,
    priority: follow(draft.priority, before.priority, now.priority),
    projectIds: followProjects(draft.projectIds, before.projectIds, now.projectIds),
    attachments: followAttachments(draft.attachments, before.attachments, now.attachments),
    dates: {
      startDate: followDate("startDate"),
      dueDate: followDate("dueDate"),
      releaseDate: followDate("releaseDate"),
    },
  };
}

function followProjects(mine: string[], before: string[], theirs: string[]): string[] {
  const kept = theirs.filter((id) => mine.includes(id) || !before.includes(id));
  const added = mine.filter((id) => !before.includes(id) && !theirs.includes(id));
  return [...kept, ...added];
}

function followAttachments(
  mine: AttachmentDraft[],
  before: AttachmentDraft[],
  theirs: AttachmentDraft[],
): AttachmentDraft[] {
  const find = (list: AttachmentDraft[], id: string | undefined) => list.find((entry) => id && entry.id === id);
  const isTouched = (entry: AttachmentDraft) => {
    const old = find(before, entry.id);
    return !old || !isSameJson(serializeAttachment(entry), serializeAttachment(old));
  };
  const kept = theirs.flatMap((entry) => {
    const own = find(mine, entry.id);
    if (!own) return find(before, entry.id) ? [] : [entry]; // removed here, or added there
    return [isTouched(own) ? own : entry];
  });
  // One that was changed here and removed there goes on as a new one: the server no longer knows it.
  const added = mine.filter((entry) => !find(theirs, entry.id) && isTouched(entry)).map(({ id: _, ...entry }) => entry);
  return [...kept, ...added];
}
