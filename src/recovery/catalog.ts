/** Every earlier copy of the data from which a restore could start. */

import path from "node:path";
import { setImmediate } from "node:timers/promises";
import type { RecoverySourceCounts, RecoverySourceDescriptor, RecoverySourceType } from "../../model/recovery.ts";
import { HISTORY_COPY_NAME } from "../dashboard/history.ts";
import { disk, listFolder, stampOf } from "../storage/disk.ts";
import { getPaths } from "../storage/paths.ts";
import { readFolderStamp } from "../storage/snapshot-folders.ts";
import { type EarlierCopy, inspectDashboardFile, inspectSnapshotFolder } from "./earlier-copy.ts";

interface ListedCopy {
  location: string;
  descriptor: RecoverySourceDescriptor;
}

/**
 * The verdict on each copy, by path, for as long as no file of it changes. To read ninety copies takes a second or more,
 * and the recovery center asks for them at every step.
 */
const verdicts = new Map<string, { stamp: string; descriptor: RecoverySourceDescriptor }>();

/** The newest first. Between the copies that it must read, the program goes on with its other work. */
export async function scanRecoverySources(dataFolder: string): Promise<RecoverySourceDescriptor[]> {
  return (await listCopies(dataFolder)).map(({ descriptor }) => descriptor);
}

/** The copy of that identifier, read anew whatever is known of it; null when there is none. */
export async function openRecoverySource(dataFolder: string, sourceId: string): Promise<EarlierCopy | null> {
  const listed = (await listCopies(dataFolder)).find(({ descriptor }) => descriptor.id === sourceId);
  if (!listed) return null;
  const copy = inspect(listed.location);
  // Only the list knows which copies hold the same dashboard.
  return copy?.documents ? { ...copy, descriptor: listed.descriptor } : copy;
}

export function countSources(sources: RecoverySourceDescriptor[]): RecoverySourceCounts {
  const valid = sources.filter(({ status }) => status.validity === "valid").length;
  const countType = (type: RecoverySourceType) => sources.filter(({ sourceType }) => sourceType === type).length;
  const groups = new Set(sources.flatMap(({ duplicateGroup }) => duplicateGroup?.id ?? []));
  return {
    total: sources.length,
    valid,
    invalid: sources.length - valid,
    unified: countType("unified_snapshot"),
    protectedConfigSnapshots: countType("protected_config_snapshot"),
    legacyLatest: countType("legacy_latest_config"),
    legacyHistory: countType("legacy_config_history"),
    duplicateGroups: groups.size,
  };
}

async function listCopies(dataFolder: string): Promise<ListedCopy[]> {
  const copies: ListedCopy[] = [];
  for (const location of findCopies(dataFolder)) {
    const known = verdicts.get(location);
    if (known && known.stamp === readStamp(location)) {
      copies.push({ location, descriptor: known.descriptor });
    } else {
      const copy = inspect(location);
      if (copy) copies.push({ location, descriptor: copy.descriptor });
      await setImmediate();
    }
  }
  for (const location of verdicts.keys()) if (!disk.stat(location)) verdicts.delete(location);
  return markDuplicates(copies).sort((a, b) => compareSources(a.descriptor, b.descriptor));
}

function findCopies(dataFolder: string): string[] {
  const { backupPath, backupHistoryFolder } = getPaths(dataFolder);
  const copies = listFolder(backupHistoryFolder)
    .filter(({ name, isFile, isFolder }) => isFolder || (isFile && HISTORY_COPY_NAME.test(name)))
    .map(({ name }) => path.join(backupHistoryFolder, name));
  return disk.stat(backupPath) ? [...copies, backupPath] : copies;
}

/** Null when the copy is gone: since it was listed, a change may have pruned it. */
function inspect(location: string): EarlierCopy | null {
  const stat = disk.stat(location);
  if (!stat) return null;
  const stamp = readStamp(location);
  const copy = stat.isFolder ? inspectSnapshotFolder(location) : inspectDashboardFile(location, stat.modifiedMs);
  if (copy.isFinal) verdicts.set(location, { stamp, descriptor: copy.descriptor });
  else verdicts.delete(location);
  return copy;
}

/** Changes with every file of the copy. */
function readStamp(location: string): string {
  const stat = disk.stat(location);
  return stat?.isFolder ? readFolderStamp(location) : stampOf(stat);
}

/** Copies of the very same dashboard text are told as a group. */
function markDuplicates(copies: ListedCopy[]): ListedCopy[] {
  const counts = new Map<string, number>();
  for (const { descriptor } of copies) {
    const checksum = descriptor.checksums?.config;
    if (checksum) counts.set(checksum, (counts.get(checksum) ?? 0) + 1);
  }
  return copies.map(({ location, descriptor }) => {
    const checksum = descriptor.checksums?.config ?? "";
    const count = counts.get(checksum) ?? 0;
    if (count < 2) return { location, descriptor };
    const duplicateGroup = { id: `config:${checksum.slice(0, 20)}`, count };
    return { location, descriptor: { ...descriptor, duplicateGroup } };
  });
}

function compareSources(a: RecoverySourceDescriptor, b: RecoverySourceDescriptor): number {
  const newestFirst = Date.parse(b.createdAt ?? "1970") - Date.parse(a.createdAt ?? "1970");
  if (newestFirst !== 0) return newestFirst;
  // The user's own copy of a snapshot bears the same identifier, and may be whole where the snapshot no longer is.
  if (a.id === b.id) return Number(b.status.validity === "valid") - Number(a.status.validity === "valid");
  return a.id < b.id ? -1 : 1;
}
