import type { DashboardConfig } from "../../model/dashboard.ts";
import type { DisplayMode } from "./header/display-mode.ts";
import type { ScrollRequest } from "./links/link-scroll.ts";

/** What the dashboard holds and is doing right now: the one place that its pieces read and write. */
export interface DashboardState {
  /** The working copy. Never changed in place: `saveAndRender` hands a draft to the change. */
  readonly currentConfig: DashboardConfig | null;
  /** The document as the server confirmed it last. */
  readonly lastAuthoritativeConfig: DashboardConfig | null;
  /** Each window has its own; the one stored last is shown at the next start. */
  shownWorkspaceId: string | null;

  isEditMode: boolean;
  /** The control that leaves edit mode without saving is being pressed: an input that loses the focus saves nothing. */
  isCancellingEditMode: boolean;
  normalModeActive: boolean;
  /** Creating, archiving, restoring or deleting a workspace is under way: the controls for it are disabled. */
  isChangingWorkspaces: boolean;

  displayMode: DisplayMode;
  closeCardSwap: (() => void) | null;

  /** What is to be scrolled into view once the cards are drawn. */
  scrollAfterRender: ScrollRequest | null;
  /** Goes with every icon address, so that icons fetched anew are seen. */
  faviconCacheBust: string;
}

export const dashboard: DashboardState = {
  currentConfig: null,
  lastAuthoritativeConfig: null,
  shownWorkspaceId: null,
  isEditMode: false,
  isCancellingEditMode: false,
  normalModeActive: false,
  isChangingWorkspaces: false,
  displayMode: "compact",
  closeCardSwap: null,
  scrollAfterRender: null,
  faviconCacheBust: "",
};
