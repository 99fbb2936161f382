import { dashboard } from "./state.ts";
import { around } from "./surroundings.ts";

/** Brings the screen in line with `dashboard`. Whatever is shown already stays untouched. */
export function render(): void {
  if (!dashboard.currentConfig) return;
  around.drawHeader();
  around.drawSettings();
  around.drawGrid();
}
