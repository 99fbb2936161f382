/** What has changed in a draft since it was begun: this is sent, would be lost by closing, and stays as it is typed. */

import { isSameJson } from "../../../model/json.ts";
import type { CreateTaskPayload, UpdateTaskPayload } from "../../../model/tasks/api.ts";
import { asNewAttachment, serializeAttachment, type TaskDraft } from "./draft.ts";

/** A draft, and the state of the task that it started from. */
interface Change {
  draft: TaskDraft;
  baseline: TaskDraft;
}

/** Whether there is something that only "Сохранить" sends. The priority of a stored task is saved as it is chosen. */
export function hasExplicitChanges({ draft, baseline }: Change): boolean {
  return hasDraftChanges({ draft: { ...draft, priority: baseline.priority }, baseline });
}

/** Whether closing the panel would lose something. A status that was only chosen doesn't count. */
export function hasDraftChanges({ draft, baseline }: Change): boolean {
  return !isSameJson({ ...draft, statusId: baseline.statusId }, baseline);
}

/**
 * Only what differs once it is sent. The attachments above all stay out while they are the same: with them the server
 * checks every local file of the task, and refuses the whole change when one is gone.
 */
export function createPatch({ draft, baseline }: Change): UpdateTaskPayload {
  const before = serialize(baseline);
  const { priority: _, ...patch } = pickEdited(serialize(draft), before);
  return patch.dates ? { ...patch, dates: pickEdited(patch.dates, before.dates) } : patch;
}

export function createPayload(draft: TaskDraft): CreateTaskPayload {
  return { ...serialize(draft), ...(draft.statusId !== null && { statusId: draft.statusId }) };
}

/** Brings a draft in line with its task, which was changed elsewhere since. What was edited here stays. */
export function followTask(mine: TaskDraft, before: TaskDraft, theirs: TaskDraft): TaskDraft {
  const attachments = followList(mine.attachments, before.attachments, theirs.attachments, ({ draftKey }) => draftKey);
  const isStored = ({ id }: { id?: string }) => theirs.attachments.some((stored) => stored.id === id);
  return {
    ...theirs,
    ...pickEdited(mine, before),
    // Where to move the task is a choice of its own, which is over when the task has moved.
    statusId: theirs.statusId === before.statusId ? mine.statusId : theirs.statusId,
    projectIds: followList(mine.projectIds, before.projectIds, theirs.projectIds, (id) => id),
    // One that was edited here and removed there goes on as a new one: the server no longer knows it.
    attachments: attachments.map((attachment) => (isStored(attachment) ? attachment : asNewAttachment(attachment))),
    dates: { ...theirs.dates, ...pickEdited(mine.dates, before.dates) },
  };
}

function serialize({ statusId: _, ...draft }: TaskDraft) {
  return {
    ...draft,
    title: draft.title.trim(),
    projectIds: [...draft.projectIds],
    attachments: draft.attachments.map(serializeAttachment),
  };
}

function pickEdited<Draft extends object>(draft: Draft, before: Draft): Partial<Draft> {
  const edited = Object.entries(draft).filter(([name, value]) => !isSameJson(value, before[name as keyof Draft]));
  return Object.fromEntries(edited) as Partial<Draft>;
}

/** Their list without what was removed here, and with what was edited or added. */
function followList<Entry>(
  mine: readonly Entry[],
  before: readonly Entry[],
  theirs: readonly Entry[],
  keyOf: (entry: Entry) => string,
): Entry[] {
  const findIn = (list: readonly Entry[], wanted: Entry) => list.find((entry) => keyOf(entry) === keyOf(wanted));
  const edited = mine.filter((entry) => !isSameJson(entry, findIn(before, entry)));
  const kept = theirs.filter((entry) => findIn(mine, entry) || !findIn(before, entry));
  return [...kept.map((entry) => findIn(edited, entry) ?? entry), ...edited.filter((entry) => !findIn(theirs, entry))];
}
