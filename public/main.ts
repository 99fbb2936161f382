import * as cardNotes from "./dashboard/notes/card-notes.ts";
import { startDashboard } from "./dashboard/start.ts";
import { publish } from "./global.ts";
import { showRecoveryNotice } from "./recovery/notice.ts";
import { showRuntimePanel } from "./runtime/panel.ts";
import { createRuntime } from "./runtime/runtime.ts";
import { createTasksApi } from "./tasks/api.ts";
import { TasksApiError } from "./tasks/api-error.ts";
import { createTaskStore } from "./tasks/store.ts";
import { renderFatalError } from "./ui/fatal-error.ts";
import { createMascot } from "./ui/header-kit.ts";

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

startDashboard().catch((error) => {
  console.error(error);
  renderFatalError(error);
});
