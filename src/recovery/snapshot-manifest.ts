import { isPlainObject } from "../../model/json.ts";
import { parseJsonText } from "../storage/atomic-json.ts";
import { SNAPSHOT_FILE_NAMES, type SnapshotFileName, type SnapshotManifest } from "../storage/snapshot-folders.ts";
import { RecoveryError } from "./recovery-error.ts";

const SUPPORTED_BACKUP_VERSION = 1;
const CHECKSUM_PATTERN = /^[0-9a-f]{64}$/;
const BACKUP_ID_PATTERN = /^backup_[0-9a-f]{32}$/;

/** The manifest of a snapshot folder. The folder may come from anywhere, so the first rule that it breaks is raised. */
export function parseRecoveryManifestText(text: string): SnapshotManifest {
  const manifest = parseManifest(text);
  if (!isPlainObject(manifest)) return refuse("ROOT_INVALID", "должен содержать JSON-объект.");
  const { backupVersion, id, createdAt, reason, protected: isProtected, files } = manifest;
  if (!Number.isInteger(backupVersion)) return refuse("VERSION_INVALID", "не содержит целочисленный backupVersion.");
  if (backupVersion !== SUPPORTED_BACKUP_VERSION) {
    const message = `Backup version ${backupVersion} пока не поддерживается.`;
    const details = { backupVersion, supportedBackupVersions: [SUPPORTED_BACKUP_VERSION] };
    throw new RecoveryError("RECOVERY_MANIFEST_VERSION_UNSUPPORTED", message, details, 422);
  }
  if (typeof id !== "string" || !BACKUP_ID_PATTERN.test(id)) {
    return refuse("ID_INVALID", "содержит некорректный backup id.");
  }
  const createdAtMs = typeof createdAt === "string" ? Date.parse(createdAt) : Number.NaN;
  if (Number.isNaN(createdAtMs)) return refuse("CREATED_AT_INVALID", "содержит некорректный createdAt.");
  if (typeof reason !== "string" || reason.trim() === "") {
    return refuse("REASON_INVALID", "содержит пустой reason.");
  }
  if (typeof isProtected !== "boolean") return refuse("PROTECTED_INVALID", "содержит некорректный protected.");
  if (!isPlainObject(files)) return refuse("FILES_INVALID", "не содержит files.");
  const [config, tasks] = SNAPSHOT_FILE_NAMES.map((fileName) => readFileEntry(files[fileName], fileName));
  if (!config?.included || !tasks) {
    const message = "Recovery snapshot без config.json не поддерживается.";
    throw new RecoveryError("RECOVERY_MANIFEST_CONFIG_REQUIRED", message, null, 422);
  }
  return {
    backupVersion,
    id,
    createdAt: new Date(createdAtMs).toISOString(),
    reason: reason.trim(),
    protected: isProtected,
    files: { "config.json": config, "tasks.json": tasks },
  };
}

function parseManifest(text: string): unknown {
  try {
    return parseJsonText(text);
  } catch {
    const details = { sourceLabel: "manifest.json", causeCode: "INVALID_JSON" };
    return refuse("JSON_INVALID", "содержит некорректный JSON.", details);
  }
}

function readFileEntry(entry: unknown, fileName: SnapshotFileName): SnapshotManifest["files"][SnapshotFileName] {
  const details = { fileName };
  if (!isPlainObject(entry)) {
    return refuse("FILE_ENTRY_INVALID", `не содержит корректное описание ${fileName}.`, details);
  }
  const { included, checksum } = entry;
  if (typeof included !== "boolean") {
    return refuse("INCLUDED_INVALID", `содержит некорректный included для ${fileName}.`, details);
  }
  if (!included) {
    if (checksum === undefined || checksum === null) return { included };
    const message = `не должен содержать checksum исключённого ${fileName}.`;
    return refuse("EXCLUDED_CHECKSUM_PRESENT", message, details);
  }
  if (typeof checksum === "string" && CHECKSUM_PATTERN.test(checksum)) return { included, checksum };
  return refuse("CHECKSUM_INVALID", `содержит некорректный checksum для ${fileName}.`, details);
}

function refuse(rule: string, complaint: string, details: unknown = null): never {
  throw new RecoveryError(`RECOVERY_MANIFEST_${rule}`, `manifest.json ${complaint}`, details, 422);
}
