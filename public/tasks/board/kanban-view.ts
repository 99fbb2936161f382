import { toLocalDateOnly } from "../../../model/tasks/dates.ts";
import { element, setAttributes } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";
import { isQueryActive } from "../query/query-state.ts";
import type { TaskStore, TaskStoreState } from "../store/store.ts";
import { createColumns } from "./columns.ts";
import { createQueryControls } from "./query-controls.ts";
import { createStatePanel } from "./state-panel.ts";
import { createBoardToolbar } from "./toolbar.ts";

/** The board itself: its tools, and a column for every status that is shown. */
export function createKanbanView(store: TaskStore) {
  const bannerText = element("span");
  const banner = element("div", { class: "tasks-board-empty-banner" }, icon("☾"), bannerText);
  const toolbar = createBoardToolbar();
  const controls = createQueryControls(store);
  // A disabled fieldset disables everything in it at once, however many cards there are.
  const row = element("fieldset", { class: "tasks-kanban-board", "data-tasks-dnd-board": true });
  const columns = createColumns(row);
  const noColumns = createStatePanel({
    kind: "empty",
    glyph: "○",
    title: "Нет доступных колонок",
    text: "Все workflow-статусы отключены или скрыты текущими фильтрами.",
  });
  const scroller = element(
    "div",
    { class: "tasks-kanban-scroll", "data-onboarding-id": "kanban-columns", "data-tasks-dnd-scroll": true },
    row,
    noColumns,
  );
  const section = element(
    "section",
    { class: "tasks-kanban-section" },
    toolbar.element,
    controls.element,
    scroller,
    banner, // below the rest, which it would push away under the pointer
  );

  return {
    element: section,
    closeFilters: controls.closeFilters,

    /** `isWaiting`: a load or a save takes so long that the user should see it. Until then nothing flickers. */
    update(state: TaskStoreState, isWaiting: boolean): void {
      const today = toLocalDateOnly();
      const board = store.getBoard(today);
      setAttributes(section, {
        "data-tasks-query-active": isQueryActive(state.ui.query),
        "data-tasks-dnd-mode": board.dndMode,
      });
      banner.hidden = state.phase !== "empty";
      section.classList.toggle("tasks-kanban-section-with-banner", !banner.hidden);
      bannerText.textContent = describeEmptyBoard(state);
      toolbar.update(state, board.result, isWaiting);
      controls.update(state);

      const emptyText = board.result.filtering ? "Нет задач по текущим условиям" : "Задач пока нет";
      columns.update(
        board.columns.map((column) => ({ ...column, dndMode: board.dndMode, emptyText })),
        state,
        today,
        isWaiting,
      );
      row.disabled = isWaiting;
      row.hidden = board.columns.length === 0;
      noColumns.hidden = !row.hidden;
    },
  };
}

function describeEmptyBoard({ summary: { trashCount } }: TaskStoreState): string {
  return trashCount > 0
    ? `Активных задач нет. В Trash сохранено: ${trashCount}.`
    : "Хранилище Task готово. Колонки workflow уже доступны для будущих задач.";
}
