import { updateTasks } from "./loading.ts";
import { page } from "./neighbours.ts";
import { renderNews } from "./render.ts";
import { loadConfig } from "./requests.ts";
import { saveLeftovers, saveQueue } from "./saving.ts";
import { updateProjectsOfTasks } from "./task-projects.ts";

/**
 * Quietly shows what another window has changed. What is typed, chosen or on its way here stays through any change of the
 * documents. A failure is no news: the next request tells it.
 */
export async function catchUp(): Promise<void> {
  const { runtime, tasks } = page;
  const { phase, health: known } = runtime.getState();
  if (phase !== "ready" || !known) return;
  try {
    const health = await page.getHealth();
    const { mode, startedAt, gateVersion, taskStorage } = health;
    if (mode !== known.mode || startedAt !== known.startedAt || gateVersion !== known.gateVersion) {
      await runtime.transitionToHealth(health, { reason: "page-visible" });
    } else if (mode === "normal") {
      if (saveQueue.hasFailed()) await saveLeftovers(); // what was in the way may be gone: a locked file, a full disk
      if (await saveQueue.replace(loadConfig)) {
        await renderNews(); // the window may have been looked at by a press on one of its buttons
        updateProjectsOfTasks();
      }
      const revision = taskStorage?.revision;
      if (typeof revision === "number" && revision !== tasks.store.getState().snapshot.revision) await updateTasks();
    }
  } catch (error) {
    console.warn(error);
  }
}
