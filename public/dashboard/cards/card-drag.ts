import { isDragging, startDrag } from "../../ui/drag.ts";
import { createHandle, followHandle } from "../../ui/drag-handle.ts";
import { showIcon } from "../../ui/icons.ts";
import { makeWay } from "../../ui/make-way.ts";
import { showErrorNotification } from "../../ui/notifications.ts";
import { demand, findCard, findCardPlace, getActiveWorkspaceBlocks } from "../document.ts";
import { describeEditors } from "../editing/editors.ts";
import { getLinkKey } from "../link-keys.ts";
import { render } from "../render.ts";
import { saveAndRender } from "../saving.ts";
import { type CardSlot, getProjectCardTargetIndex } from "./card-target.ts";

/** The handle that moves a card among the three of its workspace. */
export function createBlockDragHandle(cardId: string): HTMLElement {
  const moveBack = () => moveCardByKey(cardId, -1);
  const moveOn = () => moveCardByKey(cardId, 1);
  const handle = createHandle({
    glyph: "✋",
    label: "Перетащить карточку",
    press: (event) => dragCard(event, handle, cardId),
    keys: { ArrowLeft: moveBack, ArrowUp: moveBack, ArrowRight: moveOn, ArrowDown: moveOn },
  });
  showGrip(handle, false);
  return handle;
}

/**
 * While it is dragged, the cards change places by their style alone: what they hold stays untouched, and the task widget
 * stays second whatever happens. The document changes with the drop.
 */
function dragCard(press: PointerEvent, handle: HTMLElement, cardId: string): void {
  const card = handle.closest<HTMLElement>(".project-card");
  const grid = card?.parentElement;
  if (!card || !grid || isDragging()) return;
  let cards: HTMLElement[] = [];
  let slots: CardSlot[] = [];
  let from = 0;
  let position = 0;

  const moveTo = (target: number) => {
    if (target === position) return;
    position = target;
    const order = cards.toSpliced(from, 1).toSpliced(position, 0, card);
    makeWay(cards.toSpliced(from, 1), () => {
      for (const [index, one] of order.entries()) one.style.order = String(index || -1); // the widget's is 0
    });
  };

  startDrag(press, handle, {
    distance: 6,
    begin() {
      if (isBeingEdited(cardId)) return null;
      // The arrow keys may have moved the card since it was pressed.
      cards = [...grid.querySelectorAll<HTMLElement>(":scope > .project-card")];
      slots = cards.map(measureOnPage);
      from = cards.indexOf(card);
      position = from;
      const preview = createProjectCardDragPreview(card);
      document.body.classList.add("project-card-drag-active");
      card.classList.add("project-card-dragging");
      showGrip(handle, true);
      return preview;
    },
    move(x, y) {
      if (isNear(grid, x, y)) moveTo(getProjectCardTargetIndex(slots, position, x, y + window.scrollY));
    },
    end(isDropped) {
      document.body.classList.remove("project-card-drag-active");
      card.classList.remove("project-card-dragging");
      showGrip(handle, false);
      for (const one of cards) one.style.order = "";
      if (isDropped && position !== from) moveCard(cardId, position);
    },
  });
}

/** Not by a title that the press on the handle has ended. */
function isBeingEdited(cardId: string): boolean {
  const linkKeys = findCard(cardId)?.links.map(getLinkKey) ?? [];
  return describeEditors([cardId, ...linkKeys]) !== "";
}

function showGrip(handle: HTMLElement, isGrabbed: boolean): void {
  showIcon(handle, isGrabbed ? "✊" : "✋");
  handle.title = isGrabbed ? "Отпусти, чтобы поставить карточку" : "Зажми ладонь и перетащи карточку";
  handle.setAttribute("aria-grabbed", String(isGrabbed));
}

/** The page may scroll during the drag, so a card's place is remembered on the page, not in the window. */
function measureOnPage(card: HTMLElement): CardSlot {
  const { left, top, width, height } = card.getBoundingClientRect();
  return { left, top: top + window.scrollY, width, height };
}

/** Beside the grid, the cards stay as they are. */
function isNear(grid: HTMLElement, x: number, y: number): boolean {
  const { left, top, right, bottom } = grid.getBoundingClientRect();
  return x >= left - 24 && x <= right + 24 && y >= top - 24 && y <= bottom + 24;
}

/** The header says which card it is; its buttons have no use there. */
function createProjectCardDragPreview(card: HTMLElement): HTMLElement {
  const preview = card.querySelector(".card-header")?.cloneNode(true) as HTMLElement;
  for (const button of preview.querySelectorAll("button")) button.remove();
  preview.style.width = `${Math.min(Math.max(card.offsetWidth, 260), 440)}px`;
  return preview;
}

function moveCardByKey(cardId: string, steps: number): void {
  const from = getActiveWorkspaceBlocks().findIndex((card) => card.id === cardId);
  const to = from + steps;
  if (!getActiveWorkspaceBlocks()[to] || isBeingEdited(cardId)) return;
  moveCard(cardId, to, `: место ${to + 1}`);
  followHandle(`#grid > [data-block-index="${to}"]`);
}

/** `place` goes with the message, for those who don't see the card move. */
function moveCard(cardId: string, to: number, place = ""): void {
  saveAndRender(`Карточка перемещена${place}`, (draft) => {
    const { workspace, index } = demand(findCardPlace(cardId, draft));
    workspace.blocks.splice(to, 0, ...workspace.blocks.splice(index, 1));
  }).catch((error) => {
    console.error(error);
    showErrorNotification(error, "Не удалось сохранить новый порядок карточек.");
  });
  render(); // it stays where it was put while that is being saved
}
