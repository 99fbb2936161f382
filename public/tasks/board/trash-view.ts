import { toLocalDateOnly } from "../../../model/tasks/dates.ts";
import { element } from "../../ui/element.ts";
import type { TaskStore, TaskStoreState } from "../store/store.ts";
import { createColumns } from "./columns.ts";
import { createStatePanel } from "./state-panel.ts";
import { createTrashToolbar } from "./toolbar.ts";

/** All that lies in the Trash, whatever the board is searched for. */
export function createTrashView(store: TaskStore) {
  const toolbar = createTrashToolbar();
  const row = element("fieldset", { class: "tasks-trash-board" });
  const columns = createColumns(row, true);
  const scroller = element("div", { class: "tasks-trash-scroll" }, row);
  const noTrash = createStatePanel({
    kind: "error",
    glyph: "!",
    title: "Статус Trash не найден",
    text: "Обновите хранилище Task или проверьте настройки workflow.",
  });

  return {
    element: element(
      "section",
      { class: "tasks-kanban-section tasks-trash-section" },
      toolbar.element,
      scroller,
      noTrash,
    ),
    update(state: TaskStoreState, isWaiting: boolean): void {
      const today = toLocalDateOnly();
      toolbar.update(state, isWaiting);
      row.disabled = isWaiting;
      const status = store.getTrashStatus(state.snapshot);
      scroller.hidden = !status;
      noTrash.hidden = Boolean(status);
      if (!status) return;
      const tasks = store.getTasksForStatus(status.id, state.snapshot);
      const column = { status, tasks, dndMode: "manual", emptyText: "Корзина пуста" };
      columns.update([column], state, today, isWaiting);
    },
  };
}
