import { isDragging } from "../ui/drag.ts";
import { hasOpenDialog, putOffForDialogs } from "../ui/modal.ts";
import { updateTasks } from "./loading.ts";
import { page } from "./neighbours.ts";
import { renderNews } from "./render.ts";
import { loadConfig } from "./requests.ts";
import { saveLeftovers, saveQueue } from "./saving.ts";
import { dashboard } from "./state.ts";
import { updateProjectsOfTasks } from "./task-projects.ts";

/**
 * Quietly shows what another tab has changed since this one was looked at. Nothing happens while the user has something
 * under way here; a save then finds out by itself, and a dialog may be closed without one. A failure is no news: the next
 * request tells it.
 */
export async function catchUp(): Promise<void> {
  await showNews();
  if (hasOpenDialog()) putOffForDialogs(catchUp);
}

async function showNews(): Promise<void> {
  const { runtime } = page;
  const { phase, health: known } = runtime.getState();
  const isSaving = !saveQueue.isSettled() && !saveQueue.hasFailed();
  if (phase !== "ready" || !known || isUnderWay() || isSaving) return;
  try {
    const health = await page.getHealth();
    const { mode, startedAt, gateVersion } = health;
    if (mode !== known.mode || startedAt !== known.startedAt || gateVersion !== known.gateVersion) {
      await runtime.transitionToHealth(health, { reason: "page-visible" });
    } else if (dashboard.normalModeActive) {
      await saveLeftovers(); // what was in the way may be gone: a locked file, a full disk
      await showNewerConfig();
      await loadNewerTasks(health.taskStorage?.revision);
    }
  } catch (error) {
    console.warn(error);
  }
}

/** What is being typed into the dashboard itself stays through any change of the document. */
function isUnderWay(): boolean {
  return hasOpenDialog() || isDragging();
}

async function showNewerConfig(): Promise<void> {
  const isReplaced = await saveQueue.replace(async () => {
    const answer = await loadConfig();
    return isUnderWay() ? null : answer;
  });
  if (!isReplaced) return;
  await renderNews(); // the window may have been looked at by a press on one of its buttons
  updateProjectsOfTasks();
}

async function loadNewerTasks(revision: number | null | undefined): Promise<void> {
  const shown = page.tasks.store.getState().snapshot.revision;
  const isOutdated = typeof revision === "number" && typeof shown === "number" && revision !== shown;
  if (isOutdated && !isUnderWay()) await updateTasks();
}
