import { errorCode } from "../../model/coded-error.ts";
import type { LifecycleOperation } from "../../model/tasks/api.ts";
import { TasksApiError } from "../tasks/api-error.ts";
import type { LifecycleDialogTexts } from "../tasks/lifecycle/decision-dialog.ts";
import { showStatus } from "../ui/status-line.ts";
import { readSavedConfig, reloadConfig, updateTasks } from "./loading.ts";
import { page } from "./neighbours.ts";
import { renderNews } from "./render.ts";
import { saveLeftovers, saveQueue } from "./saving.ts";

export interface LifecycleTexts {
  /** On the status line while the tasks of the projects are looked at. */
  analysing: string;
  /** On the status line when the user changed their mind. */
  cancelled: string;
}

/**
 * Makes a change that may take projects away from their tasks. The server changes both documents together; the user
 * decides about the tasks in a dialog, worded by `dialog`. True when the change was made, and is on the screen.
 */
export async function changeProjects(
  operation: LifecycleOperation,
  texts: LifecycleTexts,
  dialog: LifecycleDialogTexts,
): Promise<boolean> {
  await saveLeftovers();
  showStatus(texts.analysing, "loading", 0);
  try {
    let isApplied = false;
    await saveQueue.replace(async () => {
      const { status, result } = await page.tasks.projectLifecycle.run(operation, dialog);
      isApplied = status === "applied";
      return isApplied ? readSavedConfig(result) : null;
    });
    if (isApplied) {
      await renderNews();
    } else {
      showStatus(texts.cancelled, "info", 1400);
    }
    return isApplied;
  } catch (error) {
    // By another window, or by an earlier try whose answer was lost.
    const isMadeAlready = errorCode(error) === MADE_ALREADY;
    if (!isMadeAlready) showStatus("Ошибка управления связями проектов", "error", 3600);
    await refreshProjectLifecycleState(error);
    if (isMadeAlready) return true;
    throw error;
  }
}

const MADE_ALREADY = "PROJECT_LIFECYCLE_NO_CHANGE";
const LIFECYCLE_CONFLICTS = [
  "TASKS_REVISION_CONFLICT",
  "CONFIG_CHECKSUM_CONFLICT",
  "PROJECT_LIFECYCLE_PREVIEW_STALE",
  MADE_ALREADY,
];

/** Loads both documents again when the change met a newer state of one of them, or may have been made after all. */
async function refreshProjectLifecycleState(error: unknown): Promise<void> {
  const mayBeMade = error instanceof TasksApiError && error.isOutcomeUnknown;
  if (!mayBeMade && !LIFECYCLE_CONFLICTS.includes(errorCode(error) ?? "")) return;
  await Promise.allSettled([reloadConfig(), updateTasks()]);
}
