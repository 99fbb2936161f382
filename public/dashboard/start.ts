import type { HealthReport } from "../../model/health.ts";
import { page, type RestoreResult, type RuntimeCapabilities } from "../global.ts";
import { NORMAL_MODE_OFF } from "../runtime/health.ts";
import { cancelDrag } from "../ui/drag.ts";
import { catchUp } from "./catch-up.ts";
import { leaveEditMode } from "./edit-mode.ts";
import { setUpHeader, updateHeaderControls } from "./header/header.ts";
import { drawDashboard } from "./layout.ts";
import { updateConfig, updateTasks } from "./loading.ts";
import { drawWith } from "./render.ts";
import {
  announceDashboard,
  playEntryAnimation,
  recoveryCenterCallbacks,
  reloadAuthoritativeAfterCardsApply,
  showDashboardScreen,
} from "./screens.ts";
import { dashboard } from "./state.ts";

/** Starts the dashboard. From here on the runtime decides, by the server's state, when it is shown. */
export async function startDashboard(): Promise<void> {
  drawWith(drawDashboard);
  const init = page.TamselRuntime?.init;
  if (!init) throw new Error("Модуль запуска интерфейса не загрузился.");
  await init({
    callbacks: {
      initializeSafeShell,
      setCapabilities: setFrontendCapabilities,
      suspendNormalMutations: () => setFrontendCapabilities(NORMAL_MODE_OFF),
      deactivateNormal: deactivateNormalMode,
      activateNormal: ({ health, applyResult }) => activateNormalMode(health, applyResult),
      enterRecovery(health) {
        deactivateNormalMode();
        page.TamselRecovery?.enterMandatory?.(health);
      },
      exitRecovery: () => page.TamselRecovery?.exitMandatory?.({ close: true }),
      onRuntimeError: (error) => console.error(error),
    },
  });
}

/** Sets up what works in every mode: nothing here reads the stored data. */
function initializeSafeShell(): void {
  const screens = { dashboardScreenId: "dashboardScreen", tasksScreenId: "tasksScreen" };
  setUpHeader();
  page.TamselTasks?.init?.({ ...screens, autoLoad: false });
  page.TamselAiBridge?.init?.({
    ...screens,
    recoveryScreenId: "recoveryScreen",
    aiBridgeScreenId: "aiBridgeScreen",
    callbacks: { reloadAuthoritativeAfterCardsApply },
  });
  page.TamselRecovery?.init?.({ ...screens, recoveryScreenId: "recoveryScreen", callbacks: recoveryCenterCallbacks });
  showDashboardScreen(false);
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "visible") void catchUp();
  });
}

function setFrontendCapabilities(capabilities: RuntimeCapabilities): void {
  dashboard.runtimeCapabilities = { ...dashboard.runtimeCapabilities, ...capabilities };
  page.TamselTasks?.setRuntimeCapabilities?.(dashboard.runtimeCapabilities);
  page.TamselTasks?.store?.setRuntimeCapabilities?.(dashboard.runtimeCapabilities);
  page.TamselAiBridge?.setRuntimeCapabilities?.(dashboard.runtimeCapabilities);
  updateHeaderControls();
}

/** The document and what is open for editing stay as they are, until the next activation resets them. */
function deactivateNormalMode(): void {
  page.TamselOnboarding?.leaveScreen?.();
  dashboard.normalModeActive = false;
  cancelDrag();
  page.TamselTasks?.suspend?.();
  page.TamselAiBridge?.suspend?.();
  showDashboardScreen(false);
}

/** The state of the gate under which both documents were loaded; a restore always leaves another one. */
let loadedUnder: string | null = null;
let isEntryAnimationPlayed = false;

async function activateNormalMode(health: HealthReport, applyResult: RestoreResult | null): Promise<void> {
  if (dashboard.runtimeCapabilities.dashboard !== true) {
    throw new Error("Локальный сервер не разрешает запуск Dashboard.");
  }
  const gateState = `${health.startedAt} ${health.gateVersion}`;
  if (!dashboard.normalModeActive || gateState !== loadedUnder) {
    const { taskBoard, taskWidget } = dashboard.runtimeCapabilities;
    const showsTasks = taskBoard === true || taskWidget === true;
    await Promise.all([updateConfig(applyResult), showsTasks && updateTasks(applyResult)]);
    loadedUnder = gateState;
  }
  leaveEditMode();
  showDashboardScreen(true);
  dashboard.normalModeActive = true;
  if (!isEntryAnimationPlayed) playEntryAnimation();
  isEntryAnimationPlayed = true;
  announceDashboard();
}
