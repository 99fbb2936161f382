/** Joins the screens with the runtime: what is shown, loaded and left in each mode of the server. */

import type { HealthReport } from "../model/health.ts";
import { type AiBridge, createAiBridge } from "./ai-bridge/bridge.ts";
import {
  announceDashboard,
  reloadAfterCardsImport,
  setUpDashboard,
  startDashboard,
  suspendDashboard,
} from "./dashboard/dashboard.ts";
import type { Neighbours } from "./dashboard/neighbours.ts";
import { showRecoveryNotice } from "./recovery/notice.ts";
import { createClient } from "./requests.ts";
import { createCapabilities } from "./runtime/capabilities.ts";
import { showRuntimePanel } from "./runtime/panel.ts";
import { createRuntime, type RestoreResult } from "./runtime/runtime.ts";
import { createTasksApi } from "./tasks/api.ts";
import { createTracker } from "./tasks/tracker.ts";
import { hideScreen, showScreen } from "./ui/screens.ts";

/** Makes every part of the page, each with those that it calls. Nothing is shown before `start`. */
export function createPage(): Neighbours & { aiBridge: AiBridge; start(): Promise<void> } {
  const capabilities = createCapabilities();
  const client = createClient({ reportRefusal: (error) => runtime.handleApiError(error) });
  const api = createTasksApi(client);
  const runtime = createRuntime({
    capabilities,
    getHealth: api.getHealth,
    showPanel: showRuntimePanel,
    wait: (milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds)),
  });
  const tasks = createTracker({ api, capabilities, runtime });
  const aiBridge = createAiBridge({
    client,
    capabilities,
    taskStore: tasks.store,
    openRecovery: (opener) => void page.recovery?.open(opener),
    reloadAuthoritativeAfterCardsApply: reloadAfterCardsImport,
  });
  const page: Neighbours = { client, runtime, capabilities, tasks, aiBridge };
  return { ...page, aiBridge, start: () => startPage(page) };
}

async function startPage(page: Neighbours): Promise<void> {
  const { runtime, capabilities } = page;
  /** The state of the gate under which both documents were loaded; a restore always leaves another one. */
  let loadedUnder: string | null = null;

  async function activateNormal(health: HealthReport, restored: RestoreResult | null): Promise<void> {
    if (!capabilities.allows("dashboard")) throw new Error("Локальный сервер не разрешает запуск Dashboard.");
    const gateState = `${health.startedAt} ${health.gateVersion}`;
    await startDashboard(restored, gateState === loadedUnder);
    loadedUnder = gateState;
    showScreen("dashboardScreen");
    announceDashboard();
  }

  function deactivateNormal(): void {
    suspendDashboard();
    hideScreen();
  }

  await runtime.init({
    callbacks: {
      initializeSafeShell: () => setUpDashboard(page),
      deactivateNormal,
      activateNormal: ({ health, applyResult }) => activateNormal(health, applyResult),
      enterRecovery: showRecoveryNotice,
      onRuntimeError: (error) => console.error(error),
    },
  });
}
