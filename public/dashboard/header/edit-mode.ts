import { showConfirmDialog } from "../../ui/confirm-dialog.ts";
import { showStatus } from "../../ui/status-line.ts";
import { closeAllEditors, continueTyping, hasTypedText } from "../editing/editors.ts";
import { render } from "../render.ts";
import { saveQueue } from "../saving.ts";
import { dashboard } from "../state.ts";
import { closeCardSwap } from "../swap/swap-dialog.ts";

/** Leaving edit mode saves nothing by itself: each change was saved when it was made. */
export async function toggleEditMode(): Promise<void> {
  if (!dashboard.isEditMode) {
    dashboard.isEditMode = true;
    render();
  } else if (!hasTypedText() || (await askToLeave())) {
    leaveEditMode();
  }
}

/** The dashboard is shown anew: edit mode is over, unless something that was typed would go with it. */
export function returnToView(): void {
  if (hasTypedText()) render();
  else leaveEditMode();
}

function leaveEditMode(): void {
  dashboard.isEditMode = false;
  closeAllEditors();
  closeCardSwap();
  render();
}

export async function cancelEditMode(): Promise<void> {
  if (!dashboard.isEditMode || !(await askToLeave())) return;
  leaveEditMode();
  document.getElementById("editModeToggle")?.focus(); // the pressed button is gone
  await saveQueue.discardUnsaved(); // not before: a save may be on its way, and the user would go on typing
  render();
  showStatus("Незавершённые изменения отменены");
}

async function askToLeave(): Promise<boolean> {
  const isConfirmed = await showConfirmDialog({
    title: "Выйти без сохранения?",
    message: "Незавершённые изменения в открытых полях и формах не применятся.",
    details: "Изменения, которые уже были сохранены отдельными кнопками, останутся.",
    confirmLabel: "Выйти без сохранения",
    cancelLabel: "Продолжить правку",
    tone: "danger",
  });
  if (!isConfirmed) continueTyping();
  return isConfirmed;
}
