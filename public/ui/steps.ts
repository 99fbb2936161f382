import { element, setAttributes } from "./element.ts";
import { icon } from "./icons.ts";

/** Numbered steps, of which the user sees how far they have come. */
export function createSteps(labels: readonly string[]) {
  const steps = labels.map((label) => {
    const number = element("span", { class: "step-number" });
    return {
      number,
      element: element("li", { class: "step" }, number, element("span", { class: "step-label" }, label)),
    };
  });
  return {
    element: element("ol", { class: "steps" }, ...steps.map((step) => step.element)),

    /** `current` counts from 0; at the number of steps all are done. */
    show(current: number): void {
      steps.forEach((step, index) => {
        const state = index < current ? "complete" : index === current ? "current" : "upcoming";
        if (step.element.dataset.state === state) return;
        setAttributes(step.element, { "data-state": state, "aria-current": state === "current" ? "step" : null });
        step.number.replaceChildren(state === "complete" ? icon("✓") : String(index + 1));
      });
    },
  };
}
