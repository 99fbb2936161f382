import type { CardRecord } from "../../../model/dashboard.ts";
import { element, setAttributes } from "../../ui/element.ts";
import { placeChildren } from "../../ui/slots.ts";
import { dashboard, isAddingLink } from "../state.ts";
import { createAddLinkTrigger, createEmptyState } from "./add-link.ts";
import { getLinkEditKey } from "./link-place.ts";
import { createLinkRow } from "./link-row.ts";
import { createAddLinkPanel } from "./open-link-forms.ts";

/** A card's links. A list that is shown already stays where it is, with every row that has not changed. */
export function createLinkList(card: CardRecord, blockIndex: number, shown?: HTMLElement | null): HTMLElement {
  const { isEditMode } = dashboard;
  const hasLinks = card.links.length > 0;
  const list = shown ?? element("div");
  setAttributes(list, { class: isEditMode ? "links links-drop-zone" : "links", "data-block-index": blockIndex });
  placeChildren(list, [
    !hasLinks && createEmptyState(blockIndex),
    ...createLinkRows(card, blockIndex, list),
    isEditMode && dashboard.activeAddBlockIndex === blockIndex && createAddLinkPanel(blockIndex),
    isEditMode && hasLinks && !isAddingLink() && createAddLinkTrigger(blockIndex),
  ]);
  return list;
}

/** What each row shows; a form or question under a link belongs to its place. */
const rowData = new WeakMap<Element, string>();

/** A link that has only moved keeps its row, which a drag has left in the list already. */
function createLinkRows({ links }: CardRecord, blockIndex: number, list: HTMLElement): HTMLElement[] {
  const { isEditMode, activeEditLinkKey, pendingDeleteLinkKey, faviconCacheBust } = dashboard;
  const shownRows = [...list.children] as HTMLElement[];
  return links.map((link, linkIndex) => {
    const key = getLinkEditKey(blockIndex, linkIndex);
    const openKeys = [activeEditLinkKey, pendingDeleteLinkKey].map((openKey) => openKey === key && key);
    const data = JSON.stringify([link, openKeys, isEditMode, faviconCacheBust]);
    const shownIndex = shownRows.findIndex((row) => rowData.get(row) === data);
    const [shown] = shownIndex < 0 ? [] : shownRows.splice(shownIndex, 1);
    const row = shown ?? createLinkRow(link, blockIndex, linkIndex);
    setAttributes(row, { "data-block-index": blockIndex, "data-link-index": linkIndex, "data-row": linkIndex });
    rowData.set(row, data);
    return row;
  });
}
