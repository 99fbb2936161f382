/**
 * The page's copy of the task state. What every task screen reads is never changed: a change is made on a working copy,
 * in which records are replaced one by one, so that whoever draws them sees by `===` what is still the same.
 */

import { cloneJson, isPlainObject, isSameJson } from "../../model/json.ts";
import type { ProjectEntry, WorkflowSlice } from "../../model/tasks/api.ts";
import { getTerminalStatus } from "../../model/tasks/selectors.ts";
import type { StatusRecord, TaskRecord, TaskSettings } from "../../model/tasks/state.ts";
import { refusal, type TasksApiError } from "./api-error.ts";

export interface TaskSnapshot {
  /** Null only as long as nothing is loaded. */
  revision: number | null;
  settings: Partial<TaskSettings>;
  statuses: StatusRecord[];
  projects: ProjectEntry[];
  tasks: TaskRecord[];
}

export const EMPTY_SNAPSHOT: TaskSnapshot = Object.freeze({
  revision: null,
  settings: {},
  statuses: [],
  projects: [],
  tasks: [],
});

/** A new snapshot; what is the same as in the known one is taken over from there. */
export function normalizeSnapshot(payload: unknown, known: TaskSnapshot = EMPTY_SNAPSHOT): TaskSnapshot {
  if (!isPlainObject(payload)) throw invalidState("Состояние Task имеет неверный формат.");
  const { revision, settings, statuses, projects, tasks } = payload;
  if (!Number.isInteger(revision) || Number(revision) < 1) {
    throw invalidState("Состояние Task не содержит корректную версию.");
  }
  if (!Array.isArray(statuses) || !Array.isArray(tasks)) {
    throw invalidState("Состояние Task не содержит workflow или задач.");
  }
  const newSettings = isPlainObject(settings) ? cloneJson(settings) : {};
  return {
    revision: Number(revision),
    settings: isSameJson(newSettings, known.settings) ? known.settings : newSettings,
    statuses: copyRecords(statuses, known.statuses),
    projects: copyRecords(projects, known.projects),
    tasks: copyRecords(tasks, known.tasks, copyTask),
  };
}

/** A working copy: its lists are its own, the records in them still those of the snapshot. */
export function cloneSnapshot(snapshot: TaskSnapshot): TaskSnapshot {
  const { statuses, projects, tasks } = snapshot;
  return { ...snapshot, statuses: [...statuses], projects: [...projects], tasks: [...tasks] };
}

/** Puts a copy of the record into the working copy's list, to be changed there. */
export function editRecord<Entry extends { id: string }>(entries: Entry[], id: string): Entry | null {
  const index = entries.findIndex((entry) => entry.id === id);
  const entry = entries[index];
  if (!entry) return null;
  const copy = { ...entry };
  entries[index] = copy;
  return copy;
}

export function replaceSnapshot(target: TaskSnapshot, payload: unknown): void {
  Object.assign(target, normalizeSnapshot(payload, target));
}

export function replaceTask(target: TaskSnapshot, task: TaskRecord): void {
  replaceRecord(target.tasks, copyTask(task));
}

export function replaceProject(target: TaskSnapshot, project: ProjectEntry): void {
  if (!isPlainObject(project)) throw invalidAnswer("Операция с проектом не вернула актуальные данные проекта.");
  replaceRecord(target.projects, { ...project });
}

export function replaceWorkflow(target: TaskSnapshot, workflow: WorkflowSlice): void {
  if (!isPlainObject(workflow)) throw invalidAnswer("Операция с workflow не вернула актуальные данные workflow.");
  const { settings, statuses, tasks } = normalizeSnapshot({ ...workflow, revision: target.revision }, target);
  Object.assign(target, { settings, statuses, tasks });
}

export function deleteTaskFromSnapshot(target: TaskSnapshot, taskId: string): void {
  target.tasks = target.tasks.filter((task) => task.id !== taskId);
}

export interface SnapshotSummary {
  /** Outside Trash, finished tasks included; the dashboard's widget counts active tasks, without them. */
  keptCount: number;
  trashCount: number;
  totalCount: number;
  columnCount: number;
}

export function getSummary(snapshot: TaskSnapshot): SnapshotSummary {
  const trash = getTerminalStatus(snapshot, "trash");
  const totalCount = snapshot.tasks.length;
  const trashCount = trash ? snapshot.tasks.filter((task) => task.statusId === trash.id).length : 0;
  return {
    keptCount: totalCount - trashCount,
    trashCount,
    totalCount,
    columnCount: getBoardStatuses(snapshot).length,
  };
}

export function getWorkingStatuses({ statuses }: TaskSnapshot): StatusRecord[] {
  return statuses.filter((status) => status.enabled !== false && status.terminalType === null).sort(compareStatuses);
}

/** The columns of the board. */
export function getBoardStatuses({ statuses, settings }: TaskSnapshot = EMPTY_SNAPSHOT): StatusRecord[] {
  const isShown = ({ enabled, terminalType }: StatusRecord) =>
    enabled !== false &&
    (terminalType !== "done" || settings.board?.showDoneColumn !== false) &&
    (terminalType !== "trash" || settings.board?.trashDisplayMode === "column");
  return statuses.filter(isShown).sort(compareStatuses);
}

function compareStatuses(left: StatusRecord, right: StatusRecord): number {
  // Not by a collator made when the page loads: that alone would hold up its first picture.
  return Number(left.position) - Number(right.position) || (left.label ?? "").localeCompare(right.label ?? "", "ru");
}

function copyRecords<Entry extends { id: string }>(
  entries: unknown,
  known: Entry[] = [],
  copy = (entry: Entry): Entry => ({ ...entry }),
): Entry[] {
  const records: Entry[] = Array.isArray(entries) ? entries.filter(Boolean) : [];
  const knownById = new Map(known.map((entry) => [entry.id, entry]));
  return records.map((entry) => {
    const before = knownById.get(entry.id);
    return before && isSameJson(before, entry) ? before : copy(entry);
  });
}

function copyTask(task: TaskRecord): TaskRecord {
  return {
    ...task,
    projectIds: Array.isArray(task.projectIds) ? [...task.projectIds] : [],
    dates: { ...task.dates },
    attachments: copyRecords(task.attachments),
  };
}

function replaceRecord<Entry extends { id: string }>(entries: Entry[], entry: Entry): void {
  const index = entries.findIndex(({ id }) => id === entry.id);
  if (index >= 0) entries[index] = entry;
  else entries.push(entry);
}

function invalidState(message: string): TasksApiError {
  return refusal("TASK_STATE_INVALID", message);
}

function invalidAnswer(message: string): TasksApiError {
  return refusal("TASK_MUTATION_RESPONSE_INVALID", message);
}
