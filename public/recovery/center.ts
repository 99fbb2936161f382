/** The recovery center as the rest of the page sees it: the way back to an earlier copy, and all that is left in recovery. */

import type { HealthReport } from "../../model/health.ts";
import type { Tours } from "../onboarding/tours.ts";
import type { Capabilities } from "../runtime/capabilities.ts";
import type { Runtime } from "../runtime/runtime.ts";
import { focusLater } from "../ui/focus-later.ts";
import { closeQuestion } from "../ui/question.ts";
import { closeScreen, hideScreen, screenElement, showScreen } from "../ui/screens.ts";
import type { RecoveryAction } from "./actions.ts";
import { buildLegacyOptions, NO_DECISION } from "./decisions.ts";
import { createLoading } from "./loading.ts";
import { createRecoveryTours } from "./recovery-tours.ts";
import type { RecoveryApi } from "./requests.ts";
import { createRestore } from "./restore.ts";
import { ALL_SOURCES, RECOMMENDED_SOURCES, type SourceFilters } from "./source-list.ts";
import {
  canLeave,
  createInitialState,
  dropPreview,
  getRecoveryWizardStep,
  hasCapability,
  isOutcomeUnknown,
  PAGE_SIZE,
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

export function createRecoveryCenter(around: RecoveryNeighbours) {
  const { api, runtime, capabilities, tours, afterClose } = around;
  const root = screenElement("recoveryScreen");
  const state = createInitialState();
  const recoveryTours = createRecoveryTours(root, state, tours);
  const view = createRecoveryView(root, state, recoveryTours, tours);
  const loading = createLoading({ state, view, tours: recoveryTours, runtime, api });
  const restore = createRestore({ state, view, tours: recoveryTours, loading, runtime, api });

  function open(opener: HTMLElement | null = document.activeElement as HTMLElement | null): boolean {
    if (!hasCapability(state, "recoveryCenter")) return false;
    tours.leaveScreen();
    recoveryTours.startAgain();
    state.wizardStep = 1;
    if (!isOutcomeUnknown(state)) {
      dropResult();
      state.hasApplied = false;
    }
    showScreen("recoveryScreen", { onEscape, onHide: leave, returnFocus: () => findReturnFocus(opener) });
    document.body.classList.add("recovery-screen-open");
    void loading.refresh({ preserveNotice: true }).then(() => keepFocus(null));
    void focusLater(() => root.querySelector('[data-recovery-action="back"]'));
    return true;
  }

  async function refresh(button: HTMLElement): Promise<void> {
    if (isOutcomeUnknown(state)) {
      await restore.checkOutcome();
    } else {
      const isComparing = getRecoveryWizardStep(state) === 3;
      loading.cancelPreview();
      dropResult();
      state.wizardStep = isComparing ? 2 : 1;
      await loading.refresh({ preserveWizardStep: true });
    }
    keepFocus(button);
  }

  /** What became of an earlier restore says nothing of the data as they are now. */
  function dropResult(): void {
    state.success = null;
    state.notice = null;
  }

  /** A button that was disabled meanwhile has lost the focus, or has gone: the next one follows the verdict, or tries again. */
  function keepFocus(button: HTMLElement | null): void {
    if (!view.isOpen() || document.activeElement !== document.body) return;
    button?.focus({ preventScroll: true });
    if (document.activeElement !== document.body) return;
    const next = '[data-onboarding-id="recovery-state-summary"], .page-column [data-recovery-action="refresh"]';
    root.querySelector<HTMLElement>(next)?.focus({ preventScroll: true });
  }

  function close(): boolean {
    if (!view.isOpen() || !canLeave(state)) return false;
    void closeScreen("recoveryScreen", capabilities.allows("dashboard") ? "dashboardScreen" : null);
    afterClose();
    return true;
  }

  /** Another screen has taken the place of this one. A restore goes on by itself. */
  function leave(): void {
    recoveryTours.suspend("navigation");
    closeQuestion();
    loading.cancelPreview();
    view.end();
    dropPreview(state);
    state.wizardStep = 1;
    document.body.classList.remove("recovery-screen-open");
  }

  function onEscape(event: KeyboardEvent): void {
    event.preventDefault();
    close();
  }

  /** Whatever the user was told before belongs to data that were in order, unless it is still to be settled. */
  function enterMandatory(health: HealthReport): boolean {
    const isNew = health.gateVersion !== state.runtime?.gateVersion || !state.mandatory;
    state.mandatory = true;
    state.runtime = health;
    if (state.success?.authoritativeReloadComplete) state.success = null;
    if (!view.isOpen()) return open(null);
    if (!isNew) return true;
    closeQuestion();
    view.render();
    const isFollowed = state.applying || isOutcomeUnknown(state); // by the restore, which reads the state itself
    if (!isFollowed) void loading.refresh({ preserveNotice: true, preserveWizardStep: true });
    return true;
  }

  const actions: Record<RecoveryAction, (button: HTMLElement) => unknown> = {
    back: close,
    refresh,
    "wizard-status"() {
      recoveryTours.suspend("navigation");
      state.notice = null;
      // A comparison that is held, or waited for, would bring the user back to itself.
      loading.cancelPreview();
      dropPreview(state);
      state.wizardStep = 1;
      view.show("recovery-state-summary");
    },
    "wizard-sources"() {
      recoveryTours.suspend("navigation");
      state.wizardStep = 2;
      // A copy that can't be compared may have gone since the list was read.
      if (state.previewError) void loading.refresh({ preserveWizardStep: true });
      view.show("recovery-source-step");
    },
    "retry-catalog": () => loading.refresh({ invalidatePreview: false, preserveWizardStep: true }),
    "show-all-sources"(button) {
      filter(ALL_SOURCES);
      leadToSource(0, button);
    },
    "reset-filters": () => filter(RECOMMENDED_SOURCES),
    "select-source"({ dataset }) {
      state.legacyResolutions = {};
      return loading.selectSource(dataset.sourceId ?? "");
    },
    "show-more"(button) {
      const firstNew = state.visibleLimit;
      state.visibleLimit += PAGE_SIZE;
      view.render();
      leadToSource(firstNew, button); // the last page takes the button with it
    },
    "retry-preview"() {
      const { preview, selectedSourceId, legacyResolutions } = state;
      const hasDecisions =
        preview && !preview.localInvalid && preview.legacy && Object.keys(legacyResolutions).length > 0;
      const options = hasDecisions ? buildLegacyOptions(preview, legacyResolutions) : null;
      return loading.selectSource(selectedSourceId ?? preview?.source.id ?? "", options);
    },
    "resolve-legacy-preview"() {
      const { preview, legacyResolutions } = state;
      const options = preview && !preview.localInvalid ? buildLegacyOptions(preview, legacyResolutions) : null;
      return preview && options && loading.selectSource(preview.source.id, options);
    },
    apply: restore.apply,
    "reload-authoritative": restore.checkOutcome,
    "dismiss-success"() {
      state.success = null;
      state.wizardStep = 1;
      view.show("recovery-state-summary");
    },
  };

  function filter(filters: Partial<SourceFilters>): void {
    state.filters = { ...state.filters, ...filters };
    state.visibleLimit = PAGE_SIZE;
    view.render();
  }

  /** Leaves the focus of a button that has gone to what it has brought. */
  function leadToSource(index: number, button: HTMLElement): void {
    if (button.isConnected || document.activeElement !== document.body) return;
    root.querySelectorAll<HTMLElement>('[data-recovery-action="select-source"]')[index]?.focus();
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
    enterMandatory,
    isOpen: view.isOpen,

    /** Nothing else could be shown until now. */
    isMandatory: () => state.mandatory,

    /** Normal work is possible again. */
    exitMandatory({ close = true } = {}): boolean {
      state.mandatory = false;
      if (!close) view.render();
      else if (view.isOpen()) {
        restore.tellUnread();
        hideScreen("recoveryScreen");
      }
      return true;
    },
  };
}

/** What opened the center may have gone since, with the screen that it stood on. */
function findReturnFocus(opener: HTMLElement | null): HTMLElement | null {
  const isThere = opener !== document.body && opener?.checkVisibility() && !opener.matches(":disabled");
  return isThere ? opener : document.getElementById("restoreBackupHeaderButton");
}
