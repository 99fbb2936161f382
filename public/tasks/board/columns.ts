import type { TaskRecord } from "../../../model/tasks/state.ts";
import { isDragging } from "../../ui/drag.ts";
import { placeChildren } from "../../ui/slots.ts";
import { hasSameItems } from "../query/board-columns.ts";
import { EMPTY_SNAPSHOT, type TaskSnapshot } from "../store/snapshot.ts";
import { type CardSurroundings, createTaskCard, type TaskCard } from "./card.ts";
import { type Column, type ColumnContent, createColumn } from "./column.ts";

interface ShownColumn extends Column {
  content: ColumnContent;
  surroundings: CardSurroundings;
  /** So many of its cards, from the top, are in their places and up to date. */
  drawn: number;
}

/** The lowest card with the space below it. */
const CARD_HEIGHT = 72;
/** So many can be made, laid out and drawn within a frame. */
const CARDS_A_FRAME = 150;

/**
 * Keeps a row of columns in line with the tasks. Every task has one card, which stays as it is while the task does and
 * moves with it from column to column: a change costs what it changes, not the whole board. Cards that nobody can see yet
 * follow in the frames after.
 */
export function createColumns(row: HTMLElement, isTrashView = false) {
  const cards = new Map<string, TaskCard>();
  let columns: ShownColumn[] = [];
  let surroundings = describeSurroundings(EMPTY_SNAPSHOT, "", false);
  let pendingCard: TaskCard | undefined;
  let nextFrame = 0;

  /** As it stands, or with what is new in it still to be drawn. */
  function findColumn(content: ColumnContent): ShownColumn {
    const known = columns.find((column) => column.content.status.id === content.status.id);
    const isSame =
      known?.surroundings === surroundings && hasSameItems(Object.values(known.content), Object.values(content));
    return isSame ? known : { ...(known ?? createColumn(isTrashView)), content, surroundings, drawn: 0 };
  }

  /** Draws so many cards of each column, from the top. Others that are on the board already come along as they are. */
  function drawCards(outdated: ShownColumn[], countCards: (column: ShownColumn) => number): void {
    // All looks come first: each at a board that has just been changed would cost a layout.
    const plans = outdated.map((column) => {
      const count = countCards(column);
      const { tasks } = column.content;
      return { column, count, wanted: tasks.slice(0, count), standing: tasks.slice(count).flatMap(findStandingCard) };
    });
    for (const { column, count, wanted, standing } of plans) {
      const cards = wanted.map(drawCard);
      // With none missing, later frames only bring cards up to date.
      const areInPlace = column.drawn > 0 && column.list.childElementCount === column.content.tasks.length;
      if (!areInPlace) column.showCards([...cards, ...standing]);
      column.drawn = count;
    }
  }

  function findStandingCard({ id }: TaskRecord): HTMLElement | [] {
    const card = cards.get(id)?.element;
    return card?.isConnected ? card : [];
  }

  function drawCard(task: TaskRecord): HTMLElement {
    const card = cards.get(task.id) ?? createTaskCard(isTrashView);
    cards.set(task.id, card);
    card.update(task, surroundings);
    return card.element;
  }

  /** All columns grow alike, faster than one scrolls. */
  function drawLateCards(limit = CARDS_A_FRAME): void {
    const unfinished = columns.filter(({ drawn, content }) => drawn < content.tasks.length);
    if (unfinished.length === 0) return;
    const step = Math.ceil(limit / unfinished.length);
    drawCards(unfinished, ({ drawn }) => drawn + step);
    waitForPicture();
  }

  /** What can be seen is shown first, before anything is done about the rest. */
  function waitForPicture(): void {
    cancelAnimationFrame(nextFrame);
    nextFrame = requestAnimationFrame(() => {
      nextFrame = requestAnimationFrame(() => drawLateCards());
    });
  }

  // Whoever reaches into the board, to drag a card or to go on by keyboard, finds all cards in their places.
  for (const act of ["pointerdown", "keydown"]) {
    row.addEventListener(act, () => drawLateCards(Infinity), { capture: true });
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
      const before = columns;
      surroundings = describeSurroundings(snapshot, today, contents[0]?.dndMode === "sorted", surroundings);
      columns = contents.map(findColumn);
      const changed = columns.filter((column) => !before.includes(column));
      drawCards(changed, isDragging() ? () => Infinity : countCardsInSight);
      for (const column of changed) column.update(column.content);
      placeChildren(
        row,
        columns.map(({ element }) => element),
      );
      waitForPicture();
      markPending(pendingTaskId);
      forgetCards(snapshot);
    },
  };
}

function countCardsInSight({ list }: Column): number {
  return Math.ceil((list.scrollTop + window.innerHeight) / CARD_HEIGHT);
}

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
