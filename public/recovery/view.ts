import type { Tours } from "../onboarding/tours.ts";
import { element } from "../ui/element.ts";
import { focusLater } from "../ui/focus-later.ts";
import { headerKit } from "../ui/header-kit.ts";
import { isScreenShown } from "../ui/screens.ts";
import { drawSlots } from "../ui/slots.ts";
import { createRecoveryHeader, createWizardProgress } from "./header.ts";
import type { RecoveryTours } from "./recovery-tours.ts";
import { getRecoveryWizardStep, type RecoveryState, type WizardStep } from "./state.ts";
import { createApplyingPanel } from "./steps/confirmation.ts";
import { createLoadPanel, createStateStep } from "./steps/data-state.ts";
import { createPreviewStep } from "./steps/preview.ts";
import { followValidity } from "./steps/preview-footer.ts";
import { createNoticePanel, createResultPanel } from "./steps/result.ts";
import { createSourceFilters } from "./steps/source-filters.ts";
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
  const filters = createSourceFilters();
  let stopCountdown = () => {};

  const isOpen = () => isScreenShown("recoveryScreen");

  /** Leaves alone what shows the same as before: focus, caret and opened details stay where they are. */
  function render(): void {
    if (!isOpen()) return;
    recoveryTours.update();
    stopCountdown();
    const step = getRecoveryWizardStep(state);
    header.update();
    drawSlots(CONTENT_ID, [
      { key: "progress", data: step, draw: () => createWizardProgress(step) },
      { key: `step ${step}`, data: state, draw: () => element("div", { class: "stack" }, ...drawPanels(step)) },
    ]);
    stopCountdown = followValidity(root, state.preview);
  }

  function drawPanels(step: WizardStep): HTMLElement[] {
    const { loading, loadError, overview, success, notice, wizardStep } = state;
    // What a restore has made of the data comes before the news that they can't be read.
    if (step < 4 && ((loading && !overview) || loadError)) return [createLoadPanel(loadError)];
    switch (step) {
      case 1:
        return [createStateStep(state), ...(success && wizardStep === 5 ? [createResultPanel(success, "past")] : [])];
      case 2:
        filters.update(state.filters);
        return [createSourceStep(state, filters.element)];
      case 3:
        return [createPreviewStep(state)];
      case 4:
        return [createApplyingPanel()];
      case 5:
        if (success) return [createResultPanel(success, notice ? "checking" : "new")];
        return [notice ? createNoticePanel(notice) : createStateStep(state)];
    }
  }

  return {
    isOpen,
    render,

    /** Draws, and takes the user to a part of the screen if it is there, by the name that the tours have for it. */
    show(anchor: string): void {
      render();
      const find = () => root.querySelector(`[data-onboarding-id="${anchor}"]`);
      if (!isOpen() || !find()) return;
      window.scrollTo(0, 0);
      void focusLater(find);
    },

    end(): void {
      stopCountdown();
    },
  };
}
