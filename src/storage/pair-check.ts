import type { DashboardConfig } from "../../model/dashboard.ts";
import type { TaskState } from "../../model/tasks.ts";
import { normalizeAndValidateTasksState } from "../../model/validate-tasks.ts";
import { parseJsonText } from "./atomic-json.ts";
import { normalizeAndValidateCompleteConfig } from "./complete-config.ts";

/** Raises when the two texts are no consistent configuration and task file. */
export type ValidatePair = (pair: { configText: string; tasksText: string; label: string }) => void;

/** Raises the first fault of two texts that are to stand beside each other as "config.json" and "tasks.json". */
export function validateConfigTasksPairTexts({ configText, tasksText }: { configText: string; tasksText: string }): {
  config: DashboardConfig;
  state: TaskState;
} {
  const config = normalizeAndValidateCompleteConfig(parseJsonText(configText, "config.json"));
  return { config, state: normalizeAndValidateTasksState(parseJsonText(tasksText, "tasks.json"), { config }) };
}
