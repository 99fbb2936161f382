/** Copies of damaged files from just before a restore replaces them, in folders under "recovery-diagnostics". */

import path from "node:path";
import { CodedError } from "../../model/coded-error.ts";
import { ensureFolder, readJsonFile, writeJsonAtomic, writeTextAtomic } from "../storage/atomic-json.ts";
import { createTimestamp, readLimit, removeCopies } from "../storage/copies.ts";
import { listFolder } from "../storage/disk.ts";
import { createIdentifier } from "../storage/identifiers.ts";
import { getPaths } from "../storage/paths.ts";
import { removeFolderIgnoringErrors, removeFolderWithRetries } from "../storage/retries.ts";
import { readStoredText, type StoredText } from "../storage/stored-text.ts";

const DIAGNOSTICS_FOLDER_NAME = "recovery-diagnostics";
const DEFAULT_DIAGNOSTIC_BUNDLE_LIMIT = 5;

const MANIFEST_FILE_NAME = "diagnostic.json";

export interface DiagnosticFileEntry {
  exists: boolean;
  /** Like the size, of the file's bytes: a damaged file need not be text. */
  checksum: string | null;
  sizeBytes: number;
  diagnosticCopy: string | null;
}

export interface DiagnosticManifest {
  diagnosticVersion: 1;
  id: string;
  createdAt: string;
  operation: "unified_restore";
  /** The copy that is about to be restored. */
  sourceId: string | null;
  currentState: unknown;
  runtimeTaskStorage: unknown;
  files: Record<"config.json" | "tasks.json", DiagnosticFileEntry>;
}

export interface DiagnosticBundleEntry {
  directoryPath: string;
  /** Null when it can't be read or has no date. */
  diagnostic: DiagnosticManifest | null;
  /** 0 without a manifest. */
  createdAtMs: number;
}

export interface CreateDiagnosticBundleOptions {
  dataFolder: string;
  now?: () => Date;
  sourceId?: string | null;
  currentState?: unknown;
  runtimeTaskStorage?: unknown;
  maxBundles?: number;
}

/** Once it returns, the copies are proved and survive a power cut: the files may be replaced. */
export function createRecoveryDiagnosticBundle(options: CreateDiagnosticBundleOptions) {
  const { dataFolder, now = () => new Date(), maxBundles } = options;
  const createdAt = now();
  const id = createIdentifier("recovery");
  const directoryPath = path.join(dataFolder, DIAGNOSTICS_FOLDER_NAME, `${createTimestamp(createdAt)}_${id}`);
  const { configPath, tasksPath } = getPaths(dataFolder);
  const config = readStoredText(configPath);
  const tasks = readStoredText(tasksPath);
  let diagnostic: DiagnosticManifest;
  try {
    ensureFolder(directoryPath);
    diagnostic = {
      diagnosticVersion: 1,
      id,
      createdAt: createdAt.toISOString(),
      operation: "unified_restore",
      sourceId: options.sourceId ?? null,
      currentState: options.currentState ?? null,
      runtimeTaskStorage: options.runtimeTaskStorage ?? null,
      files: {
        "config.json": writeCopy(path.join(directoryPath, "config.current.raw"), config, id),
        "tasks.json": writeCopy(path.join(directoryPath, "tasks.current.raw"), tasks, id),
      },
    };
    // The manifest comes last: it makes the folder a bundle, and the names of the copies last with its own.
    const manifestPath = path.join(directoryPath, MANIFEST_FILE_NAME);
    writeJsonAtomic(manifestPath, diagnostic, { transactionId: id });
    readJsonFile(manifestPath);
  } catch (error) {
    removeFolderIgnoringErrors(directoryPath);
    throw error;
  }
  return { id, directoryPath, diagnostic, removedBundles: makeRoom(dataFolder, directoryPath, maxBundles) };
}

/** Every bundle, oldest first. */
export function listRecoveryDiagnosticBundles({ dataFolder }: { dataFolder: string }): DiagnosticBundleEntry[] {
  const parent = path.join(dataFolder, DIAGNOSTICS_FOLDER_NAME);
  return listFolder(parent)
    .filter((entry) => entry.isFolder)
    .map(({ name }) => readBundle(path.join(parent, name)))
    .sort((a, b) => a.createdAtMs - b.createdAtMs || (a.directoryPath < b.directoryPath ? -1 : 1));
}

/** Removes the oldest bundles beyond the limit and returns their folders. Those without a readable manifest stay. */
export function rotateRecoveryDiagnosticBundles({
  dataFolder,
  maxBundles,
  newBundle,
}: {
  dataFolder: string;
  maxBundles?: number;
  /** Always stays, even when the clock has been set back since the others. */
  newBundle?: string;
}): string[] {
  const limit = readLimit(maxBundles, DEFAULT_DIAGNOSTIC_BUNDLE_LIMIT);
  const valid = listRecoveryDiagnosticBundles({ dataFolder }).filter((bundle) => bundle.diagnostic);
  const surplus = Math.max(0, valid.length - limit);
  const folders = valid.map((bundle) => bundle.directoryPath).filter((folder) => folder !== newBundle);
  return removeCopies(folders.slice(0, surplus), removeFolderWithRetries);
}

function writeCopy(copyPath: string, original: StoredText | null, id: string): DiagnosticFileEntry {
  if (!original) return { exists: false, checksum: null, sizeBytes: 0, diagnosticCopy: null };
  const diagnosticCopy = path.basename(copyPath);
  writeTextAtomic(copyPath, original.bytes, { transactionId: id, lasting: false });
  if (!original.equals(readStoredText(copyPath))) {
    const message = `Diagnostic copy ${diagnosticCopy} не прошла checksum verification.`;
    throw new CodedError("RECOVERY_DIAGNOSTIC_VERIFICATION_FAILED", message, null, 503);
  }
  return { exists: true, checksum: original.checksum, sizeBytes: original.bytes.length, diagnosticCopy };
}

function readBundle(directoryPath: string): DiagnosticBundleEntry {
  try {
    const diagnostic = readJsonFile(path.join(directoryPath, MANIFEST_FILE_NAME)).value as DiagnosticManifest;
    const createdAtMs = Date.parse(diagnostic.createdAt);
    if (Number.isFinite(createdAtMs)) return { directoryPath, diagnostic, createdAtMs };
  } catch {
    // Kept for whoever wants to look into it.
  }
  return { directoryPath, diagnostic: null, createdAtMs: 0 };
}

/** A bundle too many must not stand in the way of the restore. */
function makeRoom(dataFolder: string, newBundle: string, maxBundles: number | undefined): string[] {
  try {
    return rotateRecoveryDiagnosticBundles({ dataFolder, maxBundles, newBundle });
  } catch {
    return [];
  }
}
