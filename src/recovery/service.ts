import type { RecoveryApplyResult, RecoveryCatalog, RecoveryOverview, RecoveryPreview } from "../../model/recovery.ts";
import { recoveryGate as processGate, type RecoveryGate } from "../gate/gate.ts";
import { DATA_FOLDER } from "../storage/paths.ts";
import { getDataWriteQueue } from "../storage/write-queue.ts";
import { defaultTasksStore, type TasksStore } from "../tasks/store.ts";
import { countSources, scanRecoverySources } from "./catalog.ts";
import { inspectCurrentState } from "./current-state.ts";
import { inspectTransactions } from "./leftover-journals.ts";
import { previewRestore } from "./preview.ts";
import { createRecoveryPreviewTokenService, type RecoveryPreviewTokenService } from "./preview-tokens.ts";
import { applyRestore } from "./restore.ts";

/** What the preview and the restore both work with. */
export interface RecoveryParts {
  dataFolder: string;
  gate: RecoveryGate;
  tasksStore: Pick<TasksStore, "getTasksStorageStatus" | "reloadTasksStorage">;
  tokens: RecoveryPreviewTokenService;
  now: () => Date;
}

export interface RecoveryServiceOptions extends Partial<Pick<RecoveryParts, "dataFolder" | "tasksStore" | "now">> {
  recoveryGate?: RecoveryGate;
}

export type RecoveryService = ReturnType<typeof createRecoveryService>;

/** All that the recovery center does: look at the data and their earlier copies, try a restore, and apply it. */
export function createRecoveryService(options: RecoveryServiceOptions = {}) {
  const { dataFolder = DATA_FOLDER, recoveryGate: gate = processGate, tasksStore = defaultTasksStore } = options;
  const { now = () => new Date() } = options;
  const parts: RecoveryParts = { dataFolder, gate, tasksStore, now, tokens: createRecoveryPreviewTokenService(now) };

  return {
    apply: (request: unknown): Promise<RecoveryApplyResult> => applyRestore(parts, request),

    async getCatalog(): Promise<RecoveryCatalog> {
      const sources = await scanRecoverySources(dataFolder);
      return { generatedAt: now().toISOString(), counts: countSources(sources), sources };
    },

    async getOverview(): Promise<RecoveryOverview> {
      const recoverySources = countSources(await scanRecoverySources(dataFolder));
      const { report: currentState } = inspectCurrentState(dataFolder, tasksStore.getTasksStorageStatus());
      const items = inspectTransactions(dataFolder);
      const countOf = (wanted: string) => items.filter(({ status }) => status === wanted).length;
      const { pendingCount, activeOperation, exclusiveOperation } = getDataWriteQueue(dataFolder).getStatus();
      const { startedAt, updatedAt, capabilities, ...gateState } = gate.getSnapshot();
      return {
        generatedAt: now().toISOString(),
        gate: gateState,
        currentState,
        recoverySources,
        transactions: { total: items.length, pending: countOf("pending"), invalid: countOf("invalid"), items },
        dataWriteQueue: { pendingCount, activeOperation, exclusiveOperation },
        capabilities: {
          ...capabilities,
          catalog: capabilities.recoveryCatalog,
          validation: true,
          preview: capabilities.recoveryPreview,
          manualSnapshot: false,
          applyRestore: capabilities.recoveryApply,
          legacyApply: capabilities.recoveryApply,
        },
      };
    },

    preview: (sourceId: unknown, { legacyOptions }: { legacyOptions?: unknown } = {}): Promise<RecoveryPreview> =>
      previewRestore(parts, sourceId, legacyOptions),
  };
}
