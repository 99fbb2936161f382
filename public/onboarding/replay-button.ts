import { createIconButton } from "../ui/buttons.ts";
import type { Tours } from "./tours.ts";

interface OnboardingButtonOptions {
  screenId?: string;
  getScreenId?: () => string | null | undefined;
  root?: HTMLElement | null;
  className?: string;
  title?: string;
  ariaLabel?: string;
  hideWhenUnavailable?: boolean;
}

/** The button, with the operation that brings it in line with the tours that exist. */
export type OnboardingButton = HTMLButtonElement & { syncOnboardingAvailability(): boolean };

/** The "?" of a screen's header, which shows the tour of that screen again. */
export function createOnboardingButton(tours: Tours, options: OnboardingButtonOptions = {}): OnboardingButton {
  const title = options.title || "Запустить подсказки этого экрана";
  const screenId = () => String((options.getScreenId ? options.getScreenId() : options.screenId) ?? "").trim();

  const button = createIconButton("?", options.ariaLabel || title, options.className || "tq-global-onboarding-button");
  button.title = title;

  const syncOnboardingAvailability = () => {
    const id = screenId();
    const isAvailable = id !== "" && Boolean(tours.getTour(id));
    button.dataset.onboardingScreen = id;
    button.disabled = !isAvailable;
    button.hidden = !isAvailable && options.hideWhenUnavailable !== false;
    return isAvailable;
  };
  syncOnboardingAvailability();
  button.addEventListener("click", () => {
    if (!syncOnboardingAvailability() || tours.hasActiveTour()) return;
    tours.start(screenId(), { force: true, trigger: button, root: options.root ?? null });
  });
  return Object.assign(button, { syncOnboardingAvailability });
}
