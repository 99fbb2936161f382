import type { Tours } from "../onboarding/tours.ts";
import { formatCountdown, startCountdown } from "../ui/countdown.ts";
import { element } from "../ui/element.ts";
import { focusLater } from "../ui/focus-later.ts";
import { headerKit } from "../ui/header-kit.ts";
import { isScreenShown } from "../ui/screens.ts";
import { drawSlots, type Slot } from "../ui/slots.ts";
import { createRecoveryHeader, createWizardProgress } from "./header.ts";
import type { RecoveryTours } from "./recovery-tours.ts";
import { getRecoveryWizardStep, isOutcomeUnknown, type RecoveryState } from "./state.ts";
import { createApplyingPanel } from "./steps/confirmation.ts";
import { createLoadPanel, createStateStep, describeStateStep } from "./steps/data-state.ts";
import { createPreviewStep, describePreviewStep } from "./steps/preview.ts";
import { createNoticePanel, createResultPanel } from "./steps/result.ts";
import { createSourceStep } from "./steps/sources.ts";

const CONTENT_ID = "recoveryContent";

export type RecoveryView = ReturnType<typeof createRecoveryView>;

/** Shows the state: the header, the five steps, and what the present one consists of. */
export function createRecoveryView(
  root: HTMLElement,
  state: RecoveryState,
  recoveryTours: RecoveryTours,
  tours: Tours,
) {
  const header = createRecoveryHeader(root, state, tours);
  const brand = headerKit.createBrand({ scope: "recovery" });
  root.append(...(brand ? [brand] : []), header.element, element("div", { class: "page-column", id: CONTENT_ID }));
  const sources = createSourceStep(state);
  let stopCountdown = () => {};

  const isOpen = () => isScreenShown("recoveryScreen");

  /** Leaves alone what shows the same as before: focus, caret and opened details stay where they are. */
  function render(): void {
    if (!isOpen()) return;
    recoveryTours.prepare();
    stopCountdown();
    const step = getRecoveryWizardStep(state);
    header.update();
    drawSlots(CONTENT_ID, [{ key: "progress", data: step, draw: () => createWizardProgress(step) }, drawPanel(step)]);
    followExpiry();
    recoveryTours.sync();
  }

  function drawPanel(step: number): Slot {
    const { loading, loadError, overview, success, notice } = state;
    // What may have happened to the data comes before the news that they can't be read.
    if (((loading && !overview) || loadError) && !isOutcomeUnknown(state)) {
      const data = [loading, loadError?.message];
      return { key: "load", data, draw: () => createLoadPanel(loadError) };
    }
    if (step === 2) return { key: "sources", data: sources.describe(), draw: sources.update };
    if (step === 3) return { key: "preview", data: describePreviewStep(state), draw: () => createPreviewStep(state) };
    if (step === 4) return { key: "applying", data: null, draw: createApplyingPanel };
    if (success) {
      const isChecking = notice !== null;
      return { key: "result", data: [success, isChecking], draw: () => createResultPanel(success, isChecking) };
    }
    if (notice) return { key: "notice", data: notice, draw: () => createNoticePanel(notice) };
    return { key: "state", data: describeStateStep(state), draw: () => createStateStep(state) };
  }

  /** How long the comparison holds is told every second, without drawing anything anew. */
  function followExpiry(): void {
    const line = root.querySelector<HTMLElement>("[data-recovery-preview-countdown]");
    const expiresAt = state.preview?.localInvalid ? null : state.preview?.previewExpiresAt;
    if (!line || !expiresAt) return;
    stopCountdown = startCountdown(expiresAt, (secondsLeft) => {
      line.dataset.expired = String(secondsLeft === 0);
      line.textContent =
        secondsLeft > 0
          ? `Предварительная проверка действует ещё ${formatCountdown(secondsLeft)}`
          : "Предварительная проверка устарела. Подготовьте новую.";
      const apply = root.querySelector<HTMLButtonElement>('[data-recovery-action="apply"]');
      if (apply && secondsLeft === 0) apply.disabled = true;
    });
  }

  return {
    isOpen,
    render,

    /** Draws, and takes the user to a part of the new screen, by the name that the tours have for it. */
    show(anchor: string): void {
      render();
      if (!isOpen()) return;
      window.scrollTo(0, 0);
      void focusLater(() => root.querySelector(`[data-onboarding-id="${anchor}"]`));
    },

    end(): void {
      stopCountdown();
    },
  };
}
