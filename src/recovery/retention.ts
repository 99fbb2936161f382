import { errorCode, errorMessage } from "../../model/coded-error.ts";
import { rotateLegacyConfigHistory } from "../dashboard/history.ts";
import { rotateOperationalProtectedSnapshots } from "../storage/snapshot-pruning.ts";
import { rotateRecoveryDiagnosticBundles } from "./diagnostics.ts";

export type BackupRetentionResult = ReturnType<typeof runBackupRetentionMaintenance>;

/** Removes the oldest earlier copies of each kind beyond its limit. What can't be removed waits for the next start. */
export function runBackupRetentionMaintenance({ dataFolder }: { dataFolder: string }) {
  const errors: { area: string; code: string | null; message: string }[] = [];
  const attempt = <Removed>(area: string, rotate: (options: { dataFolder: string }) => Removed): Removed | null => {
    try {
      return rotate({ dataFolder });
    } catch (error) {
      errors.push({ area, code: errorCode(error), message: errorMessage(error) });
      return null;
    }
  };
  const removed = {
    legacyConfigHistory: attempt("legacyConfigHistory", rotateLegacyConfigHistory),
    operationalProtectedSnapshots: attempt("operationalProtectedSnapshots", rotateOperationalProtectedSnapshots),
    recoveryDiagnostics: attempt("recoveryDiagnostics", rotateRecoveryDiagnosticBundles),
  };
  return { status: errors.length === 0 ? "completed" : "partial", ...removed, errors };
}
