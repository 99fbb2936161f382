import { createBlock } from "./dashboard/cards/card.ts";
import { createPlaceholderBlock } from "./dashboard/cards/task-slot.ts";
import { drawHeader, setUpHeader, updateHeaderControls } from "./dashboard/header.ts";
import { createLayout } from "./dashboard/layout.ts";
import { applyScrollAfterRender } from "./dashboard/links/link-scroll.ts";
import * as cardNotes from "./dashboard/notes/card-notes.ts";
import { loadConfig, saveConfig } from "./dashboard/requests.ts";
import * as screens from "./dashboard/screens.ts";
import { startDashboard } from "./dashboard/start.ts";
import { createArchivedWorkspacesPanel, createWorkspaceAddPanel } from "./dashboard/workspaces/workspace-panels.ts";
import { createWorkspaceSwitcher } from "./dashboard/workspaces/workspace-switcher.ts";
import { publish } from "./global.ts";
import { showRecoveryNotice } from "./recovery/notice.ts";
import { showRuntimePanel } from "./runtime/panel.ts";
import { createRuntime } from "./runtime/runtime.ts";
import { createTasksApi } from "./tasks/api.ts";
import { TasksApiError } from "./tasks/api-error.ts";
import { createTaskStore } from "./tasks/store.ts";
import { showConfirmDialog } from "./ui/confirm-dialog.ts";
import { cancelDrag } from "./ui/drag.ts";
import { renderFatalError } from "./ui/fatal-error.ts";
import { createMascot } from "./ui/header-kit.ts";
import { showNotification } from "./ui/notifications.ts";
import { whenReleased } from "./ui/press.ts";
import { showStatus } from "./ui/status-line.ts";

// The start panel stands in the markup; only the hedgehog, who is drawn once for all screens, joins it here.
document.querySelector("#runtimeScreen .mascot-scene")?.replaceWith(createMascot({ scope: "runtime" }) ?? "");

const api = createTasksApi();
publish("TamselTasks", { TasksApiError, api, store: createTaskStore(api) });
publish("TamselCardNotes", cardNotes);
publish("TamselRecovery", { enterMandatory: showRecoveryNotice });
publish(
  "TamselRuntime",
  createRuntime({
    getHealth: api.getHealth,
    showPanel: showRuntimePanel,
    markMutationsDisabled: (areDisabled) => document.body.classList.toggle("normal-mutations-disabled", areDisabled),
    wait: (milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds)),
  }),
);

startDashboard({
  loadConfig,
  saveConfig,
  ...screens,
  ...createLayout({
    createWorkspaceSwitcher,
    createWorkspaceAddPanel,
    createArchivedWorkspacesPanel,
    createBlock,
    createPlaceholderBlock,
    applyScrollAfterRender,
  }),
  setUpHeader,
  updateHeaderControls,
  drawHeader,
  cancelDrags: cancelDrag,
  whenReleased,
  showStatus,
  showNotification,
  showConfirmDialog,
}).catch((error) => {
  console.error(error);
  renderFatalError(error);
});
