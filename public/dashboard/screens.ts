/** The dashboard among the page's screens: when it is shown, and what the others ask of it. */

import { isPlainObject } from "../../model/json.ts";
import { page, type RecoveryCenterCallbacks } from "../global.ts";
import { TasksApiError } from "../tasks/api-error.ts";
import { showNotification } from "../ui/notifications.ts";
import { leaveEditMode } from "./edit-mode.ts";
import { updateConfig, updateTasks } from "./loading.ts";
import { dashboard } from "./state.ts";

const ENTRY_MS = 700;

/** Shows the dashboard in place of every other screen, or hides it with those that need normal mode. */
export function showDashboardScreen(isShown: boolean): void {
  hide("tasksScreen", true);
  hide("aiBridgeScreen", true);
  if (isShown) hide("recoveryScreen", true);
  hide("dashboardScreen", !isShown);
}

/** Lets the dashboard rise into view. */
export function playEntryAnimation(): void {
  document.body.classList.add("initial-ui-entry");
  setTimeout(() => document.body.classList.remove("initial-ui-entry"), ENTRY_MS);
}

/** Tells the tours that the dashboard is there, if it is. */
export function announceDashboard(): void {
  const screen = document.getElementById("dashboardScreen");
  if (screen?.hidden === false) {
    page.TamselOnboarding?.notifyScreenReady?.("dashboard", { root: screen, autoStart: true });
  }
}

export const recoveryCenterCallbacks: RecoveryCenterCallbacks = {
  beforeOpen() {
    page.TamselOnboarding?.leaveScreen?.();
    page.TamselTasks?.suspend?.();
    page.TamselAiBridge?.suspend?.();
  },
  afterClose() {
    if (dashboard.normalModeActive) announceDashboard();
  },
  async reloadAuthoritativeState(result) {
    await updateConfig(result);
    leaveEditMode();
    return updateTasks(result);
  },
  onApplySuccess: async (result) => page.TamselRuntime?.handleRecoveryApplyResult?.(result),
  async onApplyFailure(error) {
    if (!(error instanceof TasksApiError && error.isRecoveryStateUncertain)) return;
    return page.TamselRuntime?.refreshHealth?.({ reason: "recovery-apply-failure" });
  },
  refreshAuthoritativeHealth: async (options) => page.TamselRuntime?.refreshHealth?.(options),
  notify: showNotification,
};

/** After the AI bridge has imported cards; that has changed the tasks only when the result says so. */
export async function reloadAuthoritativeAfterCardsApply(result: unknown): Promise<unknown> {
  await updateConfig();
  leaveEditMode();
  const reload = isPlainObject(result) ? result.reload : null;
  return isPlainObject(reload) && reload.tasks === true ? updateTasks() : undefined;
}

function hide(screenId: string, isHidden: boolean): void {
  const screen = document.getElementById(screenId);
  if (screen) screen.hidden = isHidden;
}
