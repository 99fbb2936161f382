/** What the board is searched for, filtered and sorted by. */

import { isPlainObject } from "../../../model/json.ts";
import { BOARD_SORTS, type BoardSort, DATE_FIELDS, type DateField, PRIORITIES } from "../../../model/tasks/state.ts";
import { toSearchText } from "../../ui/search-text.ts";
import { EMPTY_SNAPSHOT, getBoardStatuses, type TaskSnapshot } from "../snapshot.ts";

export interface QueryState {
  /** As typed. */
  search: string;
  filters: Record<FilterName, string[]>;
  sort: BoardSort;
}

const PROJECT_PRESENCE = ["linked", "unlinked"] as const;
export const ATTENTION_FILTERS = ["today", "overdue"] as const;
const FILTER_NAMES = ["statusIds", "priorities", "projectIds", "projectPresence", "datePresence", "attention"] as const;
export type FilterName = (typeof FILTER_NAMES)[number];

export function createDefaultQueryState(): QueryState {
  return readQueryState(null);
}

/** The query without what the snapshot has no use for, such as a status that is gone. Always a new record. */
export function normalizeQueryState(value: unknown, snapshot: TaskSnapshot = EMPTY_SNAPSHOT): QueryState {
  const dates = getEnabledDateFields(snapshot);
  const query = readQueryState(value, {
    statusIds: getBoardStatuses(snapshot).map(({ id }) => id),
    projectIds: snapshot.projects.map(({ id }) => id),
    datePresence: dates.length > 0 ? [...dates, "none"] : [],
  });
  return { ...query, sort: getAvailableSorts(snapshot).includes(query.sort) ? query.sort : "manual" };
}

/** As much as can be told without a snapshot: the query waits in this form until the tasks are there. */
export function readQueryState(
  value: unknown,
  allowed: Partial<Record<FilterName, readonly string[]>> = {},
): QueryState {
  const query = isPlainObject(value) ? value : {};
  const filters = isPlainObject(query.filters) ? query.filters : {};
  const known: typeof allowed = {
    priorities: PRIORITIES,
    projectPresence: PROJECT_PRESENCE,
    attention: ATTENTION_FILTERS,
    ...allowed,
  };
  const readList = (name: FilterName) =>
    uniqueStrings(filters[name]).filter((entry) => known[name]?.includes(entry) ?? true);
  return {
    search: typeof query.search === "string" ? query.search : "",
    filters: {
      statusIds: readList("statusIds"),
      priorities: readList("priorities"),
      projectIds: readList("projectIds"),
      projectPresence: readList("projectPresence"),
      datePresence: readList("datePresence"),
      attention: readList("attention"),
    },
    sort: BOARD_SORTS.find((sort) => sort === query.sort) ?? "manual",
  };
}

export function getEnabledDateFields({ settings }: Pick<TaskSnapshot, "settings">): DateField[] {
  return DATE_FIELDS.filter((fieldName) => settings.dateFields?.[fieldName]?.enabled !== false);
}

export function getAvailableSorts(snapshot: TaskSnapshot): BoardSort[] {
  const enabled: readonly string[] = getEnabledDateFields(snapshot);
  const dates: readonly string[] = DATE_FIELDS;
  return BOARD_SORTS.filter((sort) => !dates.includes(sort) || enabled.includes(sort));
}

/** What is compared with the tasks' texts. */
export function normalizeSearch(search: unknown): string {
  return typeof search === "string" ? toSearchText(search).trim() : "";
}

export function getActiveFilterCount({ filters }: QueryState): number {
  return FILTER_NAMES.reduce((count, name) => count + (filters[name]?.length ?? 0), 0);
}

export function isSearchActive(query: QueryState): boolean {
  return normalizeSearch(query.search) !== "";
}

export function isFilterActive(query: QueryState): boolean {
  return getActiveFilterCount(query) > 0;
}

export function isTemporarySortActive({ sort }: QueryState): boolean {
  return Boolean(sort) && sort !== "manual";
}

/** Whether some tasks may be out of sight. */
export function isResultFilteringActive(query: QueryState): boolean {
  return isSearchActive(query) || isFilterActive(query);
}

export function isQueryActive(query: QueryState): boolean {
  return isResultFilteringActive(query) || isTemporarySortActive(query);
}

/**
 * How much a drop can say about its place: both neighbours, only the one that is in sight, or nothing but the column.
 */
export type DndMode = "manual" | "filtered" | "sorted";

export function getDndMode(query: QueryState): DndMode {
  if (isTemporarySortActive(query)) return "sorted";
  return isResultFilteringActive(query) ? "filtered" : "manual";
}

function uniqueStrings(value: unknown): string[] {
  const entries = Array.isArray(value) ? value : [];
  return [...new Set(entries.filter((entry) => typeof entry === "string" && entry.trim() !== ""))];
}
