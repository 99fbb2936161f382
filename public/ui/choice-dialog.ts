/*
 * Builds a dialog with a column of answer buttons and resolves to the text of the one that was
 * pressed. `choose` turns each choice into a button that carries its value in a data attribute,
 * and hands the buttons to `ask`, which waits for the user. `confirm` is the same dialog with a
 * single choice, its answer reduced to a boolean.
 */
import { createButton, createSmallButton } from "./buttons.ts";
import { createDialog } from "./dialog.ts";
import { element } from "./element.ts";
import { ask, type Question } from "./question.ts";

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

export interface ChooseOptions extends Pick<Question<string>, "returnFocus"> {
  eyebrow?: string;
  title?: string;
  text?: string;
  cancelLabel?: string;
  choices?: DialogChoice[];
  /** An answer can lose something. */
  danger?: boolean;
}

export interface QuestionOptions extends Omit<ChooseOptions, "choices"> {
  confirmLabel?: string;
  /** What confirming does, beside its label. */
  description?: string;
}

/** Lets the user pick one of several answers; null when none was picked. */
export function choose(options: ChooseOptions = {}): Promise<string | null> {
  const choices = (options.choices ?? []).map(createChoice);
  // An empty label falls back to the default too, here and in the title.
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

  // When an answer can lose something, no choice is named for the first focus, so a hasty Enter
  // isn't led to it. Otherwise the first choice that isn't disabled gets it.
  return ask({
    dialog,
    cancel,
    answers: choices.map((choice) => [choice, () => choice.dataset.dialogValue ?? null]),
    initialFocus: options.danger ? undefined : choices.find((choice) => !choice.disabled),
    returnFocus: options.returnFocus,
  });
}

/** Asks before something is done, with one choice that does it. */
export async function confirm(options: QuestionOptions = {}): Promise<boolean> {
  // The label and the description belong to the one choice; everything else, `danger` and
  // `returnFocus` included, goes on to `choose`.
  const { confirmLabel, description, ...texts } = options;
  const answer = await choose({
    ...texts,
    eyebrow: texts.eyebrow || "Подтверждение",
    title: texts.title || "Подтвердить действие?",
    choices: [
      {
        value: "confirm",
        label: confirmLabel || "Подтвердить",
        description,
        tone: texts.danger ? "danger" : "primary",
      },
    ],
  });
  // Leaving without an answer gives null, which counts as no.
  return answer === "confirm";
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
  // Data attributes hold only text: 5 comes back as "5". Two values with the same text form can't
  // be told apart in the answer.
  choice.dataset.dialogValue = String(value);
  choice.disabled = disabled === true;
  return choice;
}
