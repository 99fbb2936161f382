import { showConfirmDialog } from "../ui/confirm-dialog.ts";
import { showStatus } from "../ui/status-line.ts";
import { render } from "./render.ts";
import { saveQueue } from "./saving.ts";
import { dashboard, resetEditingState } from "./state.ts";

/** Leaving edit mode saves nothing by itself: each change was saved when it was made. */
export function toggleEditMode(): void {
  dashboard.isCancellingEditMode = false;
  if (dashboard.isEditMode) {
    leaveEditMode();
    return;
  }
  dashboard.isEditMode = true;
  render();
}

export function leaveEditMode(): void {
  dashboard.isEditMode = false;
  resetEditingState();
  render();
}

/** The pressed button takes the focus from an open title, which must not save on its way out. */
export function markCancelling(): void {
  dashboard.isCancellingEditMode = true;
  const clear = () => {
    dashboard.isCancellingEditMode = false;
  };
  // Wherever it is released: no click follows when that is beside the button.
  window.addEventListener("mouseup", clear, { once: true });
}

export async function cancelEditMode(): Promise<void> {
  if (!dashboard.isEditMode) return;
  const isConfirmed = await showConfirmDialog({
    title: "Выйти без сохранения?",
    message: "Незавершённые изменения в открытых полях и формах не применятся.",
    details: "Изменения, которые уже были сохранены отдельными кнопками, останутся.",
    confirmLabel: "Выйти без сохранения",
    cancelLabel: "Продолжить правку",
    tone: "danger",
  });
  if (!isConfirmed) return;
  await saveQueue.discardUnsaved();
  leaveEditMode();
  showStatus("Незавершённые изменения отменены");
  document.getElementById("editModeToggle")?.focus(); // the pressed button is gone
}
