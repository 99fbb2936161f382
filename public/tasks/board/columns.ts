import type { TaskRecord } from "../../../model/tasks/state.ts";
import { placeChildren } from "../../ui/slots.ts";
import type { TaskSnapshot } from "../store/snapshot.ts";
import { type CardSurroundings, createTaskCard, type TaskCard } from "./card.ts";
import { type Column, type ColumnContent, createColumn } from "./column.ts";

interface ShownColumn extends Column {
  shown: string;
  tasks: TaskRecord[];
  surroundings: CardSurroundings | null;
  /** How many cards fit above the lower edge of what it shows. */
  inSight: number;
  /** How many of its tasks, from the top, surely have their cards in place. */
  placed: number;
}

/** The lowest card with the space below it. */
const CARD_HEIGHT = 72;
/** So many cards more cost no frame. */
const FEW_CARDS = 20;
/** Of each frame, in milliseconds: the browser has to lay out and draw what was made. */
const MAKING_TIME = 5;

/**
 * Keeps a row of columns in line with the tasks. Every task has one card, which stays as it is while the task does and
 * moves with it from column to column: a change costs what it changes, not the whole board. Cards that nobody can see yet
 * are put in during the frames that follow.
 */
export function createColumns(row: HTMLElement, isTrashView = false) {
  const columns = new Map<string, ShownColumn>();
  let nextFrame = 0;
  const cards = new Map<string, TaskCard>();
  let surroundings: CardSurroundings | null = null;
  let pendingCard: TaskCard | undefined;

  function drawCard(task: TaskRecord, around: CardSurroundings): HTMLElement {
    const card = cards.get(task.id) ?? createTaskCard(isTrashView);
    cards.set(task.id, card);
    card.update(task, around);
    return card.element;
  }

  function drawColumn(content: ColumnContent, around: CardSurroundings): HTMLElement {
    const { status, tasks, ...rest } = content;
    const column = columns.get(status.id) ?? {
      ...createColumn(isTrashView),
      shown: "",
      tasks: [],
      surroundings: null,
      inSight: Math.ceil(window.innerHeight / CARD_HEIGHT),
      placed: 0,
    };
    columns.set(status.id, column);
    const shown = JSON.stringify([status, rest]);
    if (column.shown !== shown || column.tasks !== tasks || column.surroundings !== around) {
      const { inSight } = column;
      const isLate = ({ id }: TaskRecord, index: number) => index >= inSight && !cards.get(id)?.element.isConnected;
      const hasManyLate = tasks.filter(isLate).length > FEW_CARDS;
      const drawn = hasManyLate ? tasks.filter((task, index) => !isLate(task, index)) : tasks;
      column.update(
        content,
        drawn.map((task) => drawCard(task, around)),
      );
      Object.assign(column, { shown, tasks, surroundings: around, placed: hasManyLate ? inSight : tasks.length });
    }
    return column.element;
  }

  /** Before anything is changed: after that it would cost a layout. */
  function measureColumns(): void {
    for (const column of columns.values()) {
      const { scrollTop, clientHeight } = column.list;
      if (clientHeight > 0) column.inSight = Math.ceil((scrollTop + clientHeight) / CARD_HEIGHT);
    }
  }

  /** Puts in the cards that are still missing, until the time is over. */
  function placeLateCards(until: number): void {
    cancelAnimationFrame(nextFrame);
    for (const column of columns.values()) {
      const { list, tasks, surroundings: around } = column;
      for (; column.placed < tasks.length; column.placed += 1) {
        if (performance.now() > until) {
          nextFrame = requestAnimationFrame((now) => placeLateCards(now + MAKING_TIME));
          return;
        }
        const card = drawCard(tasks[column.placed] as TaskRecord, around as CardSurroundings);
        const place = list.children[column.placed] ?? null;
        if (place !== card) list.insertBefore(card, place);
      }
    }
  }

  // Whoever drags a card must find all others in their places.
  row.addEventListener(
    "pointerdown",
    ({ target }) => (target as Element).closest("[data-task-drag-handle]") && placeLateCards(Infinity),
    { capture: true },
  );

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
    /** `pendingTaskId` names the task whose change takes long to save. */
    update(contents: ColumnContent[], snapshot: TaskSnapshot, today: string, pendingTaskId: string | null): void {
      const around = describeSurroundings(snapshot, today, contents[0]?.dndMode === "sorted", surroundings);
      surroundings = around;
      measureColumns();
      placeChildren(
        row,
        contents.map((content) => drawColumn(content, around)),
      );
      placeLateCards(0);
      markPending(pendingTaskId);
      forgetCards(snapshot);
    },
  };
}

function describeSurroundings(
  { statuses, settings, projects }: TaskSnapshot,
  today: string,
  isSorted: boolean,
  before: CardSurroundings | null,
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
