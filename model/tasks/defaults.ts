/** What a new task file starts with, and what fills the members that a stored one lacks. */

import { cloneJson } from "../json.ts";
import { type StatusRecord, TASKS_SCHEMA_VERSION, type TaskSettings, type TaskState } from "./state.ts";

type DeepReadonly<Value> = Value extends object ? { readonly [Name in keyof Value]: DeepReadonly<Value[Name]> } : Value;

export const SYSTEM_STATUSES: DeepReadonly<StatusRecord[]> = deepFreeze([
  systemStatus("backlog", "Backlog", "gray", 100),
  systemStatus("specification", "Specification", "purple", 200),
  systemStatus("to_do", "To do", "blue", 300),
  systemStatus("in_progress", "In progress", "cyan", 400),
  systemStatus("ready_to_release", "Ready to release", "amber", 500),
  systemStatus("release", "Release", "orange", 600),
  { ...systemStatus("done", "Done", "green", 700), protected: true, terminalType: "done" },
  { ...systemStatus("trash", "Trash", "red", 800), protected: true, terminalType: "trash" },
]);

export const DEFAULT_SETTINGS: DeepReadonly<TaskSettings> = deepFreeze({
  defaultStatusId: "status_backlog",
  defaultPriority: "normal",
  doneStatusId: "status_done",
  trashStatusId: "status_trash",
  dateFields: {
    startDate: { enabled: true, milestoneStatusId: "status_in_progress" },
    dueDate: { enabled: true, milestoneStatusId: "status_ready_to_release" },
    releaseDate: { enabled: true, milestoneStatusId: "status_release" },
  },
  board: { defaultSort: "manual", showDoneColumn: true, trashDisplayMode: "separate", cardDensity: "standard" },
  widget: { todayLimit: 3, overdueLimit: 3 },
});

export function createDefaultSettings(): TaskSettings {
  return cloneJson(DEFAULT_SETTINGS) as TaskSettings;
}

export function createDefaultStatuses(): StatusRecord[] {
  return cloneJson(SYSTEM_STATUSES) as StatusRecord[];
}

export function createInitialTasksState(): TaskState {
  return {
    schemaVersion: TASKS_SCHEMA_VERSION,
    revision: 1,
    nextTaskNumber: 1,
    settings: createDefaultSettings(),
    statuses: createDefaultStatuses(),
    projectAppearance: {},
    tasks: [],
  };
}

function systemStatus(systemKey: string, label: string, color: string, position: number): StatusRecord {
  return {
    id: `status_${systemKey}`,
    systemKey,
    label,
    color,
    position,
    enabled: true,
    protected: false,
    terminalType: null,
  };
}

function deepFreeze<Value extends object>(value: Value): Value {
  for (const member of Object.values(value)) {
    if (typeof member === "object" && member !== null) deepFreeze(member);
  }
  return Object.freeze(value);
}
