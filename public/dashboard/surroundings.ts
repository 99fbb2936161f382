import type { ConfirmOptions } from "../ui/confirm-dialog.ts";
import type { Notification } from "../ui/notifications.ts";
import type { StatusType } from "../ui/status-line.ts";
import type { ConfigRequests } from "./save-queue.ts";

/** What the dashboard's logic asks of the page around it. */
export interface Surroundings extends ConfigRequests {
  /** Attaches the handlers of the header's controls; called once. */
  setUpHeader(): void;
  /** Enables the header's controls as the capabilities allow. */
  updateHeaderControls(): void;
  /** Shows `dashboard` as it is now. */
  drawHeader(): void;
  drawSettings(): void;
  drawGrid(): void;
  /** Ends a link or card drag that is under way, and puts everything back to where it was. */
  cancelDrags(): void;
  /** Shows the dashboard's screen or, with false, hides it; the task, AI bridge and recovery screens are hidden. */
  showDashboardScreen(isShown: boolean): void;
  /** Lets the dashboard rise into view; called once. */
  playEntryAnimation(): void;
  /** Tells the tours that the dashboard is there, if it is on the screen. */
  announceDashboard(): void;
  /** Calls the listener whenever the user comes back to this tab. */
  onVisibleAgain(listener: () => void): void;
  hasOpenDialog(): boolean;
  /** Settles when no button is being pressed: one that is replaced meanwhile would never get its click. */
  whenReleased(): Promise<void>;

  /** A duration of 0 keeps the text until the next one; the default is 2200 ms. */
  showStatus(text: string, type?: StatusType, duration?: number): void;
  showNotification(notification: Notification): unknown;
  showConfirmDialog(options: ConfirmOptions): Promise<boolean>;
}

export let around: Surroundings;

/** Connects the dashboard's logic with the page, or with a test. */
export function connectDashboard(surroundings: Surroundings): void {
  around = surroundings;
}
