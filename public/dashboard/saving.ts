import { errorCode } from "../../model/coded-error.ts";
import type { DashboardConfig } from "../../model/dashboard.ts";
import { whenReleased } from "../ui/press.ts";
import { showStatus } from "../ui/status-line.ts";
import { page } from "./neighbours.ts";
import { render } from "./render.ts";
import { loadConfig, saveConfig } from "./requests.ts";
import { createSaveQueue } from "./save-queue.ts";
import { dashboard, resetEditingState } from "./state.ts";
import { updateProjectsOfTasks } from "./task-projects.ts";

export const saveQueue = createSaveQueue(dashboard, { loadConfig, saveConfig });

const FAILURE_TEXT = "Ошибка сохранения";
let hasFailed = false;

/** What the status line has to say for as long as a change stands on this page alone. */
export function findUnsavedChange(): string | null {
  return hasFailed && hasUnsavedChange() ? FAILURE_TEXT : null;
}

export function hasUnsavedChange(): boolean {
  return dashboard.currentConfig !== dashboard.lastAuthoritativeConfig;
}

/** Another try for what a failed save has left here: the document that is about to be loaded would take its place. */
export async function saveLeftovers(): Promise<void> {
  if (hasUnsavedChange()) await saveAndRender("Изменения сохранены", () => {});
}

export interface SaveOptions {
  /** A failed save takes the change back. Without it the change stays, and goes out with the next save. */
  undoOnFailure?: boolean;
  /** Shows the change at once instead of when it is saved. */
  drawFirst?: boolean;
}

/**
 * The one road by which the dashboard is changed. `change` gets a draft of the document and changes it at once; the
 * screen follows when it is saved. Fails with the save's error, which the status line has told by then.
 */
export async function saveAndRender(
  message: string,
  change: (draft: DashboardConfig) => void,
  { undoOnFailure = false, drawFirst = false }: SaveOptions = {},
): Promise<void> {
  const saved = saveQueue.save(change, { undoOnFailure });
  if (drawFirst) render();
  showStatus("Сохраняю изменения...", "loading", 0);
  try {
    await saved;
    hasFailed = false;
  } catch (error) {
    hasFailed = true;
    showSaveFailure(error, drawFirst);
    throw error;
  }
  updateProjectsOfTasks();
  await whenReleased(); // a button that is replaced while it is pressed would never get its click
  render();
  showStatus(message, "success");
}

function showSaveFailure(error: unknown, isDrawn: boolean): void {
  const code = errorCode(error);
  if (code === "RECOVERY_GATE_BLOCKED" || code === "CONFIG_CHECKSUM_CONFLICT") {
    // The working copy has been replaced: what is open for editing may not exist any more.
    resetEditingState();
    render();
    if (code === "RECOVERY_GATE_BLOCKED") {
      showStatus("Режим восстановления: изменение отменено", "warning", 3600);
    } else {
      showStatus("Не сохранено: загружена новая версия из другой вкладки", "warning", 6000);
      // It may have come with a restore, which brings back the tasks as well.
      page.tasks.store.reloadAuthoritative().catch((failure) => console.error(failure));
    }
    return;
  }
  if (isDrawn) render();
  showStatus(FAILURE_TEXT, "error", 3600);
}
