import type { DashboardConfig } from "../../model/dashboard.ts";
import type { DisplayMode } from "./header/display-mode.ts";

/** What the dashboard holds and is doing right now: the one place that its pieces read and write. */
export interface DashboardState {
  /** The working copy. Never changed in place: `saveAndRender` hands a draft to the change. */
  readonly currentConfig: DashboardConfig | null;
  /** The document as the server confirmed it last. */
  readonly lastAuthoritativeConfig: DashboardConfig | null;

  isEditMode: boolean;
  /** The control that leaves edit mode without saving is being pressed: an input that loses the focus saves nothing. */
  isCancellingEditMode: boolean;
  normalModeActive: boolean;
  /** Creating, archiving, restoring or deleting a workspace is under way: the controls for it are disabled. */
  isChangingWorkspaces: boolean;

  displayMode: DisplayMode;

  // What is open for editing. A link's key is "card position:link position", a card field's "card position:field".
  activeEditLinkKey: string | null;
  pendingDeleteLinkKey: string | null;
  activeAddBlockIndex: number | null;
  activeBlockEditKey: string | null;
  activeWorkspaceEditId: string | null;
  activeWorkspaceIconPickerId: string | null;
  isAppTitleEditing: boolean;
  isWorkspaceAddOpen: boolean;
  activeCardSwapDialogClose: (() => void) | null;

  /** What is to be scrolled into view once the cards are drawn. */
  scrollAfterRender: ScrollRequest | null;
  /** Goes with every icon address, so that icons fetched anew are seen. */
  faviconCacheBust: string;
}

export type ScrollRequest =
  { type: "link"; blockIndex: number; linkIndex: number } | { type: "bottom"; blockIndex: number };

export const dashboard: DashboardState = {
  currentConfig: null,
  lastAuthoritativeConfig: null,
  isEditMode: false,
  isCancellingEditMode: false,
  normalModeActive: false,
  isChangingWorkspaces: false,
  displayMode: "compact",
  activeEditLinkKey: null,
  pendingDeleteLinkKey: null,
  activeAddBlockIndex: null,
  activeBlockEditKey: null,
  activeWorkspaceEditId: null,
  activeWorkspaceIconPickerId: null,
  isAppTitleEditing: false,
  isWorkspaceAddOpen: false,
  activeCardSwapDialogClose: null,
  scrollAfterRender: null,
  faviconCacheBust: "",
};

/** Closes every inline editor and form of the dashboard; the next drawing shows it. */
export function resetEditingState(): void {
  closeCardEditors();
  dashboard.activeWorkspaceEditId = null;
  dashboard.activeWorkspaceIconPickerId = null;
  dashboard.isAppTitleEditing = false;
  dashboard.isWorkspaceAddOpen = false;
  const closeCardSwap = dashboard.activeCardSwapDialogClose;
  dashboard.activeCardSwapDialogClose = null;
  closeCardSwap?.();
}

/** Closes what is open for editing in the cards alone. */
export function closeCardEditors(): void {
  dashboard.activeEditLinkKey = null;
  dashboard.pendingDeleteLinkKey = null;
  dashboard.activeAddBlockIndex = null;
  dashboard.activeBlockEditKey = null;
}

/** While a link is being added to any card, the tools of all cards step aside. */
export function isAddingLink(): boolean {
  return dashboard.activeAddBlockIndex !== null;
}

/** True while something stands open in which the user may have typed. */
export function isEditing(): boolean {
  return (
    dashboard.activeEditLinkKey !== null ||
    dashboard.pendingDeleteLinkKey !== null ||
    dashboard.activeAddBlockIndex !== null ||
    dashboard.activeBlockEditKey !== null ||
    dashboard.activeWorkspaceEditId !== null ||
    dashboard.isAppTitleEditing ||
    dashboard.isWorkspaceAddOpen ||
    dashboard.activeCardSwapDialogClose !== null
  );
}
