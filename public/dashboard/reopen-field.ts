import { errorCode } from "../../model/coded-error.ts";
import { showNotification } from "../ui/notifications.ts";
import { render } from "./render.ts";
import { dashboard, isEditing } from "./state.ts";

export interface UnsavedName {
  name: string;
  /** Opens the field again; false when what it belonged to is gone. */
  open(): boolean;
  /** What stood in the form, by the placeholders of its fields. */
  typed: Record<string, string>;
}

/** A version from another tab has taken the place of a change: what was typed stands in its field once more. */
export function reopenAfterConflict(error: unknown, { name, open, typed }: UnsavedName): void {
  if (errorCode(error) !== "CONFIG_CHECKSUM_CONFLICT") return;
  if (!dashboard.isEditMode || isEditing() || !open()) {
    // It is at least there to be copied.
    showNotification({ type: "warning", title: "Название не сохранено", message: name, duration: 0 });
    return;
  }
  render();
  for (const [placeholder, text] of Object.entries(typed)) {
    const field = document.querySelector<HTMLInputElement>(`#dashboardScreen input[placeholder="${placeholder}"]`);
    if (!field) continue;
    field.value = text;
    field.dispatchEvent(new Event("input"));
  }
}
