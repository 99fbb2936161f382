import type { TaskRecord } from "../../../model/tasks/state.ts";
import { placeChildren } from "../../ui/slots.ts";
import { hasSameItems } from "../query/board-columns.ts";
import { EMPTY_SNAPSHOT, type TaskSnapshot } from "../snapshot.ts";
import type { TaskStoreState } from "../store/store.ts";
import { type CardSurroundings, createTaskCard, type TaskCard } from "./card.ts";
import { type Column, type ColumnContent, createColumn } from "./column.ts";

interface ShownColumn extends Column {
  content: ColumnContent;
  surroundings: CardSurroundings;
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
  let surroundings = describeSurroundings(EMPTY_SNAPSHOT, "", false);
  let pendingCard: TaskCard | undefined;

  /** As it stands, or with what is new in it still to be drawn. */
  function findColumn(content: ColumnContent): ShownColumn {
    const known = columns.find((column) => column.content.status.id === content.status.id);
    const isSame =
      known?.surroundings === surroundings && hasSameItems(Object.values(known.content), Object.values(content));
    return isSame ? known : { drawn: countCards(0), ...(known ?? createColumn(isTrashView)), content, surroundings };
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
      const before = columns;
      surroundings = describeSurroundings(snapshot, today, contents[0]?.dndMode === "sorted", surroundings);
      columns = contents.map(findColumn);
      // It takes the focus again, wherever it stands now.
      const activeTaskId = ui.selectedTaskId ?? findFocusedTaskId();
      for (const column of columns) {
        const { tasks } = column.content;
        const count = Math.max(column.drawn, tasks.findIndex(({ id }) => id === activeTaskId) + 1);
        if (before.includes(column) && count === column.drawn) continue;
        column.drawn = count;
        column.update(column.content);
        column.showCards(tasks.slice(0, count).map(drawCard));
        leaveRoom(column);
      }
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

function describeSurroundings(
  { statuses, settings, projects }: TaskSnapshot,
  today: string,
  isSorted: boolean,
  before?: CardSurroundings,
): CardSurroundings {
  const version = JSON.stringify([today, settings.dateFields, statuses]);
  const isSame =
    before?.version === version &&
    before.isSorted === isSorted &&
    before.projects.size === projects.length &&
    projects.every((project) => before.projects.get(project.id) === project);
  if (isSame) return before;
  const byId = new Map(projects.map((project) => [project.id, project]));
  return { workflow: { statuses, settings }, projects: byId, today, isSorted, version };
}
