import type { Runtime } from "../runtime/runtime.ts";
import type { LegacyOptions } from "./decisions.ts";
import type { RecoveryApi } from "./requests.ts";
import { hasCapability, isApplying, isRestoreRunning, PAGE_SIZE, type RecoveryState } from "./state.ts";
import type { RecoveryView } from "./view.ts";

export interface LoadingSurroundings {
  state: RecoveryState;
  view: RecoveryView;
  runtime: Runtime;
  api: Pick<RecoveryApi, "getRecoveryOverview" | "getRecoveryCatalog" | "previewRecovery">;
}

export type Loading = ReturnType<typeof createLoading>;

/** Reads the state of the data, the copies, and what one of them would change. Nothing is written here. */
export function createLoading({ state, view, runtime, api }: LoadingSurroundings) {
  /** Reads the data and the list of copies anew. Whatever the user is looking at stays. */
  async function refresh(): Promise<void> {
    if (!view.isOpen() || state.loading) return;
    Object.assign(state, { loading: true, loadError: null });
    view.render();
    const [overview, catalog] = await Promise.allSettled([
      api.getRecoveryOverview(),
      hasCapability(state, "recoveryCatalog") ? api.getRecoveryCatalog() : null,
    ]);
    state.loading = false;
    if (overview.status === "rejected") {
      state.loadError = overview.reason;
    } else {
      const { gate, capabilities } = overview.value;
      state.overview = overview.value;
      state.runtime = { ...gate, capabilities };
      state.catalog = catalog.status === "fulfilled" ? catalog.value : null;
      state.catalogError = catalog.status === "rejected" ? catalog.reason : null;
      state.visibleLimit = PAGE_SIZE;
      followGate(state.runtime);
    }
    view.render();
  }

  /** The page may still know an earlier state of the gate, and documents from before a restore. */
  function followGate(gate: { mode: string; gateVersion: number }): void {
    const { phase, mode, gateVersion } = runtime.getState();
    if (phase !== "ready" || (gate.mode === mode && gate.gateVersion === gateVersion)) return;
    runtime.refreshHealth({ reason: "recovery-overview" }).catch((error) => console.warn(error));
  }

  /** Compares a copy with the present data. The decisions are those about projects that the copy lacks. */
  async function selectSource(sourceId: string | null, legacyOptions: LegacyOptions | null = null): Promise<void> {
    const source = state.catalog?.sources.find(({ id }) => id === sourceId);
    const isPossible = hasCapability(state, "recoveryPreview") && !isRestoreRunning(state) && !isApplying(state);
    if (!source || !isPossible || state.previewLoading) return;
    const isValid = source.status.validity === "valid";
    Object.assign(state, {
      wizardStep: 3,
      selectedSourceId: sourceId,
      preview: null,
      previewError: null,
      previewLoading: isValid,
      success: null,
      notice: null,
    });
    view.show("recovery-preview-workspace");
    if (!isValid) return; // what is wrong with it is known
    const [answer] = await Promise.allSettled([api.previewRecovery(source.id, legacyOptions)]);
    state.previewLoading = false;
    if (answer.status === "fulfilled") state.preview = answer.value;
    else state.previewError = answer.reason;
    view.show("recovery-preview-workspace");
  }

  return { refresh, selectSource };
}
