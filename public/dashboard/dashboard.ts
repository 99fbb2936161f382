/** The dashboard as the rest of the page starts, shows and leaves it. */

import type { CardsApplyResult } from "../../model/ai-bridge/cards-import.ts";
import type { HealthReport } from "../../model/health.ts";
import { otherWindows } from "../other-windows.ts";
import type { RestoreResult } from "../runtime/runtime.ts";
import { cancelDrag } from "../ui/drag.ts";
import { isScreenShown, prepareScreen, screenElement } from "../ui/screens.ts";
import { watchTrouble } from "../ui/status-line.ts";
import { askBeforeLeaving } from "../ui/unsaved-input.ts";
import { catchUp } from "./catch-up.ts";
import { hasTypedText } from "./editing/editors.ts";
import { returnToView } from "./header/edit-mode.ts";
import { setUpHeader, updateHeaderControls } from "./header/header.ts";
import { drawDashboard, watchFirstRow } from "./layout.ts";
import { reloadConfig, updateConfig, updateTasks } from "./loading.ts";
import { joinNeighbours, type Neighbours, page } from "./neighbours.ts";
import { drawWith } from "./render.ts";
import { findUnsavedChange, saveLeftovers, saveQueue } from "./saving.ts";
import { updateProjectsOfTasks } from "./task-projects.ts";

const ENTRY_MS = 700;

/** The state of the gate under which both documents were loaded; a restore always leaves another one. */
let loadedUnder: string | null = null;

/** Sets up what works in every mode: nothing here reads the stored data. */
export function setUpDashboard(neighbours: Neighbours): void {
  joinNeighbours(neighbours);
  drawWith(drawDashboard);
  setUpHeader();
  watchFirstRow();
  watchTrouble(findUnsavedChange);
  askBeforeLeaving(() => hasTypedText() || saveQueue.hasUnsaved());
  updateHeaderControls();
  neighbours.capabilities.subscribe(updateHeaderControls);
  prepareScreen("dashboardScreen", catchUp);
  const lookAgain = () => {
    if (document.visibilityState === "visible") void catchUp();
  };
  document.addEventListener("visibilitychange", lookAgain);
  otherWindows.addEventListener("message", lookAgain);
  window.addEventListener("focus", lookAgain); // of two windows side by side none is ever hidden
}

/** Brings the dashboard to its first view. */
export async function startDashboard(health: HealthReport, restored: RestoreResult | null): Promise<void> {
  const gateState = `${health.startedAt} ${health.gateVersion}`;
  const isFirstView = loadedUnder === null;
  if (gateState !== loadedUnder) await loadDocuments(restored);
  loadedUnder = gateState;
  returnToView();
  if (isFirstView) playEntryAnimation();
}

async function loadDocuments(restored: RestoreResult | null): Promise<void> {
  const { capabilities } = page;
  const showsTasks = capabilities.allows("taskBoard") || capabilities.allows("taskWidget");
  // What still can't be saved stays on the page: it is the next save that decides whether it builds on an old version.
  const config = restored
    ? updateConfig(restored)
    : saveLeftovers().then(
        () => updateConfig(),
        (error) => console.warn(error),
      );
  await Promise.all([config, showsTasks && updateTasks()]);
}

/** The document and what is open for editing stay as they are. */
export function suspendDashboard(): void {
  page.tours.leaveScreen();
  cancelDrag();
}

/**
 * Takes over what an import of cards has stored, whether the dashboard is on the screen or not. Where that fails, it
 * catches up as soon as it is shown.
 */
export async function reloadAfterCardsImport(result: Pick<CardsApplyResult, "reload">): Promise<void> {
  returnToView(); // once the document is here, it would close what the user has opened meanwhile
  await reloadConfig();
  if (result.reload.tasks) await updateTasks();
  else updateProjectsOfTasks();
}

/** Tells the tours that the dashboard is there, if it is. */
export function announceDashboard(): void {
  if (!isScreenShown("dashboardScreen")) return;
  page.tours.notifyScreenReady("dashboard", {
    root: screenElement("dashboardScreen"),
    autoStart: true,
  });
}

/** Lets the dashboard rise into view. */
function playEntryAnimation(): void {
  document.body.classList.add("initial-ui-entry");
  setTimeout(() => document.body.classList.remove("initial-ui-entry"), ENTRY_MS);
}
