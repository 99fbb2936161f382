import { createButton } from "../ui/buttons.ts";
import { element } from "../ui/element.ts";
import type { TourDefinition } from "./registry.ts";

export type TourLayer = ReturnType<typeof createTourLayer>;

/** What lies over the page during a tour: a frame that dims everything else, and the card of the step. */
export function createTourLayer({ screenId, steps }: TourDefinition) {
  const suffix = `${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;
  const progress = element("p", { class: "onboarding-progress" });
  const title = element("h2", { class: "onboarding-title", id: `onboarding-title-${suffix}` });
  const text = element("p", { class: "onboarding-text", id: `onboarding-text-${suffix}` });
  const skip = createButton("button onboarding-button onboarding-button-secondary", "Пропустить");
  const back = createButton("button onboarding-button onboarding-button-secondary", "Назад");
  const next = createButton("button button-primary onboarding-button onboarding-button-primary", "Далее");
  const spotlight = element("div", { class: "onboarding-spotlight", "aria-hidden": true });
  const card = element(
    "section",
    { class: "panel panel-overlay onboarding-card" },
    // The focus stays on "Далее": each next step is read out from here.
    element("div", { "aria-live": "polite", "aria-atomic": true }, progress, title, text),
    element(
      "div",
      { class: "onboarding-actions" },
      skip,
      element("div", { class: "onboarding-navigation" }, back, next),
    ),
  );
  const layer = element(
    "div",
    {
      class: "onboarding-layer",
      role: "dialog",
      "aria-modal": true,
      "aria-labelledby": title.id,
      "aria-describedby": text.id,
      "data-onboarding-screen": screenId,
    },
    spotlight,
    card,
  );
  // A press beside the card would take the focus away from its buttons.
  layer.addEventListener("mousedown", (event) => {
    if (!card.contains(event.target as Node)) event.preventDefault();
  });

  return {
    layer,
    spotlight,
    card,
    skip,
    back,
    next,

    showStep(index: number): void {
      const step = steps[index];
      if (!step) return;
      progress.textContent = `Шаг ${index + 1} из ${steps.length}`;
      title.textContent = step.title;
      text.textContent = step.text;
      back.disabled = index === 0;
      next.textContent = index === steps.length - 1 ? "Завершить" : "Далее";
      layer.dataset.step = String(index + 1);
      layer.dataset.placement = step.placement;
    },
  };
}
