/** The element that a screen has marked for its tour. */
export const at = (anchor: string) => `[data-onboarding-id="${anchor}"]`;
