import { startDrag } from "../../ui/drag.ts";
import { createHandle, followHandle } from "../../ui/drag-handle.ts";
import { element } from "../../ui/element.ts";
import { makeWay } from "../../ui/make-way.ts";
import { showErrorNotification } from "../../ui/notifications.ts";
import { getActiveWorkspaceBlock } from "../document.ts";
import { saveAndRender } from "../saving.ts";
import { dashboard, isAddingLink } from "../state.ts";
import { createAddLinkTrigger, createEmptyState } from "./add-link.ts";
import { getLinkEditKey, getLinkPlace, type LinkPlace } from "./link-place.ts";

/** The handle that moves the link of its row within the card and to the others. */
export function createDragHandle(): HTMLElement {
  const moveBy = (cards: number, links: number) => () => {
    const from = getLinkPlace(handle);
    moveLinkByKey(from, { blockIndex: from.blockIndex + cards, linkIndex: from.linkIndex + links });
  };
  const handle = createHandle({
    glyph: "↕",
    label: "Перетащить ссылку",
    press: dragLink,
    keys: {
      ArrowUp: moveBy(0, -1),
      ArrowDown: moveBy(0, 1),
      ArrowLeft: moveBy(-1, 0),
      ArrowRight: moveBy(1, 0),
    },
  });
  return handle;
}

/** While it is dragged, only the row moves; the document changes with the drop. */
function dragLink(press: PointerEvent, handle: HTMLElement): void {
  const from = getLinkPlace(handle);
  const row = handle.closest<HTMLElement>(".link-item");
  const home = row?.parentElement;
  if (!row || !home || isAwaitingDeletion(from)) return;
  const editPanel = row.querySelector<HTMLElement>(".edit-link-form-panel");
  let place = from;

  const moveTo = (list: HTMLElement, linkIndex: number) => {
    const blockIndex = Number(list.dataset.blockIndex);
    if (blockIndex === place.blockIndex && linkIndex === place.linkIndex) return;
    place = { blockIndex, linkIndex };
    moveRow(row, list, linkIndex);
  };

  startDrag(press, handle, {
    distance: 5,
    begin() {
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
      autoScrollLinksDuringDrag(list, y);
      moveTo(list, getLiveDropIndex(list, y));
    },
    end(isDropped) {
      if (!isDropped) moveTo(home, from.linkIndex);
      document.body.classList.remove("link-drag-active");
      row.classList.remove("dragging");
      handle.setAttribute("aria-grabbed", "false");
      if (editPanel) editPanel.hidden = false;
      markDropZone(null);
      if (place.blockIndex !== from.blockIndex || place.linkIndex !== from.linkIndex) moveLink(from, place);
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
  const blockIndex = Number(list.dataset.blockIndex);
  const emptyState = list.querySelector(".block-empty-state");
  const addTrigger = list.querySelector(".link-add-trigger-wrap");
  if (list.querySelector(".link-item")) {
    emptyState?.remove();
    if (!addTrigger && !isAddingLink()) list.append(createAddLinkTrigger(blockIndex));
  } else {
    addTrigger?.remove();
    if (!emptyState) list.prepend(createEmptyState(blockIndex));
  }
}

function getOtherRows(list: HTMLElement): HTMLElement[] {
  return [...list.querySelectorAll<HTMLElement>(":scope > .link-item:not(.dragging)")];
}

function moveLinkByKey(from: LinkPlace, to: LinkPlace): void {
  const target = getActiveWorkspaceBlock(to.blockIndex);
  if (!target || isAwaitingDeletion(from)) return;
  const isSameCard = to.blockIndex === from.blockIndex;
  if (isSameCard && !target.links[to.linkIndex]) return;
  const linkIndex = Math.min(to.linkIndex, target.links.length);
  moveLink(from, { ...to, linkIndex }, `: карточка ${to.blockIndex + 1}, место ${linkIndex + 1}`);
  followHandle(`.links[data-block-index="${to.blockIndex}"] > [data-link-index="${linkIndex}"]`);
}

/** `place` goes with the message, for those who don't see the link move. */
function moveLink(from: LinkPlace, to: LinkPlace, place = ""): void {
  dashboard.activeEditLinkKey = null;
  dashboard.pendingDeleteLinkKey = null;
  saveAndRender(
    `Ссылка перемещена${place}`,
    (draft) => {
      const [link] = getActiveWorkspaceBlock(from.blockIndex, draft)?.links.splice(from.linkIndex, 1) ?? [];
      if (link) getActiveWorkspaceBlock(to.blockIndex, draft)?.links.splice(to.linkIndex, 0, link);
    },
    { drawFirst: true, undoOnFailure: true },
  ).catch((error) => {
    console.error(error);
    showErrorNotification(error, "Не удалось сохранить новый порядок ссылок.");
  });
}

function isAwaitingDeletion({ blockIndex, linkIndex }: LinkPlace): boolean {
  return dashboard.pendingDeleteLinkKey === getLinkEditKey(blockIndex, linkIndex);
}
