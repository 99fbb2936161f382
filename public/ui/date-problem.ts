import { element } from "./element.ts";
import { markInvalid } from "./fields.ts";
import { whenReleased } from "./press.ts";

export const DATE_PROBLEM = "Такой даты нет, или она неполная.";

/** Says below a date field, once the user has left it, that what is typed there is no date: its value counts as empty. */
export function createDateProblem(input: HTMLInputElement): HTMLElement {
  const problem = element("span", { class: "field-hint form-error", role: "alert" }, DATE_PROBLEM);
  const show = (isWrong: boolean) => {
    problem.hidden = !isWrong;
    markInvalid(input, isWrong);
  };
  show(false);
  input.addEventListener("focus", () => show(false));
  input.addEventListener("blur", async () => {
    await whenReleased(); // the words would move the button that is being pressed
    show(input.validity.badInput && document.activeElement !== input);
  });
  return problem;
}
