import { isPlainObject } from "../../model/json.ts";
import { page, type RecoveryCenterCallbacks, type RestoreResult } from "../global.ts";
import { TasksApiError } from "../tasks/api-error.ts";
import { showNotification } from "../ui/notifications.ts";
import { loadConfig } from "./requests.ts";
import { etagOf, saveQueue, showReplacedConfig } from "./saving.ts";
import { announceDashboard } from "./screens.ts";
import { dashboard } from "./state.ts";

/** What the recovery center asks of the dashboard. */
export const recoveryCenterCallbacks: RecoveryCenterCallbacks = {
  beforeOpen() {
    page.TamselOnboarding?.leaveScreen?.();
    page.TamselTasks?.suspend?.();
    page.TamselAiBridge?.suspend?.();
  },
  afterClose() {
    if (dashboard.normalModeActive) announceDashboard();
  },
  reloadAuthoritativeState: reloadAuthoritativeRecoveryState,
  onApplySuccess: async (result) => page.TamselRuntime?.handleRecoveryApplyResult?.(result),
  async onApplyFailure(error) {
    if (!(error instanceof TasksApiError && error.isRecoveryStateUncertain)) return;
    return page.TamselRuntime?.refreshHealth?.({ reason: "recovery-apply-failure" });
  },
  refreshAuthoritativeHealth: async (options) => page.TamselRuntime?.refreshHealth?.(options),
  notify: showNotification,
};

/** After cards were imported; the import has changed the tasks only when it says so. */
export async function reloadAuthoritativeAfterCardsApply(result: unknown): Promise<unknown> {
  await showStoredConfig(null);
  const reload = isPlainObject(result) ? result.reload : null;
  return isPlainObject(reload) && reload.tasks === true ? reloadTasks() : undefined;
}

async function reloadAuthoritativeRecoveryState(result: RestoreResult | null): Promise<unknown> {
  await showStoredConfig(result);
  return isPlainObject(result?.tasks) ? showRestoredTasks(result.tasks) : reloadTasks();
}

/** The restored tasks are shown at once. Their file does not name the projects: those follow from the server. */
export function showRestoredTasks(tasks: unknown): void {
  page.TamselTasks?.store?.hydrateAuthoritative?.(tasks);
  reloadTasks()?.catch((error) => console.error(error));
}

async function showStoredConfig(restored: RestoreResult | null): Promise<void> {
  const config = restored?.config;
  await saveQueue.replace(async () =>
    isPlainObject(config) ? { body: config, etag: etagOf(restored?.configChecksum) } : loadConfig(),
  );
  dashboard.isEditMode = false;
  showReplacedConfig();
}

/** Waits for the changes that are still on their way, where the task store can. */
export function reloadTasks(): Promise<unknown> | undefined {
  const store = page.TamselTasks?.store;
  return store?.reloadAuthoritative ? store.reloadAuthoritative() : store?.load?.({ force: true });
}
