import { errorCode } from "../../model/coded-error.ts";
import type { DashboardConfig } from "../../model/dashboard.ts";
import { whenReleased } from "../ui/press.ts";
import { type StatusType, showStatus } from "../ui/status-line.ts";
import { render } from "./render.ts";
import { loadConfig, saveConfig } from "./requests.ts";
import { createSaveQueue, type SaveOptions } from "./save-queue.ts";
import { dashboard } from "./state.ts";
import { updateProjectsOfTasks } from "./task-projects.ts";

const FAILURE_TEXT = "Ошибка сохранения";

export const saveQueue = createSaveQueue(dashboard, { loadConfig, saveConfig }, tellFailure);

/** What the status line has to say for as long as a change stands on this page alone. */
export function findUnsavedChange(): string | null {
  return saveQueue.hasFailed() ? FAILURE_TEXT : null;
}

/** Another try for what a failed save has left here: the document that is about to be loaded would take its place. */
export async function saveLeftovers(): Promise<void> {
  if (saveQueue.hasUnsaved()) await saveAndRender("Изменения сохранены", () => {});
}

/**
 * The one road by which the dashboard is changed. `change` gets a draft of the document and changes it at once; the screen
 * follows when that is saved, or with the next drawing. It finds what it changes by identifier, as it may run again on a
 * newer document. Fails when the change is not made, which the status line has told by then.
 */
export async function saveAndRender(
  message: string,
  change: (draft: DashboardConfig) => void,
  options?: SaveOptions,
): Promise<void> {
  const saved = saveQueue.save(change, options);
  showStatus("Сохраняю изменения...", "loading", 0);
  try {
    // A button that is replaced while it is pressed would never get its click, and a drag would be broken off.
    await saved.finally(whenReleased);
  } catch (error) {
    render();
    if (!wasDiscarded(error)) tellFailure(error);
    throw error;
  }
  updateProjectsOfTasks();
  render();
  showStatus(message, "success");
}

/** True for a change that the user gave up, as it could not be saved. */
export function wasDiscarded(error: unknown): boolean {
  return errorCode(error) === "CHANGE_DISCARDED";
}

type Refusal = [text: string, type: StatusType, duration: number];
const CLOSED: Refusal = ["Не сохранено: файлы данных закрыты для записи", "error", 6000];
const DAMAGED: Refusal = ["Не сохранено: файл повреждён, его копии — в Recovery Center", "error", 6000];

const REFUSALS: Record<string, Refusal> = {
  RECOVERY_GATE_BLOCKED: ["Режим восстановления: изменение отменено", "warning", 3600],
  ENOSPC: ["Не сохранено: на диске не хватило места", "error", 6000],
  EACCES: CLOSED,
  EBUSY: CLOSED,
  EPERM: CLOSED,
  INVALID_JSON: DAMAGED,
  CONFIG_EMPTY: DAMAGED,
  CONFIG_MISSING: DAMAGED,
  CHANGED_ELSEWHERE: ["Не сохранено: это изменили и в другом окне", "warning", 6000],
};

function tellFailure(error: unknown): void {
  showStatus(...(REFUSALS[errorCode(error) ?? ""] ?? [FAILURE_TEXT, "error", 3600]));
}
