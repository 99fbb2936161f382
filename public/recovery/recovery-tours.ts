import type { Tours } from "../onboarding/tours.ts";
import { getRecoveryWizardStep, hasCapability, isApplying, isRestoreRunning, type RecoveryState } from "./state.ts";

export type RecoveryTours = ReturnType<typeof createRecoveryTours>;

/** Tells the tours which part of the center is shown, once it is settled. A restore is no time for one. */
export function createRecoveryTours(root: HTMLElement, state: RecoveryState, tours: Tours) {
  let startsByItself = true;

  function suspend(reason: string): void {
    if (!tours.getCurrentScreenId()?.startsWith("recovery.")) return;
    tours.close(reason);
    tours.leaveScreen();
  }

  return {
    suspend,

    /** The center is left. */
    end(): void {
      suspend("navigation");
      startsByItself = true;
    },

    /** Before the screen changes: a tour must not point at what is about to go. The next one waits until all is drawn. */
    update(): void {
      const isRestoring = isApplying(state) || isRestoreRunning(state);
      if (isRestoring) startsByItself = false; // from here on the user has other things to look at
      const screenId = getRecoveryOnboardingScreenId(state);
      root.dataset.onboardingScreenId = screenId ?? "recovery";
      const isReady = isRecoveryOnboardingReady(state);
      if (isReady && screenId === tours.getCurrentScreenId()) return;
      const isLoading = state.loading ? "refresh" : state.previewLoading ? "preview-loading" : null;
      suspend(isRestoring ? "operation" : (isLoading ?? "state-change"));
      if (isReady && screenId) tours.notifyScreenReady(screenId, { root, autoStart: startsByItself });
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
