import path from "node:path";
import { parseJsonText } from "../storage/atomic-json.ts";
import { readStoredText, type StoredText } from "../storage/stored-text.ts";
import { RecoveryError } from "./recovery-error.ts";

export interface StoredJson {
  stored: StoredText;
  value: unknown;
}

/** Where another program holds one copy, it often holds them all: to wait for each would take half a minute. */
export const ONE_ATTEMPT = { attempts: 1 };

/** A file that must be there, hold what its manifest says, where there is one, and be JSON. */
export function readStoredJson(file: string, expectedChecksum?: string): StoredJson {
  return parseStoredJson(readStoredText(file, ONE_ATTEMPT), path.basename(file), expectedChecksum);
}

/** The same for a file that is read already; null stands for a missing one. */
export function parseStoredJson(stored: StoredText | null, fileName: string, expectedChecksum?: string): StoredJson {
  if (!stored) {
    const message = `Recovery source не содержит ${fileName}.`;
    throw new RecoveryError("RECOVERY_SOURCE_FILE_MISSING", message, { fileName }, 422);
  }
  if (expectedChecksum && stored.checksum !== expectedChecksum) {
    const message = `Checksum ${fileName} не совпадает с manifest.json.`;
    const details = { fileName, expectedChecksum, actualChecksum: stored.checksum };
    throw new RecoveryError("RECOVERY_SOURCE_CHECKSUM_MISMATCH", message, details, 422);
  }
  try {
    return { stored, value: parseJsonText(stored.text) };
  } catch {
    const message = `${fileName} содержит некорректный JSON.`;
    const details = { fileName, causeCode: "INVALID_JSON" };
    throw new RecoveryError("RECOVERY_SOURCE_JSON_INVALID", message, details, 422);
  }
}
