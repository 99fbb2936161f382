import { errorCode } from "../../model/coded-error.ts";
import type { LifecycleOperation } from "../../model/tasks/api.ts";
import { TasksApiError } from "../tasks/api-error.ts";
import { isOutcomeUnknown } from "../tasks/changes.ts";
import { lockButton } from "../ui/buttons.ts";
import { showStatus } from "../ui/status-line.ts";
import { readSavedConfig, reloadConfig, updateTasks } from "./loading.ts";
import { page } from "./neighbours.ts";
import { render } from "./render.ts";
import { saveQueue } from "./saving.ts";
import { resetEditingState } from "./state.ts";

/** Where the dialog about the tasks of projects isn't loaded, a button that would lead to it says so. */
export function lockWithoutLifecycle(button: HTMLButtonElement): void {
  if (page.tasks.projectLifecycle) return;
  lockButton(button, "Проекты меняются вместе со своими задачами, а Task Tracker пока недоступен.");
}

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
  dialog: Record<string, unknown>,
): Promise<boolean> {
  const lifecycle = page.tasks.projectLifecycle;
  if (!lifecycle) throw new Error("Модуль управления связями проектов не инициализирован.");

  showStatus(texts.analysing, "loading", 0);
  try {
    let isApplied = false;
    await saveQueue.replace(async () => {
      const { status, result } = await lifecycle.run(operation, dialog);
      isApplied = status === "applied";
      return isApplied ? readSavedConfig(result) : null;
    });
    if (isApplied) {
      resetEditingState();
      render();
    } else {
      showStatus(texts.cancelled, "info", 1400);
    }
    return isApplied;
  } catch (error) {
    showStatus("Ошибка управления связями проектов", "error", 3600);
    await refreshProjectLifecycleState(error);
    throw error;
  }
}

const LIFECYCLE_CONFLICTS = ["TASKS_REVISION_CONFLICT", "CONFIG_CHECKSUM_CONFLICT", "PROJECT_LIFECYCLE_PREVIEW_STALE"];

/** Loads both documents again when the change met a newer state of one of them, or may have been made after all. */
async function refreshProjectLifecycleState(error: unknown): Promise<void> {
  const mayBeMade = error instanceof TasksApiError && isOutcomeUnknown(error);
  if (!mayBeMade && !LIFECYCLE_CONFLICTS.includes(errorCode(error) ?? "")) return;
  await Promise.allSettled([reloadConfig(), updateTasks()]);
}
