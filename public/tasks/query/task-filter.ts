/** Which tasks the board's query lets through. */

import { collectTaskAttentionReasons } from "../../../model/tasks/attention.ts";
import { toLocalDateOnly } from "../../../model/tasks/dates.ts";
import { getStatusMap } from "../../../model/tasks/selectors.ts";
import { PRIORITIES, type Priority, type TaskRecord } from "../../../model/tasks/state.ts";
import { toSearchText } from "../../ui/search-text.ts";
import type { TaskSnapshot } from "../snapshot.ts";
import { formatTaskKey } from "../task-texts.ts";
import { getEnabledDateFields, normalizeQueryState, normalizeSearch, type QueryState } from "./query-state.ts";

type TaskTest = (task: TaskRecord) => boolean;

/** The test for a clean query, to be made once for all tasks. */
export function createTaskFilter(snapshot: TaskSnapshot, query: QueryState, dateOnly: string): TaskTest {
  const tests = [createSearch(snapshot, query), ...createFilters(snapshot, query, dateOnly)];
  return (task) => tests.every((test) => test(task));
}

export function matchesSearch(task: TaskRecord, snapshot: TaskSnapshot, query: QueryState): boolean {
  return createSearch(snapshot, query)(task);
}

export function matchesFilters(
  task: TaskRecord,
  snapshot: TaskSnapshot,
  query: QueryState,
  dateOnly = toLocalDateOnly(),
): boolean {
  return createFilters(snapshot, normalizeQueryState(query, snapshot), dateOnly).every((test) => test(task));
}

export function matchesAttentionFilter(
  task: TaskRecord,
  { attention }: QueryState["filters"],
  snapshot: TaskSnapshot,
  dateOnly = toLocalDateOnly(),
): boolean {
  return attention.length === 0 || createAttentionFilter(snapshot, attention, dateOnly)(task);
}

export function getKnownPriority({ priority }: TaskRecord): Priority {
  return PRIORITIES.includes(priority) ? priority : "normal";
}

function createSearch({ projects }: TaskSnapshot, { search }: QueryState): TaskTest {
  const needle = normalizeSearch(search);
  if (needle === "") return () => true;
  const found = new Set(
    projects.filter(({ title }) => title && toSearchText(title).includes(needle)).map(({ id }) => id),
  );
  return (task) => getSearchText(task).includes(needle) || task.projectIds.some((id) => found.has(id));
}

const searchTexts = new WeakMap<TaskRecord, string>();

/** Long descriptions are not read anew at every key press: a task record never changes. */
function getSearchText(task: TaskRecord): string {
  let text = searchTexts.get(task);
  if (text === undefined) {
    const key = Number.isInteger(task.number) ? formatTaskKey(task) : "";
    // No search can reach from one text into the next: nobody types the character between them.
    text = toSearchText([key, task.title, task.description].join("\0"));
    searchTexts.set(task, text);
  }
  return text;
}

/** One test for each kind of filter that is set: of one kind any value will do, of the kinds each must. */
function createFilters(snapshot: TaskSnapshot, { filters }: QueryState, dateOnly: string): TaskTest[] {
  const { statusIds, priorities, projectIds, projectPresence, datePresence, attention } = filters;
  const tests: TaskTest[] = [];
  if (statusIds.length > 0) tests.push((task) => statusIds.includes(task.statusId));
  if (priorities.length > 0) tests.push((task) => priorities.includes(getKnownPriority(task)));
  if (projectIds.length + projectPresence.length > 0) {
    tests.push(
      (task) =>
        projectPresence.includes(task.projectIds.length > 0 ? "linked" : "unlinked") ||
        task.projectIds.some((id) => projectIds.includes(id)),
    );
  }
  if (datePresence.length > 0) {
    const enabled = getEnabledDateFields(snapshot);
    tests.push((task) => {
      const dated = enabled.filter((fieldName) => Boolean(task.dates[fieldName]));
      return dated.length === 0 ? datePresence.includes("none") : dated.some((name) => datePresence.includes(name));
    });
  }
  if (attention.length > 0) tests.push(createAttentionFilter(snapshot, attention, dateOnly));
  return tests;
}

function createAttentionFilter(snapshot: TaskSnapshot, attention: string[], dateOnly: string): TaskTest {
  const statuses = getStatusMap(snapshot);
  return (task) => {
    const { today, overdue } = collectTaskAttentionReasons(snapshot, task, dateOnly, statuses);
    return (today.length > 0 && attention.includes("today")) || (overdue.length > 0 && attention.includes("overdue"));
  };
}
