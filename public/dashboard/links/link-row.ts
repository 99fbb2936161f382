import type { DashboardConfig, LinkRecord } from "../../../model/dashboard.ts";
import { isSameJson } from "../../../model/json.ts";
import { createDeleteButton, createIconButton, createSmallButton } from "../../ui/buttons.ts";
import { element } from "../../ui/element.ts";
import { getActiveWorkspaceBlock } from "../document.ts";
import { render } from "../render.ts";
import { saveAndRender } from "../saving.ts";
import { dashboard } from "../state.ts";
import { createLinkButton } from "./link-button.ts";
import { createDragHandle } from "./link-drag.ts";
import { getLinkEditKey, getLinkPlace } from "./link-place.ts";
import { requestScrollToBlockBottom, requestScrollToLink } from "./link-scroll.ts";
import { createLinkEditPanel, toggleEditLinkForm } from "./open-link-forms.ts";

/** A link of a card; in edit mode with the tools to move, change and delete it. */
export function createLinkRow(link: LinkRecord, blockIndex: number, linkIndex: number): HTMLElement {
  const { isEditMode, pendingDeleteLinkKey, activeEditLinkKey } = dashboard;
  const key = getLinkEditKey(blockIndex, linkIndex);
  const isDeleted = isEditMode && pendingDeleteLinkKey === key;
  const isEdited = isEditMode && activeEditLinkKey === key;
  return element(
    "div",
    {
      class: `link-item ${isDeleted ? "delete-pending" : ""} ${isEdited ? "link-edit-open" : ""}`.trim(),
      // Tells the tools of the rows apart for those who hear them.
      role: isEditMode ? "group" : undefined,
      "aria-label": isEditMode ? link.label : null,
    },
    element(
      "div",
      { class: "link-item-row" },
      isEditMode && createDragHandle(),
      createLinkButton(link),
      isEditMode && (isDeleted ? createDeleteConfirmation(blockIndex, linkIndex) : createTools()),
    ),
    isEdited && createLinkEditPanel(link, blockIndex, linkIndex),
  );
}

function createTools(): HTMLElement {
  const editButton = createIconButton("✎", "Изменить ссылку");
  editButton.addEventListener("click", () => {
    const { blockIndex, linkIndex } = getLinkPlace(editButton);
    toggleEditLinkForm(blockIndex, linkIndex);
  });
  const deleteButton = createIconButton("🗑", "Удалить ссылку", "icon-button-danger");
  deleteButton.addEventListener("click", () => {
    const { blockIndex, linkIndex } = getLinkPlace(deleteButton);
    dashboard.activeEditLinkKey = null;
    dashboard.pendingDeleteLinkKey = getLinkEditKey(blockIndex, linkIndex);
    requestScrollToLink(blockIndex, linkIndex);
    render();
  });
  return element("div", { class: "link-item-controls", "data-successor": "Отмена" }, editButton, deleteButton);
}

function createDeleteConfirmation(blockIndex: number, linkIndex: number): HTMLElement {
  const confirmButton = createDeleteButton("Точно удалить");
  const cancelButton = createSmallButton("Отмена");
  for (const button of [confirmButton, cancelButton]) button.classList.add("button-small");
  confirmButton.addEventListener("click", () => void deleteLink(blockIndex, linkIndex));
  cancelButton.addEventListener("click", () => {
    dashboard.pendingDeleteLinkKey = null;
    requestScrollToLink(blockIndex, linkIndex);
    render();
  });
  const controls = { class: "link-item-controls", "data-successor": "Удалить ссылку" };
  return element("div", controls, confirmButton, cancelButton);
}

async function deleteLink(blockIndex: number, linkIndex: number): Promise<void> {
  const links = getActiveWorkspaceBlock(blockIndex)?.links ?? [];
  dashboard.activeEditLinkKey = null;
  dashboard.pendingDeleteLinkKey = null;
  if (links.length > 1) requestScrollToLink(blockIndex, Math.max(0, linkIndex - 1));
  else requestScrollToBlockBottom(blockIndex);
  const change = (draft: DashboardConfig) => {
    getActiveWorkspaceBlock(blockIndex, draft)?.links.splice(linkIndex, 1);
  };
  try {
    // Drawn at once: a second press on the same button would delete the next link.
    const saved = saveAndRender("Ссылка удалена", change, { undoOnFailure: true, drawFirst: true });
    if (document.activeElement === document.body) focusAddButton(blockIndex);
    await saved;
  } catch {
    // The status line tells it. The link waits for its confirmation again, if it is still there.
    if (isSameJson(getActiveWorkspaceBlock(blockIndex)?.links[linkIndex], links[linkIndex])) {
      dashboard.pendingDeleteLinkKey = getLinkEditKey(blockIndex, linkIndex);
      render();
    }
  }
}

/** No row follows the last one, which could take over the focus. */
function focusAddButton(blockIndex: number): void {
  const list = document.querySelector(`.links[data-block-index="${blockIndex}"]`);
  list?.querySelector<HTMLElement>(".link-add-trigger, .block-empty-state button")?.focus({ preventScroll: true });
}
