import type { CardRecord } from "../../model/dashboard.ts";
import { getActiveWorkspace, getArchivedWorkspaces, getAvailableWorkspaces } from "./document.ts";
import { drawSlots, type Slot } from "./slots.ts";
import { dashboard } from "./state.ts";
import { around } from "./surroundings.ts";

/** The functions that draw the pieces of the dashboard; each gives a new element. */
export interface DashboardPieces {
  createWorkspaceSwitcher(): HTMLElement;
  createWorkspaceAddPanel(): HTMLElement;
  createArchivedWorkspacesPanel(): HTMLElement;
  createBlock(card: CardRecord, blockIndex: number, shown?: HTMLElement): HTMLElement;
  createPlaceholderBlock(): HTMLElement;
  /** Scrolls to what `dashboard.scrollAfterRender` names, and forgets it. */
  applyScrollAfterRender(): void;
}

/**
 * Places the pieces. A piece is drawn anew only when the data listed for it here have changed, so whatever it shows
 * must be listed; until then its element keeps its focus, its scroll position and the text typed into it.
 */
export function createLayout(pieces: DashboardPieces) {
  return {
    drawSettings(): void {
      const { currentConfig, isEditMode, isWorkspaceAddOpen, isChangingWorkspaces, activeWorkspaceEditId } = dashboard;
      if (!currentConfig) return;
      const names = currentConfig.workspaces.map(({ id, title, icon, archived }) => [id, title, icon, archived]);
      const switcher: Slot = {
        key: "switcher",
        data: [names, currentConfig.activeWorkspaceId, isEditMode, isChangingWorkspaces, activeWorkspaceEditId],
        draw: pieces.createWorkspaceSwitcher,
      };
      const addPanel: Slot = { key: "add", data: null, draw: pieces.createWorkspaceAddPanel };
      const archivedWorkspaces = getArchivedWorkspaces();
      const archivePanel: Slot = {
        key: "archive",
        data: [archivedWorkspaces, isChangingWorkspaces],
        draw: pieces.createArchivedWorkspacesPanel,
      };
      const hadFocus = document.activeElement?.closest("#appSettings");
      drawSlots("appSettings", [
        switcher,
        ...(isEditMode && isWorkspaceAddOpen ? [addPanel] : []),
        ...(isEditMode && archivedWorkspaces.length > 0 ? [archivePanel] : []),
      ]);
      // The last archived workspace takes its buttons with it.
      if (hadFocus && document.activeElement === document.body) {
        document.querySelector<HTMLElement>(".workspace-button.active")?.focus();
      }
    },

    drawGrid(): void {
      const workspace = getActiveWorkspace();
      if (!workspace) return;
      const [first, ...others] = workspace.blocks.map((card, index) =>
        createCardSlot(workspace.id, card, index, pieces),
      );
      const widget: Slot = {
        key: "widget",
        data: [dashboard.currentConfig?.taskTracker, dashboard.runtimeCapabilities.taskWidget],
        draw: pieces.createPlaceholderBlock,
      };
      drawSlots("grid", first ? [first, widget, ...others] : [widget], () => around.cancelDrags());
      pieces.applyScrollAfterRender();
    },
  };
}

function createCardSlot(workspaceId: string, card: CardRecord, index: number, pieces: DashboardPieces): Slot {
  const { activeEditLinkKey, pendingDeleteLinkKey, activeBlockEditKey } = dashboard;
  const ownKeys = [activeEditLinkKey, pendingDeleteLinkKey, activeBlockEditKey].map((key) =>
    key?.startsWith(`${index}:`) ? key : null,
  );
  const { isEditMode, activeAddBlockIndex, faviconCacheBust } = dashboard;
  const canBeSwapped = getAvailableWorkspaces().length > 1;
  return {
    key: card.id ?? `${workspaceId}:${index}`,
    data: [card, index, ownKeys, isEditMode, activeAddBlockIndex, faviconCacheBust, canBeSwapped],
    draw: (shown) => pieces.createBlock(card, index, shown),
  };
}
