/** What may be asked of a task snapshot in the console. Inside the page each of these comes from its own file. */

export {
  ATTENTION_ORDER,
  collectTaskAttentionReasons,
  getTaskPrimaryAttentionReason,
  hasReachedMilestone,
} from "../../../model/tasks/attention.ts";
export { toLocalDateOnly } from "../../../model/tasks/dates.ts";
export { getBoardStatuses as getBaseBoardStatuses } from "../snapshot.ts";
export { selectBoardResultSummary, selectBoardStatuses, selectTasksForStatus } from "./board-columns.ts";
export { getAvailableFilterOptions } from "./query-options.ts";
export {
  createDefaultQueryState,
  getActiveFilterCount,
  getDndMode,
  isFilterActive,
  isQueryActive,
  isResultFilteringActive,
  isSearchActive,
  isTemporarySortActive,
  normalizeQueryState,
} from "./query-state.ts";
export { matchesAttentionFilter, matchesFilters, matchesSearch } from "./task-filter.ts";
export { compareOverdueFirst, compareTasks } from "./task-order.ts";
export { selectWidgetSummary } from "./widget-summary.ts";
