import type { CardRecord } from "../../../model/dashboard.ts";
import { createIconButton } from "../../ui/buttons.ts";
import { element, setAttributes } from "../../ui/element.ts";
import { emoji } from "../../ui/icons.ts";
import { placeChildren } from "../../ui/slots.ts";
import { getLinksCountText } from "../links/link-display.ts";
import { createLinkList } from "../links/link-list.ts";
import { createCardNoteButton } from "../notes/note-button.ts";
import { dashboard, isAddingLink } from "../state.ts";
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
 * brought up to date, and keeps its list of links.
 */
export function createBlock(card: CardRecord, blockIndex: number, shown?: HTMLElement): HTMLElement {
  const { isEditMode } = dashboard;
  const isProject = card.kind === "project";
  const block = shown ?? element("article");
  setAttributes(block, {
    class: `panel card project-card ${card.kind}-kind-card project-card-${isEditMode ? "edit" : "view"}`,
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
