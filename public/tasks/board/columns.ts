import { isSameJson } from "../../../model/json.ts";
import type { TaskRecord } from "../../../model/tasks/state.ts";
import { placeChildren } from "../../ui/slots.ts";
import { hasSameItems } from "../query/board-columns.ts";
import { EMPTY_SNAPSHOT, type TaskSnapshot } from "../snapshot.ts";
import type { TaskStoreState } from "../store/store.ts";
import { type CardSurroundings, createTaskCard, type TaskCard } from "./card.ts";
import { type Column, type ColumnContent, createColumn } from "./column.ts";

interface ShownColumn extends Column {
  content: ColumnContent;
  /** Those that its cards were last drawn with. */
  surroundings?: CardSurroundings;
  /** So many of its cards, from the top, are on the board, if there are as many. */
  drawn: number;
}

/** The lowest card with the space below it. */
const CARD_HEIGHT = 72;

/**
 * Keeps a row of columns in line with the tasks. Every task has one card, which stays as it is while the task does and
 * moves with it from column to column: a change costs what it changes, not the whole board. Cards further down than one can
 * see come onto the board when it is scrolled to them.
 */
export function createColumns(row: HTMLElement, isTrashView = false) {
  const cards = new Map<string, TaskCard>();
  let columns: ShownColumn[] = [];
  let surroundings: CardSurroundings = { ...EMPTY_SNAPSHOT, today: "", isSorted: false };
  let pendingCard: TaskCard | undefined;

  /** Draws a column if anything in it is new. The active task has a card in any case, to take the focus again. */
  function showColumn(content: ColumnContent, activeTaskId: string | undefined): ShownColumn {
    const known = columns.find((column) => column.content.status.id === content.status.id);
    const column = known ?? { ...createColumn(isTrashView), content, drawn: countCards(0) };
    const { tasks } = content;
    const drawn = Math.max(column.drawn, tasks.findIndex(({ id }) => id === activeTaskId) + 1);
    const isSame = hasSameItems(Object.values(column.content), Object.values(content));
    if (isSame && drawn === column.drawn && column.surroundings === surroundings) return column;
    column.update(content);
    column.showCards(tasks.slice(0, drawn).map(drawCard));
    Object.assign(column, { content, drawn, surroundings });
    leaveRoom(column);
    return column;
  }

  /** Only adds to what stands there: a card may just be dragged over it. */
  function drawLowerCards(): void {
    for (const column of columns) {
      const { list, content, drawn } = column;
      const count = countCards(list.scrollTop);
      if (count <= drawn) continue;
      list.append(...content.tasks.slice(drawn, count).map(drawCard));
      column.drawn = count;
      leaveRoom(column);
    }
  }

  function drawCard(task: TaskRecord): HTMLElement {
    const card = cards.get(task.id) ?? createTaskCard(isTrashView);
    cards.set(task.id, card);
    card.update(task, surroundings);
    return card.element;
  }

  // On the window, before a drag that is under way looks for the place below the pointer.
  for (const act of ["scroll", "resize"]) window.addEventListener(act, drawLowerCards, { capture: true });

  // Browsers leave what gets the focus where it is as soon as a narrow strip of it is in view.
  row.addEventListener("focusin", ({ target }) => {
    const focused = (target as Element).closest(":focus-visible");
    focused?.closest(".tasks-kanban-column")?.scrollIntoView({ block: "nearest" });
  });

  function markPending(taskId: string | null): void {
    const card = taskId === null ? undefined : cards.get(taskId);
    if (card === pendingCard) return;
    pendingCard?.setPending(false);
    card?.setPending(true);
    pendingCard = card;
  }

  function forgetCards({ tasks }: TaskSnapshot): void {
    if (cards.size <= tasks.length) return;
    const ids = new Set(tasks.map(({ id }) => id));
    for (const id of cards.keys()) if (!ids.has(id)) cards.delete(id);
  }

  return {
    /** `isWaiting`: the change of a task takes long to save. */
    update(
      contents: ColumnContent[],
      { snapshot, ui, mutation }: TaskStoreState,
      today: string,
      isWaiting: boolean,
    ): void {
      const { statuses, settings, projects } = snapshot;
      const isSorted = contents[0]?.dndMode === "sorted";
      const news: CardSurroundings = { statuses, settings, projects, today, isSorted };
      if (!isSameJson(news, surroundings)) surroundings = news;
      const activeTaskId = ui.selectedTaskId ?? findFocusedTaskId();
      columns = contents.map((content) => showColumn(content, activeTaskId));
      placeChildren(
        row,
        columns.map(({ element }) => element),
      );
      markPending(isWaiting ? mutation.taskId : null);
      forgetCards(snapshot);
    },
  };
}

/** So many reach from the top of a column to the lower edge of the window, however low they are. */
const countCards = (scrollTop: number) => Math.ceil((scrollTop + window.innerHeight) / CARD_HEIGHT);

/** For the cards that aren't on the board. */
function leaveRoom({ list, content, drawn }: ShownColumn): void {
  list.style.setProperty("--room", `${Math.max(content.tasks.length - drawn, 0) * CARD_HEIGHT}px`);
}

const findFocusedTaskId = () => document.activeElement?.closest<HTMLElement>(".tasks-kanban-card")?.dataset.taskId;
