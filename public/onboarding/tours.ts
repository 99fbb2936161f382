import { OnboardingController, type ReadyOptions, type StartOptions } from "./controller.ts";
import { createPersistentBrowserStorage, LEGACY_DASHBOARD_KEY, OnboardingStorage, STORAGE_KEY } from "./progress.ts";
import { OnboardingRegistry, type TourDraft } from "./registry.ts";

export type Tours = ReturnType<typeof createDefaultApi>;

/** The guided tours of all screens, as the screens use them. */
export function createDefaultApi() {
  const storage = new OnboardingStorage({ storage: createPersistentBrowserStorage(window) });
  const registry = new OnboardingRegistry();
  const controller = new OnboardingController({ storage, registry });

  return Object.freeze({
    registerTour: (definition: TourDraft) => registry.register(definition),
    getTour: (screenId: string) => registry.get(screenId),
    start: (screenId: string, options?: StartOptions) => controller.start(screenId, options),
    /** A screen is there to be looked at; its tour starts by itself when it is due. */
    notifyScreenReady: (screenId: string, options?: ReadyOptions) => controller.notifyScreenReady(screenId, options),
    /** Ends the tour of that screen, or whatever tour is open. */
    leaveScreen: (screenId?: string) => controller.leaveScreen(screenId),
    close: (reason?: string) => controller.close(reason),
    hasActiveTour: () => controller.hasActiveTour(),
    /** The screen whose tour is open. */
    getActiveScreenId: () => controller.getActiveScreenId(),
    /** The screen that was announced last and not left since. */
    getCurrentScreenId: () => controller.getCurrentScreenId(),
    /** Lets the tour of that screen start by itself again. */
    reset: (screenId: string) => storage.reset(screenId),
    resetAll() {
      controller.close("reset");
      return storage.resetAll();
    },
    getState: () => storage.getSnapshot(),
    storageKey: STORAGE_KEY,
    legacyStorageKey: LEGACY_DASHBOARD_KEY,
    controller,
    registry,
    storage,
  });
}
