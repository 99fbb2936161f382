import { createButton, createSmallButton } from "./buttons.ts";
import { createDialog } from "./dialog.ts";
import { icon, roundIcon } from "./icons.ts";
import { openModal } from "./modal.ts";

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

let answerOpenDialog: ((isConfirmed: boolean) => void) | null = null;

/** Asks before something is done. Only one question is open at a time: a newer one answers the older with "no". */
export function showConfirmDialog(options: ConfirmOptions = {}): Promise<boolean> {
  closeConfirmDialog();

  const isDanger = options.tone === "danger";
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

  return new Promise((resolve) => {
    const close = openModal({ dialog, initialFocus: cancel, onDismiss: () => answer(false) });
    const answer = (isConfirmed: boolean) => {
      if (answerOpenDialog === answer) answerOpenDialog = null;
      close();
      resolve(isConfirmed);
    };
    cancel.addEventListener("click", () => answer(false));
    confirm.addEventListener("click", () => answer(true));
    answerOpenDialog = answer;
  });
}

/** Answers an open question with "no". */
export function closeConfirmDialog(): void {
  answerOpenDialog?.(false);
}
