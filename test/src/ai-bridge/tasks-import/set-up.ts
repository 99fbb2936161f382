import { createAiBridgeTaskImportApplyService } from "../../../../src/ai-bridge/tasks-import/apply.ts";
import { createAiBridgeTaskImportService } from "../../../../src/ai-bridge/tasks-import/preview.ts";
import { createAiBridgePreviewTokenService } from "../../../../src/ai-bridge/tasks-import/previews.ts";
import { createRecoveryGate } from "../../../../src/gate/gate.ts";
import { createTasksStore } from "../../../../src/tasks/store.ts";

/** The task import over the data folder "/data", with a gate and previews of its own. */
export function startTaskImport({ now = () => new Date() } = {}) {
  const gate = createRecoveryGate();
  const store = createTasksStore({ dataFolder: "/data", recoveryGate: gate });
  store.initializeTasksStorage({ allowCreateMissingTasks: true });
  gate.enterNormal();
  const shared = { recoveryGate: gate, tokenService: createAiBridgePreviewTokenService({ recoveryGate: gate, now }) };
  const { createPreview } = createAiBridgeTaskImportService({ ...shared, contextProvider: store.readTasksContext });
  const { applyPreview } = createAiBridgeTaskImportApplyService({ ...shared, taskStore: store, now });
  return { gate, store, createPreview, applyPreview };
}

/** A task as an assistant is asked for it. */
export function answerTask(clientKey: string, members: object = {}) {
  return {
    clientKey,
    title: `Задача ${clientKey}`,
    description: "",
    statusRef: "status_backlog",
    priority: "normal",
    projectRefs: [],
    dates: { startDate: null, dueDate: null, releaseDate: null },
    urlAttachments: [],
    ...members,
  };
}

export function answer(...tasks: unknown[]): string {
  return JSON.stringify({ schema: "tamsel.tasks.import", version: 1, tasks });
}

export function confirm(
  { previewToken, previewChecksum }: { previewToken: string | null; previewChecksum: string },
  confirmDestructiveChanges = false,
) {
  const expectedPreviewChecksum = previewChecksum;
  return { previewToken, expectedPreviewChecksum, confirmApply: true, confirmDestructiveChanges };
}
