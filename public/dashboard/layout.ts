import type { CardRecord } from "../../model/dashboard.ts";
import { cancelDrag } from "../ui/drag.ts";
import { drawSlots, type Slot } from "../ui/slots.ts";
import { createBlock } from "./cards/card.ts";
import { createPlaceholderBlock } from "./cards/task-widget.ts";
import { getActiveWorkspace, getArchivedWorkspaces, getAvailableWorkspaces } from "./document.ts";
import { closeLostEditors, describeEditors, findEditor } from "./editing/editors.ts";
import { drawHeader } from "./header/header.ts";
import { getLinkKey } from "./link-keys.ts";
import { isAddingLink } from "./links/add-link.ts";
import { faviconCacheBust } from "./links/link-icon.ts";
import { page } from "./neighbours.ts";
import { dashboard } from "./state.ts";
import { createArchivedWorkspacesPanel } from "./workspaces/workspace-panels.ts";
import { createWorkspaceSwitcher } from "./workspaces/workspace-switcher.ts";

/**
 * Places the pieces of the dashboard. A piece is drawn anew only when the data listed for it here have changed, so
 * whatever it shows must be listed; until then its element keeps its focus, its scroll position and the text typed into
 * it.
 */
export function drawDashboard(): void {
  closeLostEditors();
  drawHeader();
  drawSettings();
  drawGrid();
}

/**
 * Tells the first row of cards how much room the window leaves it: the workspaces may fill several lines. What opens above
 * the cards in edit mode only moves them.
 */
export function watchFirstRow(): void {
  const grid = document.getElementById("grid") as HTMLElement;
  const measure = () => {
    if (!dashboard.isEditMode) grid.style.setProperty("--above", `${grid.offsetTop}px`);
  };
  new ResizeObserver(measure).observe(document.getElementById("appSettings") as HTMLElement);
}

function drawSettings(): void {
  const { currentConfig, isEditMode } = dashboard;
  const names = currentConfig?.workspaces.map(({ id, title, icon, archived }) => [id, title, icon, archived]);
  const shownId = getActiveWorkspace()?.id ?? "";
  const slots: Slot[] = [
    {
      key: "switcher",
      data: [names, shownId, isEditMode, describeEditors([shownId])],
      draw: createWorkspaceSwitcher,
    },
  ];
  const addPanel = findEditor("newWorkspace", "");
  if (addPanel) slots.push({ key: "add", data: describeEditors([""]), draw: () => addPanel });
  const archived = getArchivedWorkspaces();
  if (isEditMode && archived.length > 0) {
    slots.push({ key: "archive", data: archived, draw: createArchivedWorkspacesPanel });
  }
  const focused = document.activeElement?.closest("#appSettings *");
  const successor = focused?.closest<HTMLElement>("[data-successor]")?.dataset.successor;
  drawSlots("appSettings", slots);
  // A panel that goes takes its buttons with it.
  if (focused && document.activeElement === document.body) {
    const next = successor ? `#appSettings [aria-label="${successor}"]` : ".workspace-button.active";
    document.querySelector<HTMLElement>(next)?.focus();
  }
}

function drawGrid(): void {
  const workspace = getActiveWorkspace();
  if (!workspace) return;
  dashboard.shownWorkspaceId = workspace.id; // whatever other windows look at, and whichever workspaces come back
  const slots = workspace.blocks.map((card, index) => createCardSlot(workspace.id, card, index));
  slots.splice(1, 0, {
    key: "widget",
    data: [dashboard.currentConfig?.taskTracker, page.capabilities.allows("taskWidget")],
    draw: createPlaceholderBlock,
  });
  drawSlots("grid", slots, cancelDrag);
}

function createCardSlot(workspaceId: string, card: CardRecord, index: number): Slot {
  const { isEditMode } = dashboard;
  const linkKeys = card.links.map(getLinkKey);
  const editors = describeEditors([card.id ?? "", ...linkKeys]);
  const canBeSwapped = getAvailableWorkspaces().length > 1;
  return {
    key: card.id ?? `${workspaceId}:${index}`,
    data: [card, index, linkKeys, editors, isEditMode, isAddingLink(), faviconCacheBust, canBeSwapped],
    draw: (shown) => createBlock(card, index, shown),
  };
}
