import { createButton, createSmallButton } from "./buttons.ts";
import { createDialog } from "./dialog.ts";
import { element } from "./element.ts";
import { type ModalOptions, openModal } from "./modal.ts";

export interface DialogChoice {
  /** The dialog answers with its text form. */
  value: unknown;
  label: string;
  description?: string;
  tone?: "default" | "primary" | "danger" | "danger-soft";
  /** Draws a dot of that colour before the label. */
  color?: string;
  disabled?: boolean;
}

export interface ChooseOptions extends Pick<ModalOptions, "returnFocus"> {
  eyebrow?: string;
  title?: string;
  text?: string;
  cancelLabel?: string;
  choices?: DialogChoice[];
}

export interface QuestionOptions extends Omit<ChooseOptions, "choices"> {
  confirmLabel?: string;
  /** What confirming does, beside its label. */
  description?: string;
  danger?: boolean;
}

let answerOpenDialog: ((value: string | null) => void) | null = null;

/**
 * Lets the user pick one of several answers; null when none was picked. Only one such dialog is open at a time: a newer
 * one answers the older with null.
 */
export function choose(options: ChooseOptions = {}): Promise<string | null> {
  closeDialog();
  const choices = (options.choices ?? []).map(createChoice);
  const cancel = createSmallButton(options.cancelLabel || "Отмена");
  cancel.classList.add("tasks-dialog-cancel");
  const dialog = createDialog({
    className: "tasks-dialog-panel",
    eyebrow: options.eyebrow,
    title: [options.title || "Действие"],
    text: options.text,
    content: [element("div", { class: "dialog-content tasks-dialog-content" }, ...choices)],
    footer: [cancel],
  });

  return new Promise((resolve) => {
    const close = openModal({ dialog, onDismiss: () => answer(null), returnFocus: options.returnFocus });
    const answer = (value: string | null) => {
      if (answerOpenDialog !== answer) return;
      answerOpenDialog = null;
      close();
      resolve(value);
    };
    cancel.addEventListener("click", () => answer(null));
    for (const choice of choices) choice.addEventListener("click", () => answer(choice.dataset.dialogValue ?? null));
    answerOpenDialog = answer;
  });
}

/** Asks before something is done, with one choice that does it. */
export async function confirm(options: QuestionOptions = {}): Promise<boolean> {
  const { confirmLabel, description, danger, ...texts } = options;
  const answer = await choose({
    ...texts,
    eyebrow: texts.eyebrow || "Подтверждение",
    title: texts.title || "Подтвердить действие?",
    choices: [
      {
        value: "confirm",
        label: confirmLabel || "Подтвердить",
        description,
        tone: danger ? "danger" : "primary",
      },
    ],
  });
  return answer === "confirm";
}

/** Answers an open dialog in the user's place. */
export function closeDialog(value: string | null = null): void {
  answerOpenDialog?.(value);
}

function createChoice({ value, label, description, tone = "default", color, disabled }: DialogChoice) {
  const choice = createButton(
    `tasks-dialog-choice tasks-dialog-choice-${tone}`,
    element(
      "span",
      { class: "tasks-dialog-choice-main" },
      color && element("span", { class: "tone-dot", "data-status-color": color, "aria-hidden": true }),
      element("span", { class: "tasks-dialog-choice-label" }, label),
    ),
    description && element("span", { class: "tasks-dialog-choice-description" }, description),
  );
  choice.dataset.dialogValue = String(value);
  choice.disabled = disabled === true;
  return choice;
}
