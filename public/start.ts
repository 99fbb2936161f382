/** Joins the screens with the runtime: what is shown, loaded and left in each mode of the server. */

import type { HealthReport } from "../model/health.ts";
import { createAiBridge } from "./ai-bridge/bridge.ts";
import {
  announceDashboard,
  reloadAfterCardsImport,
  setUpDashboard,
  startDashboard,
  suspendDashboard,
} from "./dashboard/dashboard.ts";
import type { Neighbours } from "./dashboard/neighbours.ts";
import { TOURS } from "./onboarding/catalogue/catalogue.ts";
import { createDefaultApi } from "./onboarding/tours.ts";
import { otherWindows } from "./other-windows.ts";
import { createRecoveryCenter, type RecoveryCenter } from "./recovery/center.ts";
import { createRecoveryApi } from "./recovery/requests.ts";
import { createClient } from "./requests.ts";
import { createCapabilities } from "./runtime/capabilities.ts";
import { showRuntimePanel } from "./runtime/panel.ts";
import { createHealthRequest } from "./runtime/requests.ts";
import { createRuntime, type RestoreResult } from "./runtime/runtime.ts";
import { createTasksApi, TASK_API } from "./tasks/requests.ts";
import { createTracker, type Tracker } from "./tasks/tracker.ts";
import { clearFatalError } from "./ui/fatal-error.ts";
import { hideScreen, isScreenShown, showScreen } from "./ui/screens.ts";

const RESTORING = "recovery_operation_running";
const RESTORE_CHECK_MS = 2000;

/** Makes every part of the page, each with those that it calls. Nothing is shown before `start`. */
export function createPage() {
  const capabilities = createCapabilities();
  const client = createClient({
    reportRefusal: (error) => runtime.handleApiError(error),
    reportChange: () => otherWindows.postMessage(null),
  });
  const getHealth = createHealthRequest(client, TASK_API);
  const tasksApi = createTasksApi(client);
  const recoveryApi = createRecoveryApi(client);
  const runtime = createRuntime({
    capabilities,
    getHealth,
    // An open recovery center says itself what it waits for and what went wrong.
    showPanel: (panel) => showRuntimePanel(recovery.isOpen() ? null : panel, () => recovery.open()),
    wait: (milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds)),
  });
  const tours = createDefaultApi();
  for (const tour of TOURS) tours.registerTour(tour);
  const openRecovery = (opener: HTMLElement) => void recovery.open(opener);
  const tasks = createTracker({ api: tasksApi, capabilities, runtime, tours, openRecovery });
  const recovery = createRecoveryCenter({
    api: recoveryApi,
    runtime,
    capabilities,
    tours,
    afterClose: returnToDashboard,
  });
  const aiBridge = createAiBridge({
    client,
    capabilities,
    tours,
    taskStore: tasks.store,
    openRecovery,
    reloadAuthoritativeAfterCardsApply: reloadAfterCardsImport,
  });
  const page = { client, getHealth, runtime, capabilities, tours, tasks, aiBridge, recovery };
  const api = Object.freeze({ getHealth, ...recoveryApi, ...tasksApi });
  return { ...page, api, start: () => startPage(page) };

  /** A check that failed has left the page without a screen. */
  function returnToDashboard(): void {
    if (runtime.getState().phase === "error") {
      hideScreen(); // there is nothing to show yet
      void runtime.retry();
    } else {
      announceDashboard();
    }
  }
}

async function startPage(page: Neighbours & { tasks: Tracker; recovery: RecoveryCenter }): Promise<void> {
  const { runtime, capabilities, tasks, recovery } = page;

  async function activateNormal(health: HealthReport, restored: RestoreResult | null): Promise<void> {
    if (!capabilities.allows("dashboard")) throw new Error("Локальный сервер не разрешает запуск Dashboard.");
    await startDashboard(health, restored);
    clearFatalError();
    // An open recovery center stays on what it has to say, unless it is there only because nothing else could be, or
    // its restore has just been confirmed.
    if (recovery.isOpen() && !recovery.isMandatory() && !restored) return;
    recovery.exitMandatory();
    // So does whoever is at work on the board or in the AI bridge, when only the server was started anew.
    if (isScreenShown("tasksScreen") || isScreenShown("aiBridgeScreen")) return;
    if (tasks.wasInterrupted() && !restored && tasks.openBoard()) return;
    showScreen("dashboardScreen");
    announceDashboard();
  }

  function deactivateNormal({ health }: { health: HealthReport }): void {
    suspendDashboard();
    if (health.mode !== "recovery") hideScreen(); // else the recovery center takes its place, or is there already
  }

  function enterRecovery(health: HealthReport): void {
    recovery.enterMandatory(health);
    if (health.primaryState === RESTORING) followRestore();
  }

  /** Nobody tells this page when the restore of another one has ended, not even a server that is started anew. */
  function followRestore(): void {
    const check = () =>
      runtime.refreshHealth().catch((error) => {
        console.warn(error);
        if (runtime.getState().primaryState === RESTORING) followRestore();
      });
    setTimeout(check, RESTORE_CHECK_MS);
  }

  await runtime.init({
    callbacks: {
      initializeSafeShell: () => setUpDashboard(page),
      deactivateNormal,
      activateNormal: ({ health, applyResult }) => activateNormal(health, applyResult),
      enterRecovery,
      onRuntimeError: (error) => console.error(error),
    },
  });
}
