import { cloneJson, isPlainObject } from "../../model/json.ts";

/** What the board is searched for, filtered and sorted by. */
export interface QueryState {
  /** As typed. */
  search: string;
  filters: Record<FilterName, string[]>;
  sort: string;
}

const FILTER_NAMES = ["statusIds", "priorities", "projectIds", "projectPresence", "datePresence", "attention"] as const;
type FilterName = (typeof FILTER_NAMES)[number];

export function createDefaultQueryState(): QueryState {
  return normalizeQueryState(null);
}

export function normalizeQueryState(value: unknown): QueryState {
  const query = isPlainObject(value) ? value : {};
  const filters = isPlainObject(query.filters) ? query.filters : {};
  const lists = FILTER_NAMES.map((name) => [name, Array.isArray(filters[name]) ? cloneJson(filters[name]) : []]);
  return {
    search: typeof query.search === "string" ? query.search : "",
    filters: Object.fromEntries(lists),
    sort: typeof query.sort === "string" ? query.sort : "manual",
  };
}
