import { element, setAttributes } from "../../ui/element.ts";
import type { FlowStatus } from "../flow-state.ts";

const WORDS: Partial<Record<FlowStatus, string>> = {
  ready: "Готово",
  warning: "Нужно проверить",
  conflict: "Нужны решения",
  stale: "Нужно обновить",
  error: "Есть ошибки",
};
const TONES: Partial<Record<FlowStatus, string>> = {
  warning: "amber",
  stale: "amber",
  error: "red",
  blocked: "red",
  expired: "red",
  applying: "green",
};

/** What the checked tasks are worth now, in two words. */
export function createTaskBadge() {
  const badge = element("span", { class: "badge" });
  return {
    element: badge,
    show(status: FlowStatus): void {
      badge.textContent = WORDS[status] ?? "Проверено";
      setAttributes(badge, { "data-tone": TONES[status] });
    },
  };
}
