import type { RecoveryGateSnapshot, TaskStorageStatus } from "../../model/health.ts";
import { type CardIdMigrationResult, initializeStableCardIds } from "../storage/card-id-startup.ts";
import { initializeTasksStorage } from "../tasks/store.ts";
import { recoveryGate } from "./gate.ts";

export interface StartupResult {
  ok: boolean;
  gate: RecoveryGateSnapshot;
  migrationResult: CardIdMigrationResult | null;
  storageStatus: TaskStorageStatus | null;
}

/**
 * Provisional: prepares both files and opens normal mode if the task store is ready. It doesn't yet check the data
 * folder, tell a fresh folder from one that lost a file, or name what exactly stopped it.
 */
export function runApplicationStartup(): StartupResult {
  recoveryGate.beginStartup();
  const migrationResult = initializeStableCardIds({ allowReplaceEmptyConfig: false });
  const storageStatus = initializeTasksStorage({ allowCreateMissingTasks: true });
  const ok = storageStatus.status === "ready";
  const { code, message } = storageStatus;
  const gate = ok
    ? recoveryGate.enterNormal()
    : recoveryGate.enterRecovery({
        primaryState: "task_store_blocked",
        blockingIssues: [{ code: "TASK_STORE_BLOCKED", message: message ?? "", sourceCode: code }],
      });
  return { ok, gate, migrationResult, storageStatus };
}
