import type { DashboardConfig } from "../../model/dashboard.ts";

/** What the pieces of the dashboard have in common. What one of them alone decides or remembers stays there. */
export interface DashboardState {
  /** The working copy. Never changed in place: `saveAndRender` hands a draft to the change. */
  readonly currentConfig: DashboardConfig | null;
  /** The document as the server confirmed it last. */
  readonly lastAuthoritativeConfig: DashboardConfig | null;
  /** Each window has its own; the one stored last is shown at the next start. */
  shownWorkspaceId: string | null;
  /** Switched by `edit-mode.ts`. */
  isEditMode: boolean;
}

export const dashboard: DashboardState = {
  currentConfig: null,
  lastAuthoritativeConfig: null,
  shownWorkspaceId: null,
  isEditMode: false,
};
