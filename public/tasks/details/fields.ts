/**
 * What the panel does with each field of a task that can be changed: one list for what is sent, what closing would lose,
 * and what follows a task that changes elsewhere. A field that the server learns to take gets its entry here: the compiler
 * asks for it, and then for its value in a draft and, if it is a text, for its control.
 */

import { isSameJson } from "../../../model/json.ts";
import type { CreateTaskPayload, UpdateTaskPayload } from "../../../model/tasks/api.ts";
import { DATE_FIELDS } from "../../../model/tasks/state.ts";
import { type AttachmentDraft, serializeAttachment, type TaskDraft } from "./draft.ts";

type FieldName = keyof UpdateTaskPayload;

/** A field that is typed, and not chosen from what there is. */
export type TextName = { [Name in FieldName]: string extends TaskDraft[Name] ? Name : never }[FieldName];

interface Field<Value, Sent> {
  /** The form in which the server takes it; of a value with parts, those that differ from `before` will do. */
  send(value: Value, before?: Value): Sent;
  /** What is shown when the task was changed elsewhere: theirs, but never in place of what was edited here. */
  follow(mine: Value, before: Value, theirs: Value): Value;
}

const FIELDS: { readonly [Name in FieldName]: Field<TaskDraft[Name], Required<UpdateTaskPayload>[Name]> } = {
  title: { send: (title) => title.trim(), follow: keepEdited },
  description: { send: (description) => description, follow: keepEdited },
  priority: { send: (priority) => priority, follow: keepEdited },
  projectIds: { send: (ids) => [...ids], follow: followProjects },
  /**
   * They above all stay out of a change while they are the same: with them the server checks every local file of the
   * task, and refuses the whole change when one is gone.
   */
  attachments: { send: (attachments) => attachments.map(serializeAttachment), follow: followAttachments },
  dates: { send: sendDates, follow: followDates },
};

const NAMES = Object.keys(FIELDS) as FieldName[];
/** The priority of a stored task is saved as soon as it is chosen. */
const SAVED_BY_BUTTON = NAMES.filter((name) => name !== "priority");

/** A draft, and the state of the task that it started from. */
interface Change {
  draft: TaskDraft;
  baseline: TaskDraft;
}

const isEdited = ({ draft, baseline }: Change, name: FieldName) => !isSameJson(draft[name], baseline[name]);

/** Whether there is something that only "Сохранить" sends. */
export function hasExplicitChanges(change: Change): boolean {
  return SAVED_BY_BUTTON.some((name) => isEdited(change, name));
}

/** Whether closing the panel would lose something. A status that was only chosen doesn't count. */
export function hasDraftChanges(change: Change): boolean {
  return NAMES.some((name) => isEdited(change, name));
}

/** Only what differs once it is sent. */
export function createPatch({ draft, baseline }: Change): UpdateTaskPayload {
  const changed = SAVED_BY_BUTTON.filter((name) => !isSameJson(send(name, draft), send(name, baseline)));
  return Object.fromEntries(changed.map((name) => [name, send(name, draft, baseline)]));
}

export function createPayload(draft: TaskDraft): CreateTaskPayload {
  const { title, ...fields } = Object.fromEntries(NAMES.map((name) => [name, send(name, draft)]));
  return { ...fields, title: String(title), ...(draft.statusId !== null && { statusId: draft.statusId }) };
}

/** Brings a draft in line with its task, which was changed elsewhere since. */
export function followTask(draft: TaskDraft, before: TaskDraft, now: TaskDraft): TaskDraft {
  const followed = Object.fromEntries(NAMES.map((name) => [name, follow(name, draft, before, now)]));
  // Where to move the task is a choice of its own, which is over when the task has moved.
  return { ...now, ...followed, statusId: now.statusId === before.statusId ? draft.statusId : now.statusId };
}

function send<Name extends FieldName>(name: Name, draft: TaskDraft, before?: TaskDraft) {
  return FIELDS[name].send(draft[name], before?.[name]);
}

function follow<Name extends FieldName>(name: Name, draft: TaskDraft, before: TaskDraft, now: TaskDraft) {
  return FIELDS[name].follow(draft[name], before[name], now[name]);
}

function keepEdited<Value>(mine: Value, before: Value, theirs: Value): Value {
  return isSameJson(mine, before) ? theirs : mine;
}

function sendDates(dates: TaskDraft["dates"], before?: TaskDraft["dates"]): Partial<TaskDraft["dates"]> {
  const changed = DATE_FIELDS.filter((name) => dates[name] !== before?.[name]);
  return Object.fromEntries(changed.map((name) => [name, dates[name]]));
}

function followDates(
  mine: TaskDraft["dates"],
  before: TaskDraft["dates"],
  theirs: TaskDraft["dates"],
): TaskDraft["dates"] {
  return { ...theirs, ...sendDates(mine, before) };
}

function followProjects(mine: string[], before: string[], theirs: string[]): string[] {
  const kept = theirs.filter((id) => mine.includes(id) || !before.includes(id));
  return [...kept, ...mine.filter((id) => !before.includes(id) && !theirs.includes(id))];
}

function followAttachments(
  mine: AttachmentDraft[],
  before: AttachmentDraft[],
  theirs: AttachmentDraft[],
): AttachmentDraft[] {
  const isIn = (list: AttachmentDraft[], { id }: AttachmentDraft) => list.some((entry) => entry.id === id);
  const edited = mine.filter((entry) => !before.some((old) => isSameJson(old, entry)));
  const kept = theirs.filter((entry) => isIn(mine, entry) || !isIn(before, entry));
  // One that was edited here and removed there goes on as a new one: the server no longer knows it.
  const added = edited.filter((entry) => !isIn(theirs, entry)).map(({ id: _, ...entry }) => entry);
  return [...kept.map((entry) => edited.find(({ id }) => id === entry.id) ?? entry), ...added];
}
