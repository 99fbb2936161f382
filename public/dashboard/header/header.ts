import { labelButton, setPressed } from "../../ui/buttons.ts";
import { showIcon } from "../../ui/icons.ts";
import { setupThemeToggle } from "../../ui/theme.ts";
import { whileBusy } from "../../ui/while-busy.ts";
import { page } from "../neighbours.ts";
import { dashboard } from "../state.ts";
import { drawAppTitle, editAppTitle } from "./app-title.ts";
import { setupDisplayModeToggle } from "./display-mode.ts";
import { cancelEditMode, toggleEditMode } from "./edit-mode.ts";
import { refreshAll } from "./refresh-all.ts";

/** Gives the controls of the header their work; they stand in the page's markup. */
export function setUpHeader(): void {
  control("editModeToggle")?.addEventListener("click", () => void toggleEditMode());
  // An open title that loses the focus to it would be saved.
  control("editModeCancel")?.addEventListener("mousedown", (event) => event.preventDefault());
  control("editModeCancel")?.addEventListener("click", () => void cancelEditMode());
  setupDisplayModeToggle();
  setupThemeToggle();
  control("appTitleEditButton")?.addEventListener("click", editAppTitle);
  control("restoreBackupHeaderButton")?.addEventListener("click", (event) =>
    page.recovery.open(event.currentTarget as HTMLElement),
  );
  control("aiBridgeLauncher")?.addEventListener(
    "click",
    (event) => void page.aiBridge.open(event.currentTarget as HTMLElement),
  );
  const refresh = control("refreshFaviconsButton");
  refresh?.addEventListener("click", () => void whileBusy(refresh, () => refreshAll(refresh)));
  control("onboardingReplayButton")?.addEventListener("click", replayTour);
}

/** Enables what the server allows now. */
export function updateHeaderControls(): void {
  const { capabilities } = page;
  document.body.classList.toggle("normal-mutations-disabled", !capabilities.allows("normalMutations"));
  enable("editModeToggle", capabilities.allows("normalMutations"));
  enable("appTitleEditButton", capabilities.allows("normalMutations"));
  enable("aiBridgeLauncher", capabilities.allows("aiBridge"));
  enable("refreshFaviconsButton", capabilities.allows("normalMutations"));
}

export function drawHeader(): void {
  drawAppTitle();
  drawEditMode();
}

function drawEditMode(): void {
  const { isEditMode } = dashboard;
  document.body.classList.toggle("edit-mode", isEditMode);
  const cancel = control("editModeCancel");
  if (cancel) cancel.hidden = !isEditMode;
  const toggle = control("editModeToggle");
  if (!toggle) return;
  showIcon(toggle, isEditMode ? "✓" : "✎");
  labelButton(toggle, isEditMode ? "Сохранить завершённые правки и выйти" : "Включить режим «Редактирования»");
  setPressed(toggle, isEditMode);
}

function replayTour(event: MouseEvent): void {
  const root = document.getElementById("dashboardScreen");
  page.tours.start("dashboard", { force: true, trigger: event.currentTarget as HTMLElement, root });
}

function control(id: string): HTMLButtonElement | null {
  return document.querySelector<HTMLButtonElement>(`button#${id}`);
}

function enable(id: string, isEnabled: boolean): void {
  const button = control(id);
  if (button) button.disabled = !isEnabled;
}
