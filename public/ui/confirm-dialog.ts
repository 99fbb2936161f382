/*
 * Asks a yes-or-no question in an alert dialog with two buttons, and resolves to true only when
 * the confirming one is pressed. The options supply texts and tone; `ask` shows the dialog and
 * waits.
 */
import { createButton, createSmallButton } from "./buttons.ts";
import { createDialog } from "./dialog.ts";
import { icon, roundIcon } from "./icons.ts";
import { ask } from "./question.ts";

export interface ConfirmOptions {
  title?: string;
  message?: string;
  details?: string;
  /** A sign before the label. */
  confirmIcon?: string;
  confirmLabel?: string;
  cancelLabel?: string;
  tone?: "warning" | "danger";
}

/** Asks before something is done. */
export async function showConfirmDialog(options: ConfirmOptions = {}): Promise<boolean> {
  // A missing tone counts as a warning.
  const isDanger = options.tone === "danger";
  // Only a missing label gets the default; an empty one is kept.
  const cancel = createSmallButton(options.cancelLabel ?? "Отмена");
  const confirm = createButton(
    `button ${isDanger ? "button-destroy" : "button-primary"}`,
    options.confirmIcon && icon(options.confirmIcon),
    options.confirmLabel ?? "Подтвердить",
  );
  const dialog = createDialog({
    className: "dialog-confirm",
    role: "alertdialog",
    icon: roundIcon(isDanger ? "!" : "i"),
    title: [options.title ?? "Подтвердить действие"],
    text: options.message,
    details: options.details,
    footer: [cancel, confirm],
  });
  dialog.dataset.tone = isDanger ? "red" : "amber";

  // Cancelling gives something other than true, which the comparison turns into false.
  return (await ask({ dialog, cancel, answers: [[confirm, () => true]] })) === true;
}
