import { type Child, element } from "../../ui/element.ts";
import type { FilterOptions } from "../query/query-options.ts";
import type { FilterName, QueryState } from "../query/query-state.ts";

interface Choice {
  filter: FilterName;
  value: string;
  text: string;
}

interface Group {
  title: string;
  choices: Choice[];
  emptyText?: string;
  isLong?: boolean;
}

const LONG_PROJECT_LIST = 5;

/** All that the board can be filtered by, in five groups of tick boxes. */
export function createFilterPanel(toggle: (filter: FilterName, value: string, isWanted: boolean) => void) {
  const panel = element("div", { class: "panel tasks-filter-panel", "data-tasks-filter-panel": true });
  let shown = "";

  panel.addEventListener("change", ({ target }) => {
    if (!(target instanceof HTMLInputElement)) return;
    toggle(target.dataset.tasksQueryCategory as FilterName, target.value, target.checked);
  });

  return {
    element: panel,
    update(options: FilterOptions, { filters }: QueryState): void {
      const groups = listGroups(options);
      const wanted = JSON.stringify(groups);
      if (wanted !== shown) panel.replaceChildren(...groups.map(createGroup));
      shown = wanted;
      for (const box of panel.querySelectorAll("input")) {
        box.checked = filters[box.dataset.tasksQueryCategory as FilterName].includes(box.value);
      }
    },
  };
}

function listGroups(options: FilterOptions): Group[] {
  const choose = (filter: FilterName, choices: { value: string; label: string }[]): Choice[] =>
    choices.map(({ value, label }) => ({ filter, value, text: label }));
  return [
    {
      title: "Статус",
      choices: options.statuses.map(({ id, label }) => ({ filter: "statusIds", value: id, text: label || "Статус" })),
      emptyText: "Нет доступных значений",
    },
    { title: "Приоритет", choices: choose("priorities", options.priorities) },
    {
      title: "Проект",
      choices: [
        { filter: "projectPresence", value: "linked", text: "Любой связанный проект" },
        { filter: "projectPresence", value: "unlinked", text: "Без проекта" },
        ...options.projects.map(
          ({ id, title }): Choice => ({ filter: "projectIds", value: id, text: title || "Отсоединённый проект" }),
        ),
      ],
      isLong: options.projects.length > LONG_PROJECT_LIST,
    },
    { title: "Требует внимания", choices: choose("attention", options.attention) },
    {
      title: "Даты",
      choices: choose("datePresence", options.datePresence),
      emptyText: "Все типы дат отключены в настройках workflow",
    },
  ];
}

function createGroup({ title, choices, emptyText, isLong }: Group): HTMLElement {
  const content: Child[] =
    choices.length > 0 ? choices.map(createChoice) : [element("p", { class: "field-hint" }, emptyText)];
  return element(
    "fieldset",
    { class: "tasks-filter-group" },
    element("legend", { class: "tasks-filter-title" }, title),
    element("div", { class: isLong ? "tasks-filter-choice-list-scrollable" : null }, ...content),
  );
}

function createChoice({ filter, value, text }: Choice): HTMLElement {
  const box = element("input", {
    type: "checkbox",
    class: "checkbox",
    value,
    "data-tasks-query-category": filter,
    "data-tasks-query-value": value,
  });
  return element("label", { class: "tasks-filter-choice" }, box, element("span", { title: text }, text));
}
