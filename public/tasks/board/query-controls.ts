import { createButton, setPressed } from "../../ui/buttons.ts";
import { createDropdown, syncDropdown } from "../../ui/dropdown.ts";
import { element } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";
import { getAvailableFilterOptions } from "../query/query-options.ts";
import { type FilterName, getActiveFilterCount, isQueryActive, type QueryState } from "../query/query-state.ts";
import type { TaskStore, TaskStoreState } from "../store/store.ts";
import { createFilterPanel } from "./filter-panel.ts";

/** Long enough not to search at every letter. */
const SEARCH_DELAY_MS = 180;

const QUICK_FILTERS: readonly { value: string; text: string; filter: FilterName }[] = [
  { value: "today", text: "Сегодня", filter: "attention" },
  { value: "overdue", text: "Просрочено", filter: "attention" },
  { value: "critical", text: "Critical", filter: "priorities" },
  { value: "linked", text: "Проект", filter: "projectPresence" },
  { value: "unlinked", text: "Без проекта", filter: "projectPresence" },
];

/** Where the user searches, filters and sorts the board. */
export function createQueryControls(store: Pick<TaskStore, "setQueryState" | "resetQueryState">) {
  const search = createSearch((text) => store.setQueryState({ search: text }));
  const chips = QUICK_FILTERS.map(({ value, text, filter }) => {
    const chip = createButton("tasks-query-chip", text);
    chip.dataset.tasksQueryQuick = value;
    chip.addEventListener("click", () => toggle(filter, value, chip.getAttribute("aria-pressed") !== "true"));
    return { chip, filter, value };
  });
  const sort = createSort((value) => store.setQueryState({ sort: value }));
  const filterLabel = element("span", { class: "tasks-filter-label" });
  const filterButton = createButton(
    "tasks-button",
    element("span", { "data-icon": "filter", "aria-hidden": true }),
    filterLabel,
  );
  filterButton.dataset.tasksBoardAction = "toggle-filters";
  const resetButton = createButton("tasks-button", "Сбросить");
  resetButton.dataset.tasksBoardAction = "reset-query";
  const filters = createFilterPanel(toggle);

  /** The latest choice stands last in its list. */
  function toggle(filter: FilterName, value: string, isWanted: boolean): void {
    store.setQueryState((query) => {
      const others = query.filters[filter].filter((other) => other !== value);
      return { filters: { [filter]: isWanted ? [...others, value] : others } };
    });
  }

  function openFilters(isOpen: boolean): void {
    filters.element.hidden = !isOpen;
    filterButton.setAttribute("aria-expanded", String(isOpen));
  }

  openFilters(false);
  filterButton.addEventListener("click", () => openFilters(Boolean(filters.element.hidden)));
  resetButton.addEventListener("click", () => {
    search.forgetTyping();
    store.resetQueryState();
  });

  return {
    element: element(
      "section",
      { class: "tasks-query-panel", "data-onboarding-id": "kanban-search-filters" },
      element(
        "div",
        { class: "tasks-query-main" },
        search.element,
        ...chips.map(({ chip }) => chip),
        element("div", { class: "tasks-query-tools" }, sort.element, filterButton, resetButton),
      ),
      filters.element,
    ),

    update({ snapshot, ui: { query } }: TaskStoreState): void {
      const options = getAvailableFilterOptions(snapshot);
      search.update(query);
      for (const { chip, filter, value } of chips) {
        const isOn = query.filters[filter].includes(value);
        setPressed(chip, isOn);
        chip.classList.toggle("tasks-query-chip-active", isOn);
      }
      sort.update(options.sorts, query.sort);
      const count = getActiveFilterCount(query);
      filterLabel.textContent = count > 0 ? `Фильтры · ${count}` : "Фильтры";
      resetButton.disabled = !isQueryActive(query);
      filters.update(options, query);
    },

    /** True when the filters were open. */
    closeFilters(): boolean {
      if (filters.element.hidden) return false;
      if (filters.element.contains(document.activeElement)) filterButton.focus({ preventScroll: true });
      openFilters(false);
      return true;
    },
  };
}

/** What is being typed stays in the field, whatever the board shows meanwhile. */
function createSearch(searchFor: (text: string) => void) {
  const input = element("input", {
    type: "search",
    class: "input",
    "data-tasks-query-search": true,
    placeholder: "TASK-12, название, описание или проект",
    "aria-label": "Поиск задач",
    autocomplete: "off",
    spellcheck: "false",
  });
  let timer = 0;

  function forgetTyping(): void {
    clearTimeout(timer);
    timer = 0;
  }

  input.addEventListener("input", () => {
    forgetTyping();
    timer = window.setTimeout(() => {
      timer = 0;
      searchFor(input.value);
    }, SEARCH_DELAY_MS);
  });

  return {
    element: element("label", { class: "tasks-query-search" }, icon("⌕"), input),
    forgetTyping,
    update(query: QueryState): void {
      if (timer === 0 && input.value !== query.search) input.value = query.search;
    },
  };
}

function createSort(sortBy: (value: string) => void) {
  const select = element("select", { "data-tasks-query-sort": true, "aria-label": "Временная сортировка задач" });
  select.addEventListener("change", () => sortBy(select.value));
  let shown = "";
  return {
    element: element(
      "div",
      { class: "tasks-query-sort" },
      element("span", {}, "Сортировка"),
      createDropdown(select, { variant: "query" }),
    ),
    update(sorts: { value: string; label: string }[], chosen: string): void {
      const wanted = JSON.stringify([sorts, chosen]);
      if (wanted === shown) return;
      shown = wanted;
      select.replaceChildren(...sorts.map(({ value, label }) => element("option", { value }, label)));
      select.value = chosen;
      syncDropdown(select);
    },
  };
}
