import type { DashboardConfig } from "../../model/dashboard.ts";
import type { TaskState } from "../../model/tasks/state.ts";
import { normalizeAndValidateTasksState } from "../../model/tasks/validate.ts";
import { parseJsonText } from "../storage/atomic-json.ts";
import { normalizeAndValidateCompleteConfig } from "./complete-config.ts";

/** Raises the first fault of two texts that are to stand beside each other as "config.json" and "tasks.json". */
export function validateConfigTasksPairTexts({ configText, tasksText }: { configText: string; tasksText: string }): {
  config: DashboardConfig;
  state: TaskState;
} {
  const config = normalizeAndValidateCompleteConfig(parseJsonText(configText, "config.json"));
  return { config, state: normalizeAndValidateTasksState(parseJsonText(tasksText, "tasks.json"), { config }) };
}
