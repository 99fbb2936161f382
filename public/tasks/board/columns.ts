import type { TaskRecord } from "../../../model/tasks/state.ts";
import { placeChildren } from "../../ui/slots.ts";
import type { TaskSnapshot } from "../store/snapshot.ts";
import { type CardSurroundings, createTaskCard, type TaskCard } from "./card.ts";
import { type Column, type ColumnContent, createColumn } from "./column.ts";

interface ShownColumn extends Column {
  shown: string;
  tasks: TaskRecord[] | null;
  surroundings: CardSurroundings | null;
}

/**
 * Keeps a row of columns in line with the tasks. Every task has one card, which stays as it is while the task does and
 * moves with it from column to column: a change costs what it changes, not the whole board.
 */
export function createColumns(row: HTMLElement, isTrashView = false) {
  const columns = new Map<string, ShownColumn>();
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
      tasks: null,
      surroundings: null,
    };
    columns.set(status.id, column);
    const shown = JSON.stringify([status, rest]);
    if (column.shown !== shown || column.tasks !== tasks || column.surroundings !== around) {
      const elements = tasks.map((task) => drawCard(task, around));
      column.update(content, elements);
      Object.assign(column, { shown, tasks, surroundings: around });
    }
    return column.element;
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
      placeChildren(
        row,
        contents.map((content) => drawColumn(content, around)),
      );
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
