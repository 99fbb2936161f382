import { AI_BRIDGE_ACTIONS } from "../../model/ai-bridge/vocabulary.ts";
import type { OnboardingButton } from "../onboarding/replay-button.ts";
import type { Tours } from "../onboarding/tours.ts";

export const SCREEN_IDS = {
  overview: "ai-bridge.overview",
  tasksPrompt: "ai-bridge.tasks.prompt",
  tasksImport: "ai-bridge.tasks.import",
  tasksPreview: "ai-bridge.tasks.preview",
  cardsPrompt: "ai-bridge.cards.prompt",
  cardsImport: "ai-bridge.cards.import",
  cardsPreview: "ai-bridge.cards.preview",
} as const;

export type BridgeTours = ReturnType<typeof createBridgeTours>;

/**
 * Tells the tours which part of the AI bridge is shown, and only once it is settled: a tour would otherwise point at
 * what is about to change.
 */
export function createBridgeTours(root: HTMLElement, tours: Tours) {
  /** What is shown, settled or not. */
  let candidate: string | null = null;
  let ready: string | null = null;
  /** Whoever has begun to work there needs no tour any more, until the next visit. */
  const suppressed = new Set<string>();

  function show(screenId: string | null): void {
    candidate = screenId;
    if (screenId) root.dataset.onboardingScreenId = screenId;
    else delete root.dataset.onboardingScreenId;
  }

  function closeTour(reason: string): void {
    if (toScreenId(tours.getActiveScreenId())) tours.close(reason);
  }

  function leaveReady(): void {
    if (ready) tours.leaveScreen(ready);
    ready = null;
  }

  /** The part is shown, but busy or changed. */
  function setPending(screenId: string | null, { reason = "state-change" } = {}): string | null {
    closeTour(reason);
    leaveReady();
    show(toScreenId(screenId));
    syncReplayButton();
    return candidate;
  }

  /** The part is shown and stays as it is. */
  function setReady(screenId: string, { autoStart = true } = {}): boolean {
    const id = toScreenId(screenId);
    if (!id || root.hidden || !root.isConnected) return false;
    if (ready !== id) leaveReady();
    ready = id;
    show(id);
    if (tours.getCurrentScreenId() !== id) {
      tours.notifyScreenReady(id, { root, autoStart: autoStart && !suppressed.has(id) });
    }
    syncReplayButton();
    return true;
  }

  function syncReplayButton(): void {
    const button = root.querySelector<OnboardingButton>("[data-onboarding-id='ai-bridge-onboarding-replay']");
    button?.syncOnboardingAvailability();
  }

  return {
    SCREEN_IDS,
    setPending,
    setReady,
    syncReplayButton,
    getCurrentScreenId: () => ready,

    /** The user has begun something on the part that is shown. */
    beginOperation(reason = "operation"): string | null {
      const screenId = ready ?? candidate;
      if (screenId) suppressed.add(screenId);
      return setPending(screenId, { reason });
    },

    leave(reason = "navigation"): true {
      closeTour(reason);
      leaveReady();
      suppressed.clear();
      show(null);
      syncReplayButton();
      return true;
    },

    getActionScreenId(actionId: string): string | null {
      const action = AI_BRIDGE_ACTIONS.find(({ id }) => id === actionId);
      if (!action) return null;
      return action.kind === "prompt" ? getPromptScreenId(action.domain) : getImportScreenId(action.domain);
    },
    getPromptScreenId,
    getImportScreenId,
    getPreviewScreenId: (domain: string) => (domain === "cards" ? SCREEN_IDS.cardsPreview : SCREEN_IDS.tasksPreview),
  };
}

const getPromptScreenId = (domain: string) => (domain === "cards" ? SCREEN_IDS.cardsPrompt : SCREEN_IDS.tasksPrompt);
const getImportScreenId = (domain: string) => (domain === "cards" ? SCREEN_IDS.cardsImport : SCREEN_IDS.tasksImport);

/** The id of a part of the AI bridge, or null: other screens look after their tours themselves. */
function toScreenId(value: string | null | undefined): string | null {
  const id = value?.trim() ?? "";
  return id.startsWith("ai-bridge.") ? id : null;
}
