import type { TaskRecord } from "../../../model/tasks/state.ts";
import { isDragging } from "../../ui/drag.ts";
import { placeChildren } from "../../ui/slots.ts";
import type { TaskSnapshot } from "../store/snapshot.ts";
import { type CardSurroundings, createTaskCard, type TaskCard } from "./card.ts";
import { type Column, type ColumnContent, createColumn } from "./column.ts";

interface ShownColumn extends Column {
  shown: string;
  tasks: TaskRecord[];
  surroundings: CardSurroundings | null;
  /** How many of its tasks, from the top, surely have their cards in place and up to date. */
  placed: number;
}

/** The lowest card with the space below it. */
const CARD_HEIGHT = 72;
/** So many can be made, laid out and drawn within a frame. */
const CARDS_A_FRAME = 60;

/**
 * Keeps a row of columns in line with the tasks. Every task has one card, which stays as it is while the task does and
 * moves with it from column to column: a change costs what it changes, not the whole board. Cards that nobody can see yet
 * follow as time allows.
 */
export function createColumns(row: HTMLElement, isTrashView = false) {
  const columns = new Map<string, ShownColumn>();
  const cards = new Map<string, TaskCard>();
  let shownColumns: ShownColumn[] = [];
  let nextFrame = 0;
  let surroundings: CardSurroundings | null = null;
  let pendingCard: TaskCard | undefined;

  function getColumn(statusId: string): ShownColumn {
    const known = columns.get(statusId);
    if (known) return known;
    const column = { ...createColumn(isTrashView), shown: "", tasks: [], surroundings: null, placed: 0 };
    columns.set(statusId, column);
    return column;
  }

  function drawCard(task: TaskRecord, around: CardSurroundings): HTMLElement {
    const card = cards.get(task.id) ?? createTaskCard(isTrashView);
    cards.set(task.id, card);
    card.update(task, around);
    return card.element;
  }

  /** Only reads, as each look at a board that has just been changed would cost a layout. What it returns draws. */
  function prepareColumn(content: ColumnContent, around: CardSurroundings): () => void {
    const { status, tasks, ...rest } = content;
    const column = getColumn(status.id);
    const shown = JSON.stringify([status, rest]);
    if (column.shown === shown && column.tasks === tasks && column.surroundings === around) return () => {};
    const inSight = Math.ceil((column.list.scrollTop + window.innerHeight) / CARD_HEIGHT);
    const standing = tasks.slice(inSight).flatMap(({ id }) => {
      const card = cards.get(id)?.element;
      return card?.isConnected ? card : [];
    });
    return () => {
      const drawn = tasks.slice(0, inSight).map((task) => drawCard(task, around));
      column.update(content, [...drawn, ...standing]);
      Object.assign(column, { shown, tasks, surroundings: around, placed: drawn.length });
    };
  }

  /** Puts in cards that are missing out of sight, the rest in later frames. All columns grow alike, faster than one scrolls. */
  function placeLateCards(limit = CARDS_A_FRAME): void {
    cancelAnimationFrame(nextFrame);
    let placedNow = 0;
    for (let column = findShortest(); column; column = findShortest()) {
      if (placedNow === limit) {
        nextFrame = requestAnimationFrame(() => placeLateCards());
        return;
      }
      const { tasks, placed, surroundings: around } = column;
      const [previous, card] = tasks
        .slice(placed - 1, placed + 1)
        .map((task) => drawCard(task, around as CardSurroundings)) as [HTMLElement, HTMLElement];
      column.placed += 1;
      if (previous.nextElementSibling === card) continue;
      previous.after(card);
      placedNow += 1;
    }
  }

  function findShortest(): ShownColumn | undefined {
    const unfinished = shownColumns.filter(({ placed, tasks }) => placed < tasks.length);
    return unfinished.sort((left, right) => left.placed - right.placed)[0];
  }

  // Whoever reaches into the board, to drag a card or to go on by keyboard, finds all cards in their places.
  for (const act of ["pointerdown", "keydown"]) {
    row.addEventListener(act, () => placeLateCards(Infinity), { capture: true });
  }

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
      for (const draw of contents.map((content) => prepareColumn(content, around))) draw();
      shownColumns = contents.map(({ status }) => getColumn(status.id));
      placeChildren(
        row,
        shownColumns.map(({ element }) => element),
      );
      placeLateCards(isDragging() ? Infinity : 0);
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
