import { getAutoscrollSpeed, startDrag } from "../../ui/drag.ts";
import { element } from "../../ui/element.ts";
import { makeWay } from "../../ui/make-way.ts";
import type { Placement } from "../actions/placement.ts";
import { type DndMode, getDndMode } from "../query/query-state.ts";
import type { TaskStore } from "../store/store.ts";
import { describePlacement, findDropColumn, findInsertionIndex } from "./drop-place.ts";

const MOUSE_DISTANCE = 5;
const TOUCH_DISTANCE = 9;

export interface CardDragOptions {
  store: TaskStore;
  moveTask(taskId: string, targetStatusId: string, placement: Placement): unknown;
}

/** Lets the user drag cards by their handles: to another place in their column, or to another status. */
export function watchCardDrags(root: HTMLElement, { store, moveTask }: CardDragOptions): void {
  root.addEventListener("pointerdown", (press) => {
    const handle = (press.target as Element).closest<HTMLElement>("[data-task-drag-handle='true']:enabled");
    const card = handle?.closest<HTMLElement>("[data-task-drag-enabled='true']");
    const isAllowed = card?.closest("[data-task-drop-enabled='true']") && press.isPrimary && press.button === 0;
    if (!handle || !card || !isAllowed) return;
    press.preventDefault(); // would select text on the way
    const drop = createDropTarget(root, card, getDndMode(store.getState().ui.query));
    const { left, top } = card.getBoundingClientRect();
    const grip = { x: Math.round(press.clientX - left), y: Math.round(press.clientY - top) };

    startDrag(press, handle, {
      distance: press.pointerType === "touch" ? TOUCH_DISTANCE : MOUSE_DISTANCE,
      begin() {
        if (store.getState().mutation.pending) return null; // whose end draws the board anew
        const picture = createPicture(card, grip);
        // No style may hang on these two that reaches the cards: all of them would be styled anew.
        root.classList.add("tasks-dnd-active");
        document.body.classList.add("tasks-task-dnd-active");
        drop.begin();
        return picture;
      },
      move: drop.moveTo,
      scroll: drop.scroll,
      end(isDropped) {
        root.classList.remove("tasks-dnd-active");
        document.body.classList.remove("tasks-task-dnd-active");
        // All traces go first: the move draws the board anew.
        const place = drop.end();
        if (isDropped && place) moveTask(card.dataset.taskId ?? "", place.statusId, place.placement);
      },
    });
  });
}

/** A copy of the card, held where the card itself was pressed. */
function createPicture(card: HTMLElement, grip: { x: number; y: number }): HTMLElement {
  const picture = card.cloneNode(true) as HTMLElement;
  picture.classList.add("tasks-task-drag-preview");
  delete picture.dataset.pending;
  const { width, height } = card.getBoundingClientRect();
  Object.assign(picture.style, {
    width: `${Math.round(width)}px`,
    height: `${Math.round(height)}px`,
    translate: `${-grip.x}px ${-grip.y}px`,
  });
  picture.style.setProperty("--tone", getComputedStyle(card).getPropertyValue("--tone"));
  return picture;
}

interface Target {
  column: HTMLElement;
  list: HTMLElement;
  /** Under a temporary sort a card has no other place in its own column. */
  isBlocked: boolean;
}

/** Shows on the board where the card would land, and knows the place when it is dropped. */
function createDropTarget(root: HTMLElement, card: HTMLElement, mode: DndMode) {
  const source = card.closest(".tasks-kanban-column");
  const placeholder = element("div", { class: "tasks-task-drop-placeholder", "aria-hidden": true });
  let target: Target | null = null;
  let placement: Placement = {};
  /** Between the cards where it came from. What a search hides there stays around it. */
  let isAtHome = false;

  function begin(): void {
    placeholder.style.height = `${Math.round(card.getBoundingClientRect().height)}px`;
    card.before(placeholder);
    card.classList.add("tasks-task-drag-source");
  }

  function setTarget(column: HTMLElement | null): void {
    if (column === (target?.column ?? null)) return;
    target?.column.classList.remove("tasks-kanban-column-drop-target", "tasks-kanban-column-drop-blocked");
    const list = column?.querySelector<HTMLElement>(".tasks-kanban-column-list");
    target = column && list ? { column, list, isBlocked: mode === "sorted" && column === source } : null;
    target?.column.classList.add(`tasks-kanban-column-drop-${target.isBlocked ? "blocked" : "target"}`);
  }

  function moveTo(x: number, y: number): void {
    setTarget(findDropColumn(root, x, y));
    const isFree = target !== null && !target.isBlocked;
    placeholder.classList.toggle("tasks-task-drop-placeholder-append", isFree && mode === "sorted");
    if (!target || target.isBlocked) {
      placeBefore(card);
      return;
    }
    const cards = otherCards(target.list);
    const index = mode === "sorted" ? cards.length : findInsertionIndex(cards, y);
    isAtHome = target.column === source && index === cards.filter((other) => isBefore(other, card)).length;
    const taskIds = cards.map(({ dataset }) => dataset.taskId ?? "");
    placement = describePlacement(taskIds, index, mode);
    placeBefore(cards[index] ?? null, target.list);
  }

  function otherCards(list: HTMLElement): HTMLElement[] {
    const cards = [...list.children] as HTMLElement[];
    return cards.filter((child) => child !== card && child.classList.contains("tasks-kanban-card"));
  }

  function placeBefore(next: HTMLElement | null, list = next?.parentElement): void {
    const previousList = placeholder.parentElement;
    if (!list || !previousList || (previousList === list && placeholder.nextElementSibling === next)) return;
    const lists = new Set([previousList, list]);
    const inSight = [...lists].flatMap((one) => {
      const { top, bottom } = one.getBoundingClientRect();
      const cards = otherCards(one);
      return cards.slice(findInsertionIndex(cards, top), findInsertionIndex(cards, bottom) + 1);
    });
    makeWay(inSight, () => list.insertBefore(placeholder, next));
  }

  function scroll(x: number, y: number): void {
    const board = root.querySelector(".tasks-kanban-scroll");
    const list = target && !target.isBlocked ? target.list : null;
    const boardBox = board?.getBoundingClientRect();
    const listBox = list?.getBoundingClientRect();
    if (board && boardBox) board.scrollLeft += getAutoscrollSpeed(x, boardBox.left, boardBox.right);
    if (list && listBox) list.scrollTop += getAutoscrollSpeed(y, listBox.top, listBox.bottom);
  }

  return {
    begin,
    moveTo,
    scroll,
    /** Takes away all that was shown. */
    end(): { statusId: string; placement: Placement } | null {
      const statusId = target?.isBlocked || isAtHome ? undefined : target?.column.dataset.statusId;
      setTarget(null);
      placeholder.remove();
      card.classList.remove("tasks-task-drag-source");
      return statusId === undefined ? null : { statusId, placement };
    },
  };
}

const isBefore = (other: HTMLElement, card: HTMLElement) =>
  (other.compareDocumentPosition(card) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;
