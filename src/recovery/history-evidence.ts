/** Traces of earlier data. Where there are any, a missing file was lost, and an empty one must not take its place. */

import path from "node:path";
import { readJsonFile } from "../storage/atomic-json.ts";
import { disk, listFolder } from "../storage/disk.ts";

interface EvidenceOptions {
  dataFolder: string;
  legacyConfigPath?: string;
}

/** Names what shows that there once was a "config.json". */
export function inspectConfigHistoryEvidence({ dataFolder, legacyConfigPath }: EvidenceOptions): string[] {
  const hasFile = (name: string) => disk.stat(path.join(dataFolder, name)) !== null;
  const hasEntries = (name: string) => listFolder(path.join(dataFolder, name)).length > 0;
  const traces: [kind: string, isThere: boolean][] = [
    ["legacy_config", legacyConfigPath !== undefined && disk.stat(legacyConfigPath) !== null],
    ["current_tasks", hasFile("tasks.json")],
    ["latest_config_backup", hasFile("config.backup.json")],
    ["backup_history", hasEntries("backups")],
    ["transaction_history", hasEntries("transactions")],
    ["recovery_diagnostics", hasEntries("recovery-diagnostics")],
    ["application_icon_cache", hasEntries("app-icons")],
    ["favicon_cache", hasEntries("favicons")],
  ];
  return traces.filter(([, isThere]) => isThere).map(([kind]) => kind);
}

/** Names what shows that there once was a "tasks.json", or leaves it open. */
export function inspectTaskHistoryEvidence({ dataFolder }: EvidenceOptions): string[] {
  const traces = [
    findTrace(path.join(dataFolder, "backups"), judgeSnapshot),
    findTrace(path.join(dataFolder, "transactions"), judgeTransaction),
    findTrace(path.join(dataFolder, "recovery-diagnostics"), judgeDiagnosticBundle),
  ];
  return traces.filter((trace) => trace !== null);
}

/** The first thing that any folder in there shows. */
function findTrace(parent: string, judge: (folder: string) => string | null): string | null {
  for (const { name, isFolder } of listFolder(parent)) {
    const trace = isFolder ? judge(path.join(parent, name)) : null;
    if (trace !== null) return trace;
  }
  return null;
}

function judgeSnapshot(folder: string): string | null {
  const holdsTasks = holds(folder, "tasks.json") || manifestIncludesTasks(folder);
  if (holdsTasks === null) return "ambiguous_backup_snapshot";
  return holdsTasks ? "unified_snapshot" : null;
}

function judgeTransaction(folder: string): string | null {
  const changesTasks = holds(folder, "tasks.previous.json") || holds(folder, "tasks.next.json");
  return changesTasks ? "coordinated_transaction" : null;
}

function judgeDiagnosticBundle(folder: string): string {
  return holds(folder, "tasks.current.raw") ? "recovery_diagnostic" : "ambiguous_recovery_diagnostic";
}

/** Null when the manifest doesn't tell. */
function manifestIncludesTasks(snapshotFolder: string): boolean | null {
  try {
    const { value } = readJsonFile(path.join(snapshotFolder, "manifest.json"));
    const { files } = value as { files: Record<string, { included: unknown }> };
    const included = files["tasks.json"]?.included;
    return typeof included === "boolean" ? included : null;
  } catch {
    return null;
  }
}

function holds(folder: string, name: string): boolean {
  return disk.stat(path.join(folder, name)) !== null;
}
