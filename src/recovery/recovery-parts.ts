import type { RecoveryGate } from "../gate/gate.ts";
import type { TasksStore } from "../tasks/store.ts";
import type { RecoveryPreviewTokenService } from "./preview-tokens.ts";

/** What the preview and the restore both work with. */
export interface RecoveryParts {
  dataFolder: string;
  gate: RecoveryGate;
  tasksStore: Pick<TasksStore, "getTasksStorageStatus" | "reloadTasksStorage">;
  tokens: RecoveryPreviewTokenService;
  now: () => Date;
}
