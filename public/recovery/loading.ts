import type { RecoveryOverview } from "../../model/recovery.ts";
import type { Runtime } from "../runtime/runtime.ts";
import type { LegacyOptions } from "./decisions.ts";
import type { RecoveryTours } from "./recovery-tours.ts";
import type { RecoveryApi } from "./requests.ts";
import {
  dropPreview,
  hasCapability,
  isOutcomeUnknown,
  isRestoreRunning,
  PAGE_SIZE,
  type RecoveryState,
} from "./state.ts";
import type { RecoveryView } from "./view.ts";

export interface RefreshOptions {
  preserveNotice?: boolean;
  /** Otherwise the user begins again at the state of the data. */
  preserveWizardStep?: boolean;
  /** False keeps the comparison that is held. */
  invalidatePreview?: boolean;
}

export interface LoadingSurroundings {
  state: RecoveryState;
  view: RecoveryView;
  tours: RecoveryTours;
  runtime: Runtime;
  api: Pick<RecoveryApi, "getRecoveryOverview" | "getRecoveryCatalog" | "previewRecovery">;
}

export type Loading = ReturnType<typeof createLoading>;

/** Reads the state of the data, the copies, and what one of them would change. Nothing is written here. */
export function createLoading({ state, view, tours, runtime, api }: LoadingSurroundings) {
  let load: Promise<void> | null = null;
  /** Tells the comparison that is waited for from one that the user has left. */
  let previewRequest = {};

  /** One load at a time: while one is under way this does nothing but wait for it. */
  function refresh(options: RefreshOptions = {}): Promise<void> {
    if (!view.isOpen()) return Promise.resolve();
    load ??= read(options).finally(() => {
      load = null;
    });
    return load;
  }

  async function read(options: RefreshOptions): Promise<void> {
    tours.suspend("refresh");
    Object.assign(state, { loading: true, loadError: null, catalogError: null });
    if (!options.preserveNotice) state.notice = null;
    if (options.invalidatePreview !== false) {
      dropPreview(state);
      state.legacyResolutions = {};
    }
    if (!options.preserveWizardStep) state.wizardStep = 1;
    view.render();

    const isCatalogAllowed = hasCapability(state, "recoveryCatalog");
    const [overview, catalog] = await Promise.allSettled([
      api.getRecoveryOverview(),
      isCatalogAllowed ? api.getRecoveryCatalog() : null,
    ]);
    state.loading = false;
    if (overview.status === "rejected") {
      state.loadError = overview.reason;
    } else {
      state.overview = overview.value;
      state.catalog = catalog.status === "fulfilled" ? catalog.value : null;
      state.catalogError = catalog.status === "rejected" ? catalog.reason : null;
      state.visibleLimit = PAGE_SIZE;
      followGate(overview.value);
    }
    view.render();
  }

  /** The page may still know an earlier state of the gate, and documents from before a restore. */
  function followGate({ gate, capabilities }: RecoveryOverview): void {
    state.runtime = { ...gate, capabilities };
    if (isOutcomeUnknown(state)) return; // whoever checks that reads the health too
    const { phase, mode, gateVersion } = runtime.getState();
    if (phase === "ready" && gate.mode === mode && gate.gateVersion === gateVersion) return;
    runtime.refreshHealth({ reason: "recovery-overview" }).catch((error) => console.warn(error));
  }

  /** Compares a copy with the present data. The decisions are those about projects that the copy lacks. */
  async function selectSource(sourceId: string, legacyOptions: LegacyOptions | null = null): Promise<void> {
    const source = state.catalog?.sources.find(({ id }) => id === sourceId);
    const isPossible = hasCapability(state, "recoveryPreview") && !isRestoreRunning(state);
    if (!source || !isPossible || state.applying || state.previewLoading) return;
    tours.suspend("preview-loading");
    Object.assign(state, {
      wizardStep: 3,
      selectedSourceId: sourceId,
      previewError: null,
      success: null,
      notice: null,
    });
    if (source.status.validity !== "valid") {
      state.preview = { localInvalid: true, source, currentState: state.overview?.currentState ?? null };
      view.show("recovery-preview-workspace");
      return;
    }
    state.preview = null;
    state.previewLoading = true;
    view.show("recovery-preview-workspace");

    const request = {};
    previewRequest = request;
    const [answer] = await Promise.allSettled([api.previewRecovery(sourceId, legacyOptions)]);
    if (request !== previewRequest) return;
    state.previewLoading = false;
    if (answer.status === "fulfilled") state.preview = answer.value;
    else state.previewError = answer.reason;
    view.show("recovery-preview-workspace");
  }

  return {
    refresh,
    selectSource,

    /** Reads what holds now, even if an earlier load is still on its way. */
    async refreshAnew(options: RefreshOptions): Promise<void> {
      await load;
      await refresh(options);
    },

    /** The answer to a comparison that is still waited for comes too late. */
    cancelPreview(): void {
      previewRequest = {};
      state.previewLoading = false;
    },
  };
}
