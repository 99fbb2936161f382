import { type ModalOptions, openModal } from "./modal.ts";

export interface Question<Answer> extends Pick<ModalOptions, "dialog" | "initialFocus" | "returnFocus"> {
  /** Answers with null, as Escape and a press beside the dialog do. Has the focus at first, unless `initialFocus` does. */
  cancel: HTMLButtonElement;
  /** What each of the other buttons answers. With null it answers nothing yet, because something is missing. */
  answers: [button: HTMLButtonElement, read: () => Answer | null][];
}

let answerOpenQuestion: ((answer: unknown) => void) | null = null;

/**
 * Asks the user something in a dialog. Only one question is open at a time: a newer one answers the older with null.
 * Where no answer can lose anything, `initialFocus` names the likely one.
 */
export function ask<Answer>({ cancel, answers, ...modal }: Question<Answer>): Promise<Answer | null> {
  closeQuestion();
  return new Promise((resolve) => {
    const close = openModal({ ...modal, initialFocus: modal.initialFocus ?? cancel, onDismiss: () => answer(null) });
    const answer = (value: unknown) => {
      if (answerOpenQuestion !== answer) return;
      answerOpenQuestion = null;
      close();
      resolve(value as Answer | null);
    };
    cancel.addEventListener("click", () => answer(null));
    for (const [button, read] of answers) {
      button.addEventListener("click", () => {
        const value = read();
        if (value !== null) answer(value);
      });
    }
    answerOpenQuestion = answer;
  });
}

/** Answers an open question in the user's place. */
export function closeQuestion(answer: unknown = null): void {
  answerOpenQuestion?.(answer);
}
