import { element } from "./element.ts";

export const DATE_PROBLEM = "Такой даты нет, или она неполная.";

/** Says below a date field, once the user has left it, that what is typed there is no date: its value counts as empty. */
export function createDateProblem(input: HTMLInputElement): HTMLElement {
  const problem = element("span", { class: "field-hint form-error", role: "alert" }, DATE_PROBLEM);
  problem.hidden = true;
  input.addEventListener("blur", () => {
    problem.hidden = !input.validity.badInput;
  });
  input.addEventListener("focus", () => {
    problem.hidden = true;
  });
  return problem;
}
