import { element } from "../../ui/element.ts";
import { focusFirst } from "../../ui/focus-first.ts";
import { createStatusPanel, type StatusPanel } from "../../ui/status-panel.ts";
import type { FlowStatus } from "../flow-state.ts";

/** Where an import says how it stands. Over a checked result it stays in view. */
export function createStatusPlace(applyId: string, successTourId: string) {
  const place = element("div");
  /** What the panel says: it is read out whenever it is replaced. */
  let shown = "";

  return {
    element: place,

    show(status: FlowStatus, panel: StatusPanel | null, staysInView: boolean): void {
      place.className = staysInView ? "bridge-status" : "bridge-place";
      const words = JSON.stringify([status, panel]);
      if (shown === words) return;
      shown = words;
      const made = panel && createStatusPanel(panel);
      made?.classList.add(`ai-${applyId}-state`, `is-${status}`);
      if (made && status === "success") made.dataset.onboardingId = successTourId;
      place.replaceChildren(...(made ? [made] : []));
    },

    /** Lets the user go on here: the button that was pressed is gone or disabled by now. */
    focus(): void {
      place.scrollIntoView({ block: "nearest" });
      focusFirst(place, ['[tabindex="-1"]', ".actions button:enabled"]);
    },
  };
}
