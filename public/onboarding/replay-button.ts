import { createIconButton } from "../ui/buttons.ts";
import type { Tours } from "./tours.ts";

interface ReplayButtonOptions {
  /** The screen whose tour the button shows, once there is one. */
  getScreenId(): string | null;
  root: HTMLElement;
  /** By which the tour points at the button itself. */
  anchor: string;
  title: string;
  label?: string;
}

/** The button, with the operation that brings it in line with the screen that is shown. */
export type OnboardingButton = HTMLButtonElement & { syncOnboardingAvailability(): boolean };

/** The "?" of a screen's header, which shows the tour of that screen again. */
export function createOnboardingButton(
  tours: Tours,
  { getScreenId, root, anchor, title, label = title }: ReplayButtonOptions,
): OnboardingButton {
  const button = createIconButton("?", label, "tq-global-onboarding-button");
  button.title = title;
  button.dataset.onboardingId = anchor;

  const syncOnboardingAvailability = () => {
    const screenId = getScreenId() ?? "";
    button.dataset.onboardingScreen = screenId;
    button.disabled = !tours.getTour(screenId);
    return !button.disabled;
  };
  syncOnboardingAvailability();
  button.addEventListener("click", () => {
    tours.start(getScreenId() ?? "", { force: true, trigger: button, root });
  });
  return Object.assign(button, { syncOnboardingAvailability });
}
