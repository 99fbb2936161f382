/** The dashboard as the rest of the page starts, shows and leaves it. */

import type { CardsApplyResult } from "../../model/ai-bridge/cards-import.ts";
import type { RestoreResult } from "../runtime/runtime.ts";
import { cancelDrag } from "../ui/drag.ts";
import { isScreenShown, screenElement } from "../ui/screens.ts";
import { catchUp } from "./catch-up.ts";
import { leaveEditMode } from "./edit-mode.ts";
import { setUpHeader, updateHeaderControls } from "./header/header.ts";
import { drawDashboard } from "./layout.ts";
import { updateConfig, updateTasks } from "./loading.ts";
import { joinNeighbours, type Neighbours, page } from "./neighbours.ts";
import { drawWith } from "./render.ts";
import { dashboard } from "./state.ts";
import { updateProjectsOfTasks } from "./task-projects.ts";

const ENTRY_MS = 700;
let isEntryPlayed = false;

/** Sets up what works in every mode: nothing here reads the stored data. */
export function setUpDashboard(neighbours: Neighbours): void {
  joinNeighbours(neighbours);
  drawWith(drawDashboard);
  setUpHeader();
  updateHeaderControls();
  neighbours.capabilities.subscribe(updateHeaderControls);
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "visible") void catchUp();
  });
}

/** Brings the dashboard to its first view. `isCurrent` says that both documents are still as they were loaded. */
export async function startDashboard(restored: RestoreResult | null, isCurrent: boolean): Promise<void> {
  const { capabilities } = page;
  if (!dashboard.normalModeActive || !isCurrent) {
    const showsTasks = capabilities.allows("taskBoard") || capabilities.allows("taskWidget");
    await Promise.all([updateConfig(restored), showsTasks && updateTasks(restored)]);
  }
  leaveEditMode();
  dashboard.normalModeActive = true;
  if (!isEntryPlayed) playEntryAnimation();
  isEntryPlayed = true;
}

/** The document and what is open for editing stay as they are, until the next start resets them. */
export function suspendDashboard(): void {
  dashboard.normalModeActive = false;
  cancelDrag();
}

/** Takes over what an import of cards has stored, whether the dashboard is on the screen or not. */
export async function reloadAfterCardsImport({ reload }: Pick<CardsApplyResult, "reload">): Promise<void> {
  await updateConfig();
  leaveEditMode();
  if (reload.tasks) await updateTasks();
  else updateProjectsOfTasks();
}

/** Tells the tours that the dashboard is there, if it is. */
export function announceDashboard(): void {
  if (!dashboard.normalModeActive || !isScreenShown("dashboardScreen")) return;
  page.tours?.notifyScreenReady("dashboard", {
    root: screenElement("dashboardScreen"),
    autoStart: true,
  });
}

/** Lets the dashboard rise into view. */
function playEntryAnimation(): void {
  document.body.classList.add("initial-ui-entry");
  setTimeout(() => document.body.classList.remove("initial-ui-entry"), ENTRY_MS);
}
