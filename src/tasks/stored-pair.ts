/** "config.json" and "tasks.json" as they belong together. */

import path from "node:path";
import type { DashboardConfig } from "../../model/dashboard.ts";
import type { TaskState } from "../../model/tasks.ts";
import { normalizeAndValidateTasksState, validateTasksState } from "../../model/validate-tasks.ts";
import { parseJsonText } from "../storage/atomic-json.ts";
import { normalizeAndValidateCompleteConfig } from "../storage/complete-config.ts";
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
  const configPath = path.join(dataFolder, "config.json");
  const tasksPath = path.join(dataFolder, "tasks.json");
  let known: StoredPair | null = null;

  function readConfig(): Pick<StoredPair, "config" | "configText"> {
    const configText = readAgain(configPath, known?.configText);
    if (!configText) {
      throw new TaskStoreError("TASKS_CONFIG_MISSING", "Хранилище Task не может запуститься без config.json.");
    }
    if (known?.configText === configText) return known;
    const config = normalizeAndValidateCompleteConfig(parseJsonText(configText.text, "config.json"));
    return { config, configText };
  }

  return {
    configPath,
    tasksPath,
    readConfig,

    read(): StoredPair {
      const { config, configText } = readConfig();
      const tasksText = readAgain(tasksPath, known?.tasksText);
      if (!tasksText) throw new TaskStoreError("TASKS_FILE_MISSING", "tasks.json не найден.");
      if (known?.tasksText === tasksText) {
        if (known.config !== config) {
          known = { ...known, config, configText, state: validateTasksState(known.state, { config }) };
        }
        return known;
      }
      const state = normalizeAndValidateTasksState(parseJsonText(tasksText.text, "tasks.json"), { config });
      known = { config, configText, state, tasksText };
      return known;
    },

    /** Takes note of a valid pair that is about to be written. */
    remember(pair: StoredPair): void {
      known = pair;
    },
  };
}

/** Raises the first fault of two texts that are to stand beside each other. */
export function validateConfigTasksPairTexts({ configText, tasksText }: { configText: string; tasksText: string }): {
  config: DashboardConfig;
  state: TaskState;
} {
  const config = normalizeAndValidateCompleteConfig(parseJsonText(configText, "config.json"));
  return { config, state: normalizeAndValidateTasksState(parseJsonText(tasksText, "tasks.json"), { config }) };
}
