/** The data folder and its two documents, read fresh and checked in full. */

import { randomUUID } from "node:crypto";
import path from "node:path";
import { normalizeAndValidateTasksState } from "../../model/tasks/validate.ts";
import { normalizeAndValidateCompleteConfig } from "../dashboard/complete-config.ts";
import { ensureFolder, parseJsonText } from "../storage/atomic-json.ts";
import { disk } from "../storage/disk.ts";
import { getPaths } from "../storage/paths.ts";
import { removeFileWithRetries } from "../storage/retries.ts";
import { readStoredText } from "../storage/stored-text.ts";
import type { StoredPair } from "../tasks/stored-pair.ts";
import { AuthoritativeStateError } from "./failed-check.ts";

const PROBE_PREFIX = ".authoritative-probe-";

/** Proves that the folder can be listed and written; creates it when it is missing. */
export function verifyFilesystemAccess(dataFolder: string): { status: "ready" } {
  const stat = disk.stat(dataFolder);
  if (stat && !stat.isFolder) {
    const message = "Data path не является директорией.";
    throw new AuthoritativeStateError("STARTUP_DATA_FOLDER_INVALID", message, null, "filesystem");
  }
  ensureFolder(dataFolder);
  const probe = PROBE_PREFIX + randomUUID().replaceAll("-", "");
  try {
    disk.writeNew(path.join(dataFolder, probe), "authoritative-probe");
  } finally {
    // With this probe go those that killed starts have left.
    const probes = disk.list(dataFolder).filter(({ name }) => name.startsWith(PROBE_PREFIX));
    for (const { name } of probes) removeFileWithRetries(path.join(dataFolder, name));
  }
  // A killed program can leave names that are not on the disk yet. What this start shows must last.
  disk.flushFolder(dataFolder);
  return { status: "ready" };
}

export function readValidatedConfig(dataFolder: string): Pick<StoredPair, "config" | "configText"> {
  const configText = readStoredText(getPaths(dataFolder).configPath);
  if (!configText) throw new AuthoritativeStateError("CONFIG_MISSING", "config.json отсутствует.", null, "config");
  const { text } = configText;
  if (text.trim() === "") {
    const message = "config.json пуст и не может быть автоматически заменён.";
    throw new AuthoritativeStateError("CONFIG_EMPTY", message, null, "config");
  }
  return { config: normalizeAndValidateCompleteConfig(parseJsonText(text, "config.json")), configText };
}

/** By its own rules alone, not yet against the configuration. */
export function readStructurallyValidatedTasks(dataFolder: string): Pick<StoredPair, "state" | "tasksText"> {
  const tasksText = readStoredText(getPaths(dataFolder).tasksPath);
  if (!tasksText) throw new AuthoritativeStateError("TASKS_FILE_MISSING", "tasks.json отсутствует.", null, "tasks");
  return { state: normalizeAndValidateTasksState(parseJsonText(tasksText.text, "tasks.json")), tasksText };
}
