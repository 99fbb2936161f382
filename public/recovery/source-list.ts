import type { RecoveryOverview, RecoverySourceDescriptor } from "../../model/recovery.ts";
import { formatDateTime } from "../ui/date-time.ts";
import { toSearchText } from "../ui/search-text.ts";
import { formatReason, formatSourceType } from "./texts.ts";

export type SourceState = "ready" | "legacy" | "invalid" | "unsupported";

export interface SourceFilters {
  search: string;
  type: string;
  status: string;
  protectedOnly: boolean;
  duplicatesOnly: boolean;
  collapseDuplicates: boolean;
}

/** Everything that there is, equal copies only once. */
export const ALL_SOURCES: Readonly<SourceFilters> = {
  search: "",
  type: "all",
  status: "all",
  protectedOnly: false,
  duplicatesOnly: false,
  collapseDuplicates: true,
};

/** A copy, and how many others hold exactly the same. */
export interface SourceEntry {
  source: RecoverySourceDescriptor;
  exactDuplicateCount: number;
  exactDuplicateIds: string[];
}

const TYPES: Readonly<Record<string, readonly string[]>> = {
  unified: ["unified_snapshot"],
  settings: ["protected_config_snapshot", "legacy_latest_config", "legacy_config_history"],
  protected: ["protected_config_snapshot"],
  legacy: ["legacy_latest_config", "legacy_config_history"],
};

const STATES: Readonly<Record<string, readonly SourceState[]>> = {
  usable: ["ready", "legacy"],
};

/**
 * What can be restored, and costs least: sound tasks stay as they are with copies of the settings alone, damaged ones
 * are in whole copies only.
 */
export function recommendFilters(
  sources: readonly RecoverySourceDescriptor[],
  currentState: RecoveryOverview["currentState"] | undefined,
): SourceFilters {
  const isDamaged = (name: "config" | "tasks") => currentState?.[name].status === "invalid";
  const type = isDamaged("tasks") ? "unified" : isDamaged("config") ? "settings" : "all";
  const recommended = { ...ALL_SOURCES, type, status: "usable" };
  return filterAndGroupSources(sources, recommended).length > 0 ? recommended : { ...recommended, type: "all" };
}

/** The copies that the filters leave, in the catalogue's order. Equal ones stand together where the newest of them is. */
export function filterAndGroupSources(
  sources: readonly RecoverySourceDescriptor[],
  filters: SourceFilters,
): SourceEntry[] {
  const wanted = toSearchText(filters.search).trim();
  const groups = new Map<string, RecoverySourceDescriptor[]>();
  for (const source of sources) {
    const isShown =
      (filters.type === "all" || (TYPES[filters.type] ?? [filters.type]).includes(source.sourceType)) &&
      (filters.status === "all" || (STATES[filters.status] ?? [filters.status]).includes(getSourceStateKey(source))) &&
      (!filters.protectedOnly || source.protected) &&
      (!filters.duplicatesOnly || (source.duplicateGroup?.count ?? 0) >= 2) &&
      (wanted === "" || getSearchText(source).includes(wanted));
    if (!isShown) continue;
    const key = filters.collapseDuplicates ? getContentKey(source) : source.id;
    groups.set(key, [...(groups.get(key) ?? []), source]);
  }
  return Array.from(groups.values(), (group) => ({
    source: group[0] as RecoverySourceDescriptor,
    exactDuplicateCount: group.length,
    exactDuplicateIds: group.map(({ id }) => id),
  }));
}

export function getSourceStateKey({ status }: RecoverySourceDescriptor): SourceState {
  if (status.validity !== "valid") return "invalid";
  if (status.compatibility === "unified_ready") return "ready";
  return status.compatibility === "legacy_migration_required" ? "legacy" : "unsupported";
}

/** Nobody knows what a damaged copy held, so it stands alone. */
function getContentKey({ id, sourceType, status, checksums }: RecoverySourceDescriptor): string {
  return status.validity === "valid" ? `${sourceType}:${checksums?.config}:${checksums?.tasks}` : `invalid:${id}`;
}

function getSearchText(source: RecoverySourceDescriptor): string {
  const { id, reason, sourceType, status, manifest, checksums, createdAt } = source;
  const words = [
    id,
    reason,
    formatReason(reason),
    sourceType,
    formatSourceType(sourceType),
    status.code,
    status.message,
    manifest?.id,
    checksums?.config,
    checksums?.tasks,
    formatDateTime(createdAt),
  ];
  return toSearchText(words.filter(Boolean).join(" "));
}
