import { startDrag } from "../../ui/drag.ts";
import { createHandle, followHandle } from "../../ui/drag-handle.ts";
import { element } from "../../ui/element.ts";
import { makeWay } from "../../ui/make-way.ts";
import { showErrorNotification } from "../../ui/notifications.ts";
import { demand, findCard, findLink, getActiveWorkspaceBlocks } from "../document.ts";
import { findEditor } from "../editing/editors.ts";
import { render } from "../render.ts";
import { saveAndRender } from "../saving.ts";
import { createAddLinkTrigger, createEmptyState, isAddingLink } from "./add-link.ts";

/** The handle that moves a link within its card and to the others. */
export function createDragHandle(linkKey: string): HTMLElement {
  const moveBy = (cards: number, links: number) => () => moveLinkByKey(linkKey, cards, links);
  return createHandle({
    glyph: "↕",
    label: "Перетащить ссылку",
    press: (event, handle) => dragLink(event, handle, linkKey),
    keys: {
      ArrowUp: moveBy(0, -1),
      ArrowDown: moveBy(0, 1),
      ArrowLeft: moveBy(-1, 0),
      ArrowRight: moveBy(1, 0),
    },
  });
}

/** While it is dragged, only the row moves; the document changes with the drop. */
function dragLink(press: PointerEvent, handle: HTMLElement, linkKey: string): void {
  const row = handle.closest<HTMLElement>(".link-item");
  if (!row || findEditor("linkDeletion", linkKey)) return;
  const editPanel = row.querySelector<HTMLElement>(".edit-link-form-panel");
  /** Where the row was when it began to move: the arrow keys may have moved it since it was pressed. */
  let home: { list: HTMLElement; index: number };
  let place: typeof home;
  let lastY = press.clientY;

  const moveTo = (list: HTMLElement, index: number) => {
    if (list === place.list && index === place.index) return;
    place = { list, index };
    moveRow(row, list, index);
  };

  startDrag(press, handle, {
    distance: 5,
    begin() {
      const list = row.parentElement as HTMLElement;
      home = { list, index: [...list.querySelectorAll(":scope > .link-item")].indexOf(row) };
      place = home;
      const preview = createLinkDragPreview(row);
      document.body.classList.add("link-drag-active");
      row.classList.add("dragging");
      handle.setAttribute("aria-grabbed", "true");
      if (editPanel) editPanel.hidden = true;
      return preview;
    },
    move(x, y) {
      const list = document.elementFromPoint(x, y)?.closest<HTMLElement>(".links.links-drop-zone") ?? null;
      markDropZone(list);
      if (!list) return;
      if (y !== lastY) autoScrollLinksDuringDrag(list, y); // else it is the list that has moved, and would go on by itself
      lastY = y;
      moveTo(list, getLiveDropIndex(list, y));
    },
    end(isDropped) {
      if (!isDropped) moveTo(home.list, home.index);
      document.body.classList.remove("link-drag-active");
      row.classList.remove("dragging");
      handle.setAttribute("aria-grabbed", "false");
      if (editPanel) editPanel.hidden = false;
      markDropZone(null);
      if (place.list !== home.list || place.index !== home.index) moveLink(linkKey, cardIdOf(place.list), place.index);
    },
  });
}

function createLinkDragPreview(row: HTMLElement): HTMLElement {
  const button = row.querySelector(".link-button")?.cloneNode(true) as HTMLElement | undefined;
  const preview = button ?? element("p", {}, "Перемещение ссылки");
  preview.style.width = `${Math.max(220, row.offsetWidth)}px`;
  return preview;
}

function markDropZone(list: HTMLElement | null): void {
  for (const marked of document.querySelectorAll(".drop-zone-active")) {
    if (marked !== list) marked.classList.remove("drop-zone-active");
  }
  list?.classList.add("drop-zone-active");
}

/** Scrolls a list by one step when the pointer moves near its upper or lower edge. */
function autoScrollLinksDuringDrag(list: HTMLElement, y: number): void {
  const { top, bottom, height } = list.getBoundingClientRect();
  const edge = Math.min(54, height * 0.2);
  if (y < top + edge) list.scrollTop -= 12;
  else if (y > bottom - edge) list.scrollTop += 12;
}

/** Where in the list the dragged row belongs: before the first other row whose middle lies below the pointer. */
function getLiveDropIndex(list: HTMLElement, y: number): number {
  const rows = getOtherRows(list);
  const index = rows.findIndex((row) => {
    const { top, height } = row.getBoundingClientRect();
    return y < top + height / 2;
  });
  return index < 0 ? rows.length : index;
}

function moveRow(row: HTMLElement, list: HTMLElement, linkIndex: number): void {
  const lists = new Set([row.parentElement as HTMLElement, list]);
  makeWay([...lists].flatMap(getOtherRows), () => {
    list.insertBefore(
      row,
      getOtherRows(list)[linkIndex] ?? list.querySelector(":scope > :is(.add-link-panel, .link-add-trigger-wrap)"),
    );
    for (const changed of lists) syncLiveEmptyState(changed);
  });
}

/** Shows in a list what belongs to one with links, or to one without. */
function syncLiveEmptyState(list: HTMLElement): void {
  const emptyState = list.querySelector(".block-empty-state");
  const addTrigger = list.querySelector(".link-add-trigger-wrap");
  if (list.querySelector(".link-item")) {
    emptyState?.remove();
    if (!addTrigger && !isAddingLink()) list.append(createAddLinkTrigger(cardIdOf(list)));
  } else {
    addTrigger?.remove();
    if (!emptyState) list.prepend(createEmptyState(cardIdOf(list)));
  }
}

function getOtherRows(list: HTMLElement): HTMLElement[] {
  return [...list.querySelectorAll<HTMLElement>(":scope > .link-item:not(.dragging)")];
}

function cardIdOf(list: HTMLElement): string {
  return list.closest<HTMLElement>(".project-card")?.dataset.cardId ?? "";
}

function moveLinkByKey(linkKey: string, cards: number, links: number): void {
  const place = findLink(linkKey);
  const shown = getActiveWorkspaceBlocks();
  if (!place || findEditor("linkDeletion", linkKey)) return;
  const from = shown.indexOf(place.card);
  const target = shown[from + cards];
  if (!target) return;
  if (links !== 0 && !target.links[place.index + links]) return;
  const linkIndex = Math.min(place.index + links, target.links.length);
  moveLink(linkKey, target.id ?? "", linkIndex, `: карточка ${from + cards + 1}, место ${linkIndex + 1}`);
  followHandle(`.links[data-block-index="${from + cards}"] > [data-link-index="${linkIndex}"]`);
}

/** `place` goes with the message, for those who don't see the link move. */
function moveLink(linkKey: string, cardId: string, linkIndex: number, place = ""): void {
  saveAndRender(`Ссылка перемещена${place}`, (draft) => {
    const { card, index, link } = demand(findLink(linkKey, draft));
    card.links.splice(index, 1);
    demand(findCard(cardId, draft)).links.splice(linkIndex, 0, link);
  }).catch((error) => {
    console.error(error);
    showErrorNotification(error, "Не удалось сохранить новый порядок ссылок.");
  });
  render(); // it stays where it was put while that is being saved
}
