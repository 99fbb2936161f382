import { whenReleased } from "../ui/press.ts";
import { dashboard } from "./state.ts";

let draw = (): void => {
  throw new Error("The dashboard is drawn before it is set up.");
};

/** Tells how the dashboard is drawn; called once. The pieces that are drawn ask for it here and don't know the whole. */
export function drawWith(given: () => void): void {
  draw = given;
}

/** Brings the screen in line with `dashboard`. Whatever is shown already stays untouched. */
export function render(): void {
  if (dashboard.currentConfig) draw();
}

/** For what the user isn't waiting for: a button that is replaced while it is pressed would never get its click. */
export async function renderNews(): Promise<void> {
  await whenReleased();
  render();
}
