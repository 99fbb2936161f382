import type { Tours } from "../onboarding/tours.ts";
import { getRecoveryWizardStep, hasCapability, isApplying, isRestoreRunning, type RecoveryState } from "./state.ts";

const SCREEN_IDS = ["recovery.center", "recovery.source", "recovery.mandatory", "recovery.preview", "recovery.result"];

export type RecoveryTours = ReturnType<typeof createRecoveryTours>;

/** Tells the tours which part of the center is shown, once it is settled. A restore is no time for one. */
export function createRecoveryTours(root: HTMLElement, state: RecoveryState, tours: Tours) {
  /** The part that the tours know to be there. */
  let announced: string | null = null;
  let startsByItself = true;

  function suspend(reason: string): void {
    if (SCREEN_IDS.includes(tours.getActiveScreenId() ?? "")) tours.close(reason);
    if (announced) tours.leaveScreen(announced);
    announced = null;
  }

  return {
    suspend,

    /** The center is left. */
    end(): void {
      suspend("navigation");
      startsByItself = true;
    },

    /** Before the screen changes: a tour must not point at what is about to go. */
    prepare(): void {
      const isRestoring = isApplying(state) || isRestoreRunning(state);
      if (isRestoring) startsByItself = false; // from here on the user has other things to look at
      const screenId = getRecoveryOnboardingScreenId(state);
      if (screenId === announced && isRecoveryOnboardingReady(state)) return;
      const isLoading = state.loading ? "refresh" : state.previewLoading ? "preview-loading" : null;
      suspend(isRestoring ? "operation" : (isLoading ?? "state-change"));
    },

    /** Once the screen has changed. */
    sync(): void {
      const screenId = getRecoveryOnboardingScreenId(state);
      root.dataset.onboardingScreenId = screenId ?? "recovery";
      if (!screenId || !isRecoveryOnboardingReady(state)) return;
      if (screenId === announced && tours.getCurrentScreenId() === screenId) return;
      announced = screenId;
      tours.notifyScreenReady(screenId, { root, autoStart: startsByItself });
    },
  };
}

/** The part of the center that has a tour of its own; none while something is under way. */
export function getRecoveryOnboardingScreenId(state: RecoveryState): string | null {
  switch (getRecoveryWizardStep(state)) {
    case 1:
      return state.mandatory ? "recovery.mandatory" : "recovery.center";
    case 2:
      return "recovery.source";
    case 3:
      return state.preview ? "recovery.preview" : null;
    case 4:
      return null;
    case 5:
      return "recovery.result";
  }
}

export function isRecoveryOnboardingReady(state: RecoveryState): boolean {
  const isBusy = state.loading || state.previewLoading || isApplying(state) || isRestoreRunning(state);
  if (isBusy || !state.overview || state.loadError || state.catalogError) return false;
  const screenId = getRecoveryOnboardingScreenId(state);
  if (screenId === "recovery.source") return hasCapability(state, "recoveryCatalog") && state.catalog !== null;
  return screenId !== null;
}
