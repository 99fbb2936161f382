import type { CardRecord } from "../../../model/dashboard.ts";
import { createIconButton } from "../../ui/buttons.ts";
import { formatCount } from "../../ui/count.ts";
import { element, setAttributes } from "../../ui/element.ts";
import { emoji } from "../../ui/icons.ts";
import { placeChildren } from "../../ui/slots.ts";
import { findEditor } from "../editing/editors.ts";
import { isAddingLink } from "../links/add-link.ts";
import { createLinkList } from "../links/link-list.ts";
import { createCardNoteButton } from "../notes/note-button.ts";
import { createProjectStatusBadge } from "../project-status.ts";
import { dashboard } from "../state.ts";
import { createCardSwapButton } from "../swap/swap-dialog.ts";
import { createBlockDragHandle } from "./card-drag.ts";
import { EDIT_LABELS, editCardIcon, editCardTitle } from "./card-fields.ts";
import { createCardProjectSettings } from "./card-settings.ts";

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
    "data-card-id": card.id,
    "data-card-kind": card.kind,
    "data-project-status": isProject ? card.projectMeta?.status : null,
    "data-onboarding-id": blockIndex === 0 ? "dashboard-cards" : null,
  });
  placeChildren(block, [
    createHeader(card),
    isEditMode && createCardProjectSettings(card),
    findEditor("cardIcon", card.id ?? "") ?? false,
    createLinkList(card, blockIndex, shown?.querySelector<HTMLElement>(".links")),
  ]);
  return block;
}

function createHeader(card: CardRecord): HTMLElement {
  const { isEditMode } = dashboard;
  const cardId = card.id ?? "";
  const isIconEdited = findEditor("cardIcon", cardId) !== undefined;
  const titleEditor = findEditor("cardTitle", cardId);
  return element(
    "header",
    { class: "card-header" },
    element(
      "div",
      { class: `card-icon ${isIconEdited ? "card-icon-editing" : ""}`.trim() },
      emoji(card.icon),
      !isIconEdited && createEditButton(EDIT_LABELS.icon, () => editCardIcon(cardId)),
    ),
    element(
      "div",
      { class: "card-heading" },
      element(
        "div",
        { class: "card-title-row" },
        titleEditor ?? element("h2", { class: "card-title", title: card.title }, card.title),
        !titleEditor && createEditButton(EDIT_LABELS.title, () => editCardTitle(cardId)),
      ),
      element(
        "p",
        { class: "card-meta" },
        element("span", {}, formatCount(card.links.length, "ссылка")),
        card.kind === "project" && !isEditMode && createProjectStatusBadge(card),
      ),
    ),
    !isAddingLink() &&
      element(
        "div",
        { class: "card-actions" },
        createCardNoteButton(card),
        isEditMode && createCardSwapButton(cardId),
        isEditMode && createBlockDragHandle(cardId),
      ),
  );
}

function createEditButton(label: string, edit: () => void): HTMLElement | false {
  if (!dashboard.isEditMode || isAddingLink()) return false;
  const button = createIconButton("✎", label);
  button.addEventListener("click", edit);
  return button;
}
