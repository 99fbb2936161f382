/** The guided tours, as the screens use them. */
export interface Tours {
  /** A screen is there to be looked at; its tour starts by itself when it is due. */
  notifyScreenReady(screenId: string, options?: { root?: HTMLElement | null; autoStart?: boolean }): boolean;
  /** Closes the tour of that screen, or whatever tour is open. */
  leaveScreen(screenId?: string): boolean;
  getCurrentScreenId(): string | null;
  hasActiveTour(): boolean;
  /** The screen whose tour is open. */
  getActiveScreenId(): string | null;
  /** Ends the open tour. */
  close(reason?: string): boolean;
  getTour(screenId: string): unknown;
  start(
    screenId: string,
    options?: { force?: boolean; auto?: boolean; trigger?: HTMLElement | null; root?: HTMLElement | null },
  ): boolean;
}
