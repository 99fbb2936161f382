import { createButton } from "../../ui/buttons.ts";
import { element } from "../../ui/element.ts";
import { roundIcon } from "../../ui/icons.ts";

export interface StatePanel {
  kind: "loading" | "blocked" | "error" | "empty";
  glyph: string;
  title: string;
  text: string;
  canRetry?: boolean;
  /** The stored tasks are at fault: it may take more than another try. */
  needsRecovery?: boolean;
}

/** Stands where there are no columns to show, and says why. */
export function createStatePanel({ kind, glyph, title, text, canRetry, needsRecovery }: StatePanel): HTMLElement {
  const retryButton = createButton("tasks-button tasks-button-primary", "Повторить загрузку");
  retryButton.dataset.tasksBoardAction = "retry";
  const recoveryButton = createButton("tasks-button", "Открыть Recovery Center");
  recoveryButton.dataset.tasksBoardAction = "open-recovery";
  return element(
    "section",
    { class: `empty-state tasks-board-state tasks-board-state-${kind}` },
    roundIcon(glyph),
    element("h2", { class: "empty-state-title" }, title),
    element("p", { class: "empty-state-text" }, text),
    canRetry && element("div", { class: "actions" }, retryButton, needsRecovery && recoveryButton),
  );
}
