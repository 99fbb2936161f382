/** One earlier copy of the data, read whole and judged. */

import path from "node:path";
import { CodedError, errorCode, errorMessage } from "../../model/coded-error.ts";
import type { DashboardConfig } from "../../model/dashboard.ts";
import { normalizeConfig } from "../../model/normalize-config.ts";
import type { RecoverySourceDescriptor, RecoveryWarning } from "../../model/recovery.ts";
import type { TaskState } from "../../model/tasks/state.ts";
import { normalizeAndValidateTasksState } from "../../model/tasks/validate.ts";
import { inspectCardIds, validateWorkspaceIds } from "../dashboard/card-ids.ts";
import { normalizeAndValidateCompleteConfig } from "../dashboard/complete-config.ts";
import { HISTORY_COPY_NAME } from "../dashboard/history.ts";
import { checksumText } from "../storage/checksum.ts";
import { MANIFEST_FILE_NAME } from "../storage/snapshot-folders.ts";
import { readStoredText } from "../storage/stored-text.ts";
import { describeFailure, RecoveryError } from "./recovery-error.ts";
import { parseRecoveryManifestText } from "./snapshot-manifest.ts";
import { ONE_ATTEMPT, readStoredJson, type StoredJson } from "./stored-json.ts";
import { summarizeConfig, summarizeTasks } from "./summaries.ts";

export interface EarlierCopy {
  descriptor: RecoverySourceDescriptor;
  /** Null when the copy is invalid. */
  documents: CopiedDocuments | null;
  /** False when the disk refused something: the next look may find otherwise, though no file has changed. */
  isFinal: boolean;
}

export interface CopiedDocuments {
  config: DashboardConfig;
  /** As it is stored, perhaps in an older form. */
  rawConfig: unknown;
  /** Null for a copy of the dashboard alone. */
  state: TaskState | null;
  checksums: { config: string; tasks: string | null };
}

type Identity = Pick<
  RecoverySourceDescriptor,
  "id" | "sourceType" | "createdAt" | "reason" | "protected" | "composition" | "manifest"
>;

const STORED_TIMESTAMP = /^(\d{4}-\d\d-\d\dT\d\d)-(\d\d)-(\d\d)-(\d{3}Z)$/;
const ISO_DATE = /^\d{4}-\d\d-\d\d(?:T.*)?$/;

export function inspectSnapshotFolder(folder: string): EarlierCopy {
  const folderName = path.basename(folder);
  let identity: Identity = {
    id: `snapshot-folder:${checksumText(folderName).slice(0, 20)}`,
    sourceType: "snapshot",
    createdAt: null,
    reason: null,
    protected: false,
    composition: { config: false, tasks: false },
  };
  try {
    const { id, backupVersion, createdAt, reason, protected: isProtected, files } = readManifest(folder);
    const holdsTasks = files["tasks.json"].included;
    identity = {
      id: `snapshot:${id}`,
      sourceType: holdsTasks ? "unified_snapshot" : "protected_config_snapshot",
      createdAt,
      reason,
      protected: isProtected,
      composition: { config: true, tasks: holdsTasks },
      manifest: { backupVersion, id },
    };
    const warnings: RecoveryWarning[] = [];
    if (!folderName.includes(id)) {
      const message = "Имя snapshot folder не содержит backup id из manifest.json.";
      warnings.push({ code: "RECOVERY_SNAPSHOT_FOLDER_ID_MISMATCH", message });
    }

    const storedConfig = readStoredJson(path.join(folder, "config.json"), files["config.json"].checksum);
    if (!holdsTasks) return acceptDashboardOnly(identity, storedConfig, warnings);
    const config = normalizeAndValidateCompleteConfig(storedConfig.value);
    const storedTasks = readStoredJson(path.join(folder, "tasks.json"), files["tasks.json"].checksum);
    const state = normalizeAndValidateTasksState(storedTasks.value, { config });
    const checksums = { config: storedConfig.stored.checksum, tasks: storedTasks.stored.checksum };
    return accept(identity, { config, rawConfig: storedConfig.value, state, checksums }, warnings);
  } catch (error) {
    return reject(identity, error);
  }
}

/** "config.backup.json" or one of the history copies in "backups". */
export function inspectDashboardFile(file: string, modifiedMs: number): EarlierCopy {
  const fileName = path.basename(file);
  const isHistoryCopy = HISTORY_COPY_NAME.test(fileName);
  const identity: Identity = {
    id: isHistoryCopy ? `legacy:history:${checksumText(fileName).slice(0, 20)}` : "legacy:latest-config",
    sourceType: isHistoryCopy ? "legacy_config_history" : "legacy_latest_config",
    createdAt: new Date(readTimeInName(fileName) ?? modifiedMs).toISOString(),
    reason: isHistoryCopy ? "config_history_backup" : "latest_config_backup",
    protected: !isHistoryCopy,
    composition: { config: true, tasks: false },
  };
  try {
    return acceptDashboardOnly(identity, readStoredJson(file), []);
  } catch (error) {
    return reject(identity, error);
  }
}

function readManifest(folder: string) {
  const manifest = readStoredText(path.join(folder, MANIFEST_FILE_NAME), ONE_ATTEMPT);
  if (manifest) return parseRecoveryManifestText(manifest.text);
  const details = { directoryName: path.basename(folder) };
  const message = "Snapshot folder не содержит manifest.json.";
  throw new RecoveryError("RECOVERY_MANIFEST_MISSING", message, details, 422);
}

/** An older dashboard may lack card identifiers: a restore gives them. */
function acceptDashboardOnly(identity: Identity, { stored, value }: StoredJson, warnings: RecoveryWarning[]) {
  inspectCardIds(value, { allowMissing: true });
  const config = normalizeConfig(value);
  validateWorkspaceIds(config);
  const missingCardIdCount = inspectCardIds(config, { allowMissing: true }).missing.length;
  if (missingCardIdCount > 0) {
    const message = `Config source не содержит ${missingCardIdCount} стабильных card ID.`;
    warnings.push({ code: "RECOVERY_LEGACY_CARD_IDS_MISSING", message });
  }
  const checksums = { config: stored.checksum, tasks: null };
  return accept(identity, { config, rawConfig: value, state: null, checksums }, warnings, missingCardIdCount);
}

function accept(
  identity: Identity,
  documents: CopiedDocuments,
  warnings: RecoveryWarning[],
  missingCardIdCount = 0,
): EarlierCopy {
  const { config, state, checksums } = documents;
  const descriptor: RecoverySourceDescriptor = {
    ...identity,
    status: state
      ? {
          validity: "valid",
          compatibility: "unified_ready",
          code: "RECOVERY_SOURCE_READY",
          message: "Unified snapshot прошёл структурную и semantic проверку.",
        }
      : {
          validity: "valid",
          compatibility: "legacy_migration_required",
          code: "RECOVERY_LEGACY_MIGRATION_REQUIRED",
          message: `Config-only ${identity.manifest ? "snapshot" : "backup"} требует безопасной legacy migration.`,
        },
    metrics: { config: summarizeConfig(config), tasks: state && summarizeTasks(state), missingCardIdCount },
    checksums,
    warnings,
    validationError: null,
  };
  return { descriptor, documents, isFinal: true };
}

function reject(identity: Identity, error: unknown): EarlierCopy {
  const descriptor: RecoverySourceDescriptor = {
    ...identity,
    status: {
      validity: "invalid",
      compatibility: "blocked",
      code: errorCode(error) ?? "RECOVERY_SOURCE_INVALID",
      message: errorMessage(error),
    },
    metrics: null,
    warnings: [],
    validationError: describeFailure(error, "RECOVERY_VALIDATION_FAILED"),
  };
  return { descriptor, documents: null, isFinal: error instanceof CodedError };
}

/** The moment that a history copy bears in its name; null when that is no time. */
function readTimeInName(fileName: string): number | null {
  const name = HISTORY_COPY_NAME.exec(fileName)?.[1]?.replace(STORED_TIMESTAMP, "$1:$2:$3.$4") ?? "";
  const moment = ISO_DATE.test(name) ? Date.parse(name) : Number.NaN;
  return Number.isNaN(moment) ? null : moment;
}
