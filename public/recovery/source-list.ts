/*
 * Picks the restorable copies to show from the catalogue and folds equal ones into single entries.
 * Filtering comes first and grouping second, so an entry counts only the copies that passed the
 * filters. The filter by state asks the same function that turns a copy's status into one state.
 * Nothing is sorted here: the order of the list given decides both where an entry stands and which
 * copy represents it.
 */
import type { RecoverySourceDescriptor } from "../../model/recovery.ts";
import { formatDateTime } from "../ui/date-time.ts";
import { toSearchText } from "../ui/search-text.ts";
import { formatReason, formatSourceType } from "./texts.ts";

export type SourceState = "ready" | "legacy" | "invalid" | "unsupported";

export interface SourceFilters {
  search: string;
  type: string;
  status: string;
  protectedOnly: boolean;
  /**
   * Goes by the duplicate group that the catalogue reports, not by the groups formed here, so it
   * also works with collapsing off.
   */
  duplicatesOnly: boolean;
  collapseDuplicates: boolean;
}

/** Whole copies that are ready, equal ones only once. */
export const RECOMMENDED_SOURCES: Readonly<SourceFilters> = {
  search: "",
  type: "unified",
  status: "ready",
  protectedOnly: false,
  duplicatesOnly: false,
  collapseDuplicates: true,
};

/**
 * Only type and status are opened up; equal copies are still collapsed, as in the recommended set.
 */
export const ALL_SOURCES: Readonly<SourceFilters> = { ...RECOMMENDED_SOURCES, type: "all", status: "all" };

/** A copy, and how many others hold exactly the same. */
export interface SourceEntry {
  source: RecoverySourceDescriptor;
  /**
   * Includes the copy that is shown, so a copy without equals has 1, and the ids below begin with
   * its own.
   */
  exactDuplicateCount: number;
  exactDuplicateIds: string[];
}

/**
 * Filter values that stand for one or more source types. A value without a row here is compared
 * with the source type itself.
 */
const TYPES: Readonly<Record<string, readonly string[]>> = {
  unified: ["unified_snapshot"],
  protected: ["protected_config_snapshot"],
  legacy: ["legacy_latest_config", "legacy_config_history"],
};

/** The copies that the filters leave, in the catalogue's order. Equal ones stand together where the newest of them is. */
export function filterAndGroupSources(
  sources: readonly RecoverySourceDescriptor[],
  filters: SourceFilters,
): SourceEntry[] {
  // Both the search and the text of a copy go through the same conversion, or they would not
  // compare. Trimming makes a search of mere blanks count as none.
  const wanted = toSearchText(filters.search).trim();
  const groups = new Map<string, RecoverySourceDescriptor[]>();
  for (const source of sources) {
    const isShown =
      (filters.type === "all" || (TYPES[filters.type] ?? [filters.type]).includes(source.sourceType)) &&
      (filters.status === "all" || filters.status === getSourceStateKey(source)) &&
      (!filters.protectedOnly || source.protected) &&
      (!filters.duplicatesOnly || (source.duplicateGroup?.count ?? 0) >= 2) &&
      (wanted === "" || getSearchText(source).includes(wanted));
    if (!isShown) continue;
    // Without collapsing, the id serves as the key, so copies with different ids stay apart.
    const key = filters.collapseDuplicates ? getContentKey(source) : source.id;
    // A Map keeps the place of a key's first insertion. Copies A, B, A2 with A equal to A2 give
    // the entries A with count 2, then B with count 1.
    groups.set(key, [...(groups.get(key) ?? []), source]);
  }
  return Array.from(groups.values(), (group) => ({
    source: group[0] as RecoverySourceDescriptor,
    exactDuplicateCount: group.length,
    exactDuplicateIds: group.map(({ id }) => id),
  }));
}

/**
 * Validity is asked first, so a damaged copy is "invalid" whatever its compatibility says. A
 * compatibility value that is not known here ends as "unsupported".
 */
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
  // Fields are joined by one blank and empty ones are dropped, so a search may run across the end
  // of one field into the next.
  return toSearchText(words.filter(Boolean).join(" "));
}
