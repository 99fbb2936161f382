/** The recovery center as the rest of the page sees it: the way back to an earlier copy, and all that is left in recovery. */

import type { HealthReport } from "../../model/health.ts";
import type { Tours } from "../onboarding/tours.ts";
import type { Capabilities } from "../runtime/capabilities.ts";
import type { Runtime } from "../runtime/runtime.ts";
import { focusLater } from "../ui/focus-later.ts";
import { closeQuestion } from "../ui/question.ts";
import { closeScreen, screenElement, showScreen } from "../ui/screens.ts";
import type { RecoveryAction } from "./actions.ts";
import { buildLegacyOptions, NO_DECISION } from "./decisions.ts";
import { createLoading } from "./loading.ts";
import { createRecoveryTours } from "./recovery-tours.ts";
import type { RecoveryApi } from "./requests.ts";
import { confirmReload, createRestore } from "./restore.ts";
import { ALL_SOURCES, RECOMMENDED_SOURCES, type SourceFilters } from "./source-list.ts";
import {
  createInitialState,
  dropPreview,
  hasCapability,
  isApplying,
  isRestoreRunning,
  PAGE_SIZE,
  type WizardStep,
} from "./state.ts";
import { createRecoveryView } from "./view.ts";

export interface RecoveryNeighbours {
  api: RecoveryApi;
  runtime: Runtime;
  capabilities: Capabilities;
  tours: Tours;
  /** The user has left the center. */
  afterClose(): void;
}

export type RecoveryCenter = ReturnType<typeof createRecoveryCenter>;

export function createRecoveryCenter({ api, runtime, capabilities, tours, afterClose }: RecoveryNeighbours) {
  const root = screenElement("recoveryScreen");
  const state = createInitialState();
  const recoveryTours = createRecoveryTours(root, state, tours);
  const view = createRecoveryView(root, state, recoveryTours, tours);
  const loading = createLoading({ state, view, runtime, api });
  const restore = createRestore({ state, view, tours: recoveryTours, loading, runtime, api });

  function open(opener: HTMLElement | null = document.activeElement as HTMLElement | null): boolean {
    if (!hasCapability(state, "recoveryCenter")) return false;
    tours.leaveScreen();
    Object.assign(state, { wizardStep: state.success ? 5 : 1, notice: null });
    showScreen("recoveryScreen", { onEscape: close, onHide: leave, returnFocus: () => findReturnFocus(opener) });
    document.body.classList.add("recovery-screen-open");
    void loading.refresh();
    void focusLater(() => root.querySelector('[data-recovery-action="back"]'));
    return true;
  }

  function close(): boolean {
    if (!view.isOpen() || isApplying(state) || state.mandatory) return false;
    void closeScreen("recoveryScreen", capabilities.allows("dashboard") ? "dashboardScreen" : null);
    afterClose();
    return true;
  }

  /** Another screen has taken the place of this one. A restore goes on by itself. */
  function leave(): void {
    recoveryTours.end();
    closeQuestion();
    view.end();
    dropPreview(state);
    document.body.classList.remove("recovery-screen-open");
  }

  function goTo(wizardStep: WizardStep, anchor: string): void {
    state.wizardStep = wizardStep;
    view.show(anchor);
  }

  function showDataState(): void {
    state.notice = null;
    goTo(1, "recovery-state-summary");
  }

  /** Once more for the same copy, with the decisions about its projects if none is missing. */
  function compareAgain(): Promise<void> {
    const { preview, selectedSourceId, legacyResolutions } = state;
    const options = preview?.legacy ? buildLegacyOptions(preview.legacy, legacyResolutions) : null;
    return loading.selectSource(selectedSourceId, options);
  }

  const actions: Record<RecoveryAction, (button: HTMLElement) => unknown> = {
    back: close,
    async refresh() {
      dropPreview(state);
      showDataState();
      await loading.refresh();
      view.show("recovery-state-summary");
    },
    "wizard-status": showDataState,
    "wizard-sources": () => goTo(2, "recovery-source-step"),
    "retry-catalog": loading.refresh,
    "show-all-sources": () => filter(ALL_SOURCES),
    "reset-filters": () => filter(RECOMMENDED_SOURCES),
    "show-more"() {
      state.visibleLimit += PAGE_SIZE;
      view.render();
    },
    "select-source"({ dataset }) {
      state.legacyResolutions = {};
      return loading.selectSource(dataset.sourceId ?? null);
    },
    "retry-preview": compareAgain,
    "resolve-legacy-preview": compareAgain,
    apply: restore.apply,
    "reload-authoritative": restore.checkOutcome,
    "dismiss-success"() {
      state.success = null;
      showDataState();
    },
  };

  function filter(filters: Partial<SourceFilters>): void {
    state.filters = { ...state.filters, ...filters };
    state.visibleLimit = PAGE_SIZE;
    view.render();
  }

  function decide(projectId: string, field: string, value: string): void {
    const decision = { ...(state.legacyResolutions[projectId] ?? NO_DECISION), [field]: value };
    if (decision.action !== "replace") decision.replacementProjectId = "";
    state.legacyResolutions = { ...state.legacyResolutions, [projectId]: decision };
    view.render();
  }

  root.addEventListener("click", ({ target }) => {
    const button = (target as Element).closest<HTMLElement>("[data-recovery-action]");
    if (button) void actions[button.dataset.recoveryAction as RecoveryAction](button);
  });
  root.addEventListener("input", ({ target }) => {
    if (!(target instanceof HTMLInputElement || target instanceof HTMLSelectElement)) return;
    const { recoveryFilter, recoveryLegacyProject, recoveryLegacyField } = target.dataset;
    const value = target.type === "checkbox" ? (target as HTMLInputElement).checked : target.value;
    if (recoveryFilter) filter({ [recoveryFilter]: value });
    if (recoveryLegacyProject && recoveryLegacyField) decide(recoveryLegacyProject, recoveryLegacyField, target.value);
  });

  return {
    open,
    close,
    isOpen: view.isOpen,

    /** Nothing else can be shown. */
    enterMandatory(health: HealthReport): boolean {
      state.runtime = health;
      if (isApplying(state) && isRestoreRunning(state)) return true; // of this very page, which follows it
      state.mandatory = true;
      if (!view.isOpen()) return open(null);
      void loading.refresh();
      return true;
    },

    isMandatory: () => state.mandatory,

    /** The normal screens stand again. What was known until now belongs to the state that has ended. */
    exitMandatory({ close = true } = {}): boolean {
      Object.assign(state, { mandatory: false, runtime: null, overview: null });
      if (state.success) confirmReload(state.success);
      if (!close) view.render();
      else if (view.isOpen()) void closeScreen("recoveryScreen", null);
      return true;
    },
  };
}

/** What opened the center may have gone since, with the screen that it stood on. */
function findReturnFocus(opener: HTMLElement | null): HTMLElement | null {
  const isThere = opener !== document.body && opener?.checkVisibility() && !opener.matches(":disabled");
  return isThere ? opener : document.getElementById("restoreBackupHeaderButton");
}
