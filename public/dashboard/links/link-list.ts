import type { CardRecord } from "../../../model/dashboard.ts";
import { element, setAttributes } from "../../ui/element.ts";
import { placeChildren } from "../../ui/slots.ts";
import { describeEditors, findEditor } from "../editing/editors.ts";
import { getLinkKey } from "../link-keys.ts";
import { dashboard } from "../state.ts";
import { createAddLinkTrigger, createEmptyState, isAddingLink } from "./add-link.ts";
import { faviconCacheBust } from "./link-icon.ts";
import { createLinkRow } from "./link-row.ts";

/** A card's links. A list that is shown already stays where it is, with every row that has not changed. */
export function createLinkList(card: CardRecord, blockIndex: number, shown?: HTMLElement | null): HTMLElement {
  const { isEditMode } = dashboard;
  const cardId = card.id ?? "";
  const hasLinks = card.links.length > 0;
  const list = shown ?? element("div");
  setAttributes(list, {
    class: `scrolling-list links ${isEditMode ? "links-drop-zone" : ""}`.trim(),
    "data-block-index": blockIndex,
  });
  placeChildren(list, [
    !hasLinks && createEmptyState(cardId),
    ...createLinkRows(card, blockIndex, list),
    findEditor("newLink", cardId) ?? false,
    isEditMode && hasLinks && !isAddingLink() && createAddLinkTrigger(cardId),
  ]);
  return list;
}

/** What each row shows. */
const rowData = new WeakMap<Element, string>();

/** A link that has only moved keeps its row, which a drag has left in the list already. */
function createLinkRows({ id: cardId = "", links }: CardRecord, blockIndex: number, list: HTMLElement): HTMLElement[] {
  const { isEditMode } = dashboard;
  const shownRows = new Map(Array.from(list.children, (row) => [rowData.get(row), row as HTMLElement]));
  const added = findEditor("newLink", cardId)?.dataset.linkKey;
  return links.flatMap((link, linkIndex) => {
    const linkKey = getLinkKey(link);
    if (linkKey === added) return []; // until it is saved, its form stands for it
    const data = JSON.stringify([linkKey, link, describeEditors([linkKey]), isEditMode, faviconCacheBust]);
    const row = shownRows.get(data) ?? createLinkRow(link);
    setAttributes(row, { "data-block-index": blockIndex, "data-link-index": linkIndex, "data-row": linkIndex });
    rowData.set(row, data);
    return [row];
  });
}
