/** The page's start: its modules are published to one another, then the runtime asks the server and shows the dashboard. */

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
import { headerKit } from "./ui/header-kit.ts";

publish("TamselSharedHeader", headerKit);
headerKit.decorateDashboard();

// The start panel stands in the markup; only the hedgehog, who is drawn once for all screens, joins it here.
document.querySelector("#runtimeScreen .mascot-scene")?.replaceWith(headerKit.createMascot({ scope: "runtime" }) ?? "");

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
