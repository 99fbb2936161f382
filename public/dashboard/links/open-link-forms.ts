import type { DashboardConfig, LinkRecord } from "../../../model/dashboard.ts";
import { isSameJson } from "../../../model/json.ts";
import { showNotification } from "../../ui/notifications.ts";
import { getActiveWorkspaceBlock } from "../document.ts";
import { page } from "../neighbours.ts";
import { render } from "../render.ts";
import { saveAndRender } from "../saving.ts";
import { dashboard } from "../state.ts";
import { createLinkFormPanel } from "./link-form.ts";
import { getLinkEditKey } from "./link-place.ts";
import { requestScrollToBlockBottom, requestScrollToLink } from "./link-scroll.ts";

/**
 * The forms that stand open, one for a new link and one for an existing one. A card that is drawn anew takes them over
 * as they are, with everything that was typed.
 */
let addForm: HTMLElement | null = null;
let editForm: HTMLElement | null = null;

export function openAddLinkForm(blockIndex: number): void {
  addForm = null;
  dashboard.activeEditLinkKey = null;
  dashboard.pendingDeleteLinkKey = null;
  dashboard.activeBlockEditKey = null;
  dashboard.activeAddBlockIndex = blockIndex;
  requestScrollToBlockBottom(blockIndex);
  render();
}

/** Opens the form under a link's row, or closes it when it stands there already. */
export function toggleEditLinkForm(blockIndex: number, linkIndex: number): void {
  const key = getLinkEditKey(blockIndex, linkIndex);
  editForm = null;
  dashboard.pendingDeleteLinkKey = null;
  dashboard.activeEditLinkKey = dashboard.activeEditLinkKey === key ? null : key;
  requestScrollToLink(blockIndex, linkIndex);
  render();
}

export function createAddLinkPanel(blockIndex: number): HTMLElement {
  addForm ??= createLinkFormPanel({
    mode: "add",
    initialLink: { label: "", type: "url", value: "" },
    onSave: (link) => addLink(blockIndex, link),
    onCancel() {
      const isEmpty = getActiveWorkspaceBlock(blockIndex)?.links.length === 0;
      if (isEmpty && addForm) addForm.dataset.successor = "Добавить первую ссылку";
      dashboard.activeAddBlockIndex = null;
      requestScrollToBlockBottom(blockIndex);
      render();
    },
  });
  return addForm;
}

export function createLinkEditPanel(link: LinkRecord, blockIndex: number, linkIndex: number): HTMLElement {
  editForm ??= createLinkFormPanel({
    mode: "edit",
    initialLink: link,
    onSave: (edited) => replaceLink(blockIndex, linkIndex, link, edited),
    onCancel() {
      dashboard.activeEditLinkKey = null;
      render();
    },
  });
  return editForm;
}

async function addLink(blockIndex: number, link: LinkRecord): Promise<void> {
  const card = getActiveWorkspaceBlock(blockIndex);
  const form = addForm;
  dashboard.activeAddBlockIndex = null;
  requestScrollToLink(blockIndex, card?.links.length ?? 0);
  const change = (draft: DashboardConfig) => {
    getActiveWorkspaceBlock(blockIndex, draft)?.links.push(link);
  };
  try {
    await saveAndRender("Ссылка добавлена", change, { undoOnFailure: true });
  } catch (error) {
    const isCardThere = getActiveWorkspaceBlock(blockIndex)?.id === card?.id;
    if (isCardThere && addForm === form && canStayOpen()) dashboard.activeAddBlockIndex = blockIndex;
    else showUnsavedLink(link);
    render();
    throw error;
  }
}

async function replaceLink(blockIndex: number, linkIndex: number, link: LinkRecord, edited: LinkRecord): Promise<void> {
  const form = editForm;
  dashboard.activeEditLinkKey = null;
  const change = (draft: DashboardConfig) => {
    getActiveWorkspaceBlock(blockIndex, draft)?.links.splice(linkIndex, 1, edited);
  };
  try {
    await saveAndRender("Ссылка сохранена", change);
  } catch (error) {
    const current = getActiveWorkspaceBlock(blockIndex)?.links[linkIndex];
    const isLinkThere = isSameJson(current, link) || isSameJson(current, edited);
    if (isLinkThere && editForm === form && canStayOpen())
      dashboard.activeEditLinkKey = getLinkEditKey(blockIndex, linkIndex);
    else showUnsavedLink(edited);
    render();
    throw error;
  }
}

/** When the recovery gate has refused a save, the next change of mode closes every form. */
function canStayOpen(): boolean {
  return page.capabilities.allows("normalMutations");
}

/** Something else stands in the form's place now. What was typed is at least there to be copied. */
function showUnsavedLink({ label, value }: LinkRecord): void {
  showNotification({ type: "warning", title: "Ссылка не сохранена", message: `${label}: ${value}`, duration: 0 });
}
