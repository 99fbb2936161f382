import type { CardRecord } from "../../../model/dashboard.ts";
import { createIconButton } from "../../ui/buttons.ts";
import { element, setAttributes } from "../../ui/element.ts";
import { emoji } from "../../ui/icons.ts";
import { placeChildren } from "../../ui/slots.ts";
import { connectLinksDropZone } from "../links/link-drag.ts";
import { createAddLinkPanel, createAddLinkTrigger, createEmptyState, createLinkRow } from "../links/link-rows.ts";
import { getLinksCountText } from "../links/links-count.ts";
import { getLinkEditKey } from "../links/open-link-forms.ts";
import { createCardNoteButton } from "../notes/note-dialog.ts";
import { dashboard } from "../state.ts";
import { createCardSwapButton } from "../swap/swap-dialog.ts";
import { createBlockDragHandle } from "./card-drag.ts";
import {
  type CardField,
  createBlockIconPicker,
  createInlineBlockInput,
  EDIT_LABELS,
  isFieldEdited,
  startInlineBlockEdit,
} from "./card-fields.ts";
import { createCardProjectSettings } from "./card-settings.ts";
import { createProjectStatusBadge } from "./project-status.ts";

/**
 * A card of the active workspace at its position from 0, as the current mode shows it. One that is shown already is
 * brought up to date: its list stays where it is, with every row that has not changed.
 */
export function createBlock(card: CardRecord, blockIndex: number, shown?: HTMLElement): HTMLElement {
  const { isEditMode } = dashboard;
  const isProject = card.kind === "project";
  const block = shown ?? element("article");
  setAttributes(block, {
    class: `card project-card ${card.kind}-kind-card project-card-${isEditMode ? "edit" : "view"}`,
    "aria-label": card.title,
    "data-block-index": blockIndex,
    "data-card-kind": card.kind,
    "data-project-status": isProject ? card.projectMeta?.status : null,
    "data-onboarding-id": blockIndex === 0 ? "dashboard-cards" : null,
  });
  placeChildren(block, [
    createHeader(card, blockIndex),
    isEditMode && createCardProjectSettings(card, blockIndex),
    isFieldEdited(blockIndex, "icon") && createBlockIconPicker(card, blockIndex),
    createLinkList(card, blockIndex, shown?.querySelector<HTMLElement>(".links")),
  ]);
  return block;
}

function createHeader(card: CardRecord, blockIndex: number): HTMLElement {
  const { isEditMode } = dashboard;
  const isIconEdited = isFieldEdited(blockIndex, "icon");
  const isTitleEdited = isFieldEdited(blockIndex, "title");
  return element(
    "header",
    { class: "card-header" },
    element(
      "div",
      { class: `card-icon ${isIconEdited ? "card-icon-editing" : ""}`.trim() },
      emoji(card.icon),
      !isIconEdited && createEditButton("icon", blockIndex),
    ),
    element(
      "div",
      { class: "card-heading" },
      element(
        "div",
        { class: "card-title-row" },
        isTitleEdited
          ? createInlineBlockInput(card, blockIndex)
          : element("h2", { class: "card-title", title: card.title }, card.title),
        !isTitleEdited && createEditButton("title", blockIndex),
      ),
      element(
        "p",
        { class: "card-meta" },
        element("span", {}, getLinksCountText(card.links.length)),
        card.kind === "project" && !isEditMode && createProjectStatusBadge(card),
      ),
    ),
    !isAddingLink() &&
      element(
        "div",
        { class: "card-actions" },
        createCardNoteButton(card, blockIndex),
        isEditMode && createCardSwapButton(blockIndex),
        isEditMode && createBlockDragHandle(blockIndex),
      ),
  );
}

function createEditButton(field: CardField, blockIndex: number): HTMLElement | false {
  if (!dashboard.isEditMode || isAddingLink()) return false;
  const button = createIconButton("✎", EDIT_LABELS[field]);
  button.addEventListener("click", () => startInlineBlockEdit(blockIndex, field));
  return button;
}

function createLinkList(card: CardRecord, blockIndex: number, shown?: HTMLElement | null): HTMLElement {
  const { isEditMode } = dashboard;
  const hasLinks = card.links.length > 0;
  const list = shown ?? element("div");
  setAttributes(list, { class: "links", "data-block-index": blockIndex });
  if (isEditMode) connectLinksDropZone(list, blockIndex);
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

/** While a link is being added to any card, the tools of all cards step aside. */
function isAddingLink(): boolean {
  return dashboard.activeAddBlockIndex !== null;
}
