/** The page's copy of the task state: made from what the server sends, read by every task screen, never changed. */

import { cloneJson, isPlainObject } from "../../model/json.ts";
import type { ProjectEntry, WorkflowSlice } from "../../model/tasks/api.ts";
import { getTerminalStatus } from "../../model/tasks/selectors.ts";
import type { StatusRecord, TaskRecord, TaskSettings } from "../../model/tasks/state.ts";
import { TasksApiError } from "./api-error.ts";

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

export function normalizeSnapshot(payload: unknown): TaskSnapshot {
  if (!isPlainObject(payload)) throw invalidState("Состояние Task имеет неверный формат.");
  const { revision, settings, statuses, projects, tasks } = payload;
  if (!Number.isInteger(revision) || Number(revision) < 1) {
    throw invalidState("Состояние Task не содержит корректную версию.");
  }
  if (!Array.isArray(statuses) || !Array.isArray(tasks)) {
    throw invalidState("Состояние Task не содержит workflow или задач.");
  }
  return {
    revision: Number(revision),
    settings: isPlainObject(settings) ? cloneJson(settings) : {},
    statuses: copyRecords<StatusRecord>(statuses),
    projects: copyRecords<ProjectEntry>(projects),
    tasks: copyRecords<TaskRecord>(tasks).map(copyTask),
  };
}

/** A working copy, for a change that is to be shown before it is saved. */
export function cloneSnapshot(snapshot: TaskSnapshot): TaskSnapshot {
  return snapshot === EMPTY_SNAPSHOT
    ? { revision: null, settings: {}, statuses: [], projects: [], tasks: [] }
    : normalizeSnapshot(snapshot);
}

export function replaceSnapshot(target: TaskSnapshot, payload: unknown): void {
  Object.assign(target, normalizeSnapshot(payload));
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
  const { settings, statuses, tasks } = normalizeSnapshot({ ...workflow, revision: target.revision });
  Object.assign(target, { settings, statuses, tasks });
}

export function deleteTaskFromSnapshot(target: TaskSnapshot, taskId: string): void {
  target.tasks = target.tasks.filter((task) => task.id !== taskId);
}

export interface SnapshotSummary {
  activeCount: number;
  trashCount: number;
  totalCount: number;
  columnCount: number;
}

export function getSummary(snapshot: TaskSnapshot): SnapshotSummary {
  const trash = getTerminalStatus(snapshot, "trash");
  const totalCount = snapshot.tasks.length;
  const trashCount = trash ? snapshot.tasks.filter((task) => task.statusId === trash.id).length : 0;
  return {
    activeCount: totalCount - trashCount,
    trashCount,
    totalCount,
    columnCount: getBoardStatuses(snapshot).length,
  };
}

export function getWorkingStatuses({ statuses }: TaskSnapshot): StatusRecord[] {
  return statuses.filter((status) => status.enabled !== false && status.terminalType === null).sort(compareStatuses);
}

/** The columns of the board. */
export function getBoardStatuses({ statuses, settings }: TaskSnapshot): StatusRecord[] {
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

function copyRecords<Entry>(entries: unknown): Entry[] {
  return Array.isArray(entries) ? entries.filter(Boolean).map((entry) => ({ ...entry })) : [];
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
  return new TasksApiError(message, { code: "TASK_STATE_INVALID" });
}

function invalidAnswer(message: string): TasksApiError {
  return new TasksApiError(message, { code: "TASK_MUTATION_RESPONSE_INVALID" });
}
