/**
 * The page's start. What its parts offer is published here on global objects, for whoever works in the console. Some
 * members exist for that alone, and no other part of the page reads them: `filters`, `dialogs`, `dropdown`,
 * `openTaskFromDashboard`, `openCreateFromDashboard`, `closeBoard` and `isBoardOpen` of the tasks; `api`, `onboarding`,
 * `close`, `isOpen`, `suspend`, `loadOverview` and `returnToOverview` of the AI bridge; `close` of the recovery center.
 */

import { AiBridgeApiError } from "./ai-bridge/api-error.ts";
import * as cardNotes from "./dashboard/notes/card-notes.ts";
import { OnboardingController } from "./onboarding/controller.ts";
import * as onboardingStorage from "./onboarding/progress.ts";
import * as onboardingRegistry from "./onboarding/registry.ts";
import { isElementVisible } from "./onboarding/targets.ts";
import { createDefaultApi } from "./onboarding/tours.ts";
import { createPage } from "./start.ts";
import { TasksApiError } from "./tasks/api-error.ts";
import { renderFatalError } from "./ui/fatal-error.ts";
import { headerKit } from "./ui/header-kit.ts";

headerKit.decorateDashboard();

// The start panel stands in the markup; only the hedgehog, who is drawn once for all screens, joins it here.
document.querySelector("#runtimeScreen .mascot-scene")?.replaceWith(headerKit.createMascot({ scope: "runtime" }) ?? "");

const page = createPage();
Object.assign(globalThis, {
  TamselSharedHeader: headerKit,
  TamselRuntime: page.runtime,
  TamselTasks: Object.assign(page.tasks, { TasksApiError, api: page.api }),
  TamselAiBridge: Object.assign(page.aiBridge, { AiBridgeApiError }),
  TamselRecovery: page.recovery,
  TamselOnboarding: page.tours,
  TamselOnboardingController: { OnboardingController, createDefaultApi, isElementVisible },
  TamselOnboardingRegistry: onboardingRegistry,
  TamselOnboardingStorage: onboardingStorage,
  TamselCardNotes: cardNotes,
});

page.start().catch((error) => {
  console.error(error);
  renderFatalError(error, page.recovery.open);
});
