/** What "config.json" and "tasks.json" hold at the moment, sound or not. */

import type { DashboardConfig } from "../../model/dashboard.ts";
import type { TaskStorageStatus } from "../../model/health.ts";
import { isPlainObject } from "../../model/json.ts";
import type { CurrentFileState, RecoveryCurrentState } from "../../model/recovery.ts";
import type { TaskState } from "../../model/tasks/state.ts";
import { normalizeAndValidateTasksState, validateTasksState } from "../../model/tasks/validate.ts";
import { normalizeAndValidateCompleteConfig } from "../dashboard/complete-config.ts";
import { createPublicTaskStorageStatus } from "../health.ts";
import { getPaths } from "../storage/paths.ts";
import { readStoredText, type StoredText } from "../storage/stored-text.ts";
import { describeFailure } from "./recovery-error.ts";
import { parseStoredJson } from "./stored-json.ts";
import { summarizeConfig, summarizeTasks } from "./summaries.ts";

export interface CurrentState {
  /** What the page learns of it. */
  report: RecoveryCurrentState;
  /** Null when invalid. */
  config: DashboardConfig | null;
  /** Also when they only don't fit the dashboard, though they are told as invalid: another one may take them. */
  state: TaskState | null;
  /** Null when missing. */
  configText: StoredText | null;
  tasksText: StoredText | null;
  counters: UsedCounters;
}

/** The highest values that the tasks on the disk, even invalid ones, and the running program know of. */
export interface UsedCounters {
  revision: number | null;
  nextTaskNumber: number;
}

export function inspectCurrentState(dataFolder: string, taskStorage: TaskStorageStatus): CurrentState {
  const { configPath, tasksPath } = getPaths(dataFolder);
  const configText = readStoredText(configPath);
  const tasksText = readStoredText(tasksPath);
  const config = judge(configText, "config.json", normalizeAndValidateCompleteConfig, summarizeConfig);
  let state: TaskState | null = null;
  const validateTasks = (value: unknown) => {
    state = normalizeAndValidateTasksState(value);
    return validateTasksState(state, { config: config.document });
  };
  const tasks = judge(tasksText, "tasks.json", validateTasks, summarizeTasks);
  return {
    report: {
      config: config.fileState,
      tasks: tasks.fileState,
      runtimeTaskStorage: createPublicTaskStorageStatus(taskStorage),
    },
    config: config.document,
    state,
    configText,
    tasksText,
    counters: findUsedCounters(tasks.value, taskStorage),
  };
}

function judge<Document, Summary>(
  stored: StoredText | null,
  fileName: "config.json" | "tasks.json",
  validate: (value: unknown) => Document,
  summarize: (document: Document) => Summary,
): { value: unknown; document: Document | null; fileState: CurrentFileState<Summary> } {
  const checksum = stored?.checksum ?? null;
  let value: unknown = null;
  try {
    value = parseStoredJson(stored, fileName).value;
    const document = validate(value);
    const metrics = summarize(document);
    return { value, document, fileState: { status: "ready", code: null, message: null, checksum, metrics } };
  } catch (error) {
    const fallbackCode = `RECOVERY_CURRENT_${fileName === "config.json" ? "CONFIG" : "TASKS"}_INVALID`;
    const failure = describeFailure(error, fallbackCode);
    return { value, document: null, fileState: { status: "invalid", ...failure, checksum, metrics: null } };
  }
}

function findUsedCounters(
  storedTasks: unknown,
  { revision, lastKnownRevision, lastKnownNextTaskNumber }: TaskStorageStatus,
): UsedCounters {
  const stored = isPlainObject(storedTasks) ? storedTasks : {};
  const tasks = Array.isArray(stored.tasks) ? stored.tasks.filter(isPlainObject) : [];
  const revisions = [stored.revision, lastKnownRevision, revision].filter(isCounter);
  const numbers = tasks.map(({ number }) => number).filter(isCounter);
  return {
    revision: revisions.length > 0 ? Math.max(...revisions) : null,
    nextTaskNumber: [stored.nextTaskNumber, lastKnownNextTaskNumber, ...numbers.map((number) => number + 1)]
      .filter(isCounter)
      .reduce((highest, number) => Math.max(highest, number), 1),
  };
}

/** A damaged file may hold anything; past the safe integers, counting on would stand still. */
function isCounter(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 1;
}
