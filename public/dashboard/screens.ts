/** The dashboard's place among the page's screens. */

import { page } from "../global.ts";

const ENTRY_MS = 700;

/** Shows the dashboard in place of every other screen, or hides it with those that need normal mode. */
export function showDashboardScreen(isShown: boolean): void {
  hide("tasksScreen", true);
  hide("aiBridgeScreen", true);
  if (isShown) hide("recoveryScreen", true);
  hide("dashboardScreen", !isShown);
}

/** Lets the dashboard rise into view. */
export function playEntryAnimation(): void {
  document.body.classList.add("initial-ui-entry");
  setTimeout(() => document.body.classList.remove("initial-ui-entry"), ENTRY_MS);
}

/** Tells the tours that the dashboard is there, if it is. */
export function announceDashboard(): void {
  const screen = document.getElementById("dashboardScreen");
  if (screen?.hidden === false) {
    page.TamselOnboarding?.notifyScreenReady?.("dashboard", { root: screen, autoStart: true });
  }
}

function hide(screenId: string, isHidden: boolean): void {
  const screen = document.getElementById(screenId);
  if (screen) screen.hidden = isHidden;
}
