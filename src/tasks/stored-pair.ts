/** "config.json" and "tasks.json" as they belong together. */

import type { DashboardConfig } from "../../model/dashboard.ts";
import { cloneJson } from "../../model/json.ts";
import type { TaskRecord, TaskState } from "../../model/tasks/state.ts";
import { normalizeAndValidateTasksState, validateTasksState } from "../../model/tasks/validate.ts";
import { getCheckedConfig, readConfigFile } from "../dashboard/config-file.ts";
import { parseJsonText } from "../storage/atomic-json.ts";
import { getPaths } from "../storage/paths.ts";
import { readAgain, type StoredText } from "../storage/stored-text.ts";
import { TaskStoreError } from "./store-error.ts";

export interface StoredPair {
  config: DashboardConfig;
  configText: StoredText;
  state: TaskState;
  tasksText: StoredText;
}

export type StoredPairReader = ReturnType<typeof createStoredPairReader>;

/**
 * Reads both files at every call. A text that is byte for byte the one known last need not be parsed and checked again:
 * at a thousand tasks that takes longer than to write them. What is known is shared, so nobody may change it.
 */
export function createStoredPairReader(dataFolder: string) {
  const { configPath, tasksPath } = getPaths(dataFolder);
  let known: StoredPair | null = null;

  function readConfig(): Pick<StoredPair, "config" | "configText"> {
    const file = readConfigFile(configPath);
    if (file) return { config: getCheckedConfig(file), configText: file.stored };
    throw new TaskStoreError("TASKS_CONFIG_MISSING", "Хранилище Task не может запуститься без config.json.");
  }

  return {
    configPath,
    tasksPath,
    readConfig,

    read(): StoredPair {
      const { config, configText } = readConfig();
      const tasksText = readAgain(tasksPath, known?.tasksText);
      if (!tasksText) throw new TaskStoreError("TASKS_FILE_MISSING", "tasks.json не найден.");
      const unchanged = known?.tasksText === tasksText ? known : null;
      if (unchanged?.config === config) return unchanged;
      const state = unchanged
        ? validateTasksState(unchanged.state, { config, previous: unchanged.state })
        : normalizeAndValidateTasksState(parseJsonText(tasksText.text, "tasks.json"), { config });
      known = { config, configText, state, tasksText };
      return known;
    },

    /** Takes note of a valid pair that is about to be written. */
    remember(pair: StoredPair): void {
      known = pair;
    },
  };
}

/** A copy that may be changed, as `cloneJson` gives it, in half the time: every change of a task begins with one. */
export function copyState(state: TaskState): TaskState {
  const { tasks, ...rest } = state;
  return { ...state, ...cloneJson(rest), tasks: tasks.map(copyTask) };
}

/** An engine copies records fast where it sees nothing but records of one kind. */
function copyTask(task: TaskRecord): TaskRecord {
  const copy = { ...task };
  for (const name in copy) {
    const member = copy[name];
    if (typeof member === "object" && member !== null) copy[name] = cloneJson(member);
  }
  return copy;
}
