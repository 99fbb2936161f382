/** How an open panel keeps up with tasks that change elsewhere. Nothing that the user typed is lost to them. */

import { DATE_FIELDS } from "../../../model/tasks/state.ts";
import { getWorkingStatuses, type TaskSnapshot } from "../snapshot.ts";
import type { TaskStore } from "../store/store.ts";
import { formatLongDate } from "../task-dates.ts";
import { DATE_CAPTIONS } from "./choices.ts";
import { asNewAttachment, createDraft, createEmptyDraft, type TaskDraft } from "./draft.ts";
import { followTask, hasDraftChanges } from "./draft-changes.ts";
import type { Editing } from "./view.ts";

/**
 * Takes over what is new in the store. "gone": the task is no longer there or no longer selected, and nothing is lost
 * with the panel; "lost": the task is no longer there, but something was typed about it.
 */
export function followStore(editing: Editing, store: TaskStore): "followed" | "gone" | "lost" {
  const { phase, mutation, snapshot, ui } = store.getState();
  if (snapshot.revision !== null) editing.snapshot = snapshot;
  // Without tasks nothing can be told, and what is shown before it is saved may still be taken back.
  if (mutation.pending || (phase !== "ready" && phase !== "empty")) return "followed";

  if (editing.task === null) {
    replaceStatus(editing, findStatusForNewTask(snapshot, editing.draft.statusId));
  } else {
    const task = store.getTask(editing.task.id);
    const isChanged = hasDraftChanges(editing);
    if (!isChanged && (!task || ui.selectedTaskId === null)) return "gone";
    if (!task) return "lost";
    if (task !== editing.task) {
      const now = createDraft(task);
      editing.elsewhere = describeReplaced(editing.draft, editing.baseline, now) || editing.elsewhere;
      editing.message = editing.elsewhere;
      editing.draft = followTask(editing.draft, editing.baseline, now);
      editing.baseline = now;
      editing.task = task;
    }
    const { draft } = editing;
    const isChosenThere = snapshot.statuses.some(({ id, enabled }) => id === draft.statusId && enabled !== false);
    if (!isChosenThere) replaceStatus(editing, task.statusId);
  }
  // A project that has just been linked and is no longer listed could not be unlinked any more.
  const linkable = new Set([...snapshot.projects.map(({ id }) => id), ...editing.baseline.projectIds]);
  editing.draft = { ...editing.draft, projectIds: editing.draft.projectIds.filter((id) => linkable.has(id)) };
  return "followed";
}

/** What a save would replace although another window has saved it since the editing began. */
function describeReplaced(mine: TaskDraft, before: TaskDraft, now: TaskDraft): string {
  const versions = [mine, before, now].map(listTexts);
  const isReplaced = (caption: string) => new Set(versions.map((texts) => texts[caption])).size === versions.length;
  return Object.entries(listTexts(now))
    .filter(([caption]) => isReplaced(caption))
    .map(([caption, text]) => `${caption}: в другом окне сохранили «${text}».`)
    .join("\n");
}

function listTexts({ title, description, dates }: TaskDraft): Record<string, string> {
  const days = DATE_FIELDS.map((name) => [DATE_CAPTIONS[name], formatLongDate(dates[name] ?? "")]);
  return { Название: title.trim(), Описание: description.trim(), ...Object.fromEntries(days) };
}

/** For a chosen one that can no longer be had. */
function replaceStatus(editing: Editing, statusId: string | null): void {
  if (editing.draft.statusId === statusId) return;
  editing.draft = { ...editing.draft, statusId };
  editing.message = "Выбранный статус больше недоступен.";
}

/** Keeps what was typed about a deleted task, as far as a new one can have it. */
export function turnIntoNewTask({ draft, snapshot }: Editing): { draft: TaskDraft; baseline: TaskDraft } {
  const statusId = findStatusForNewTask(snapshot, draft.statusId);
  const linkable = new Set(snapshot.projects.filter(({ detached }) => !detached).map(({ id }) => id));
  const projectIds = draft.projectIds.filter((id) => linkable.has(id));
  const attachments = draft.attachments.map(asNewAttachment);
  return { draft: { ...draft, statusId, projectIds, attachments }, baseline: createEmptyDraft(snapshot, statusId) };
}

/** The wanted status when tasks can be created there, else the default one. */
export function findStatusForNewTask(snapshot: TaskSnapshot, wantedId: string | null | undefined): string | null {
  const find = (wanted: string | null | undefined) => snapshot.statuses.find(({ id }) => id === wanted);
  const wanted = find(wantedId);
  if (wanted && wanted.enabled !== false && wanted.terminalType !== "trash") return wanted.id;
  return (find(snapshot.settings.defaultStatusId) ?? getWorkingStatuses(snapshot)[0])?.id ?? null;
}
