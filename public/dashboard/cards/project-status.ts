import type { CardRecord } from "../../../model/dashboard.ts";
import { element } from "../../ui/element.ts";
import { getProjectStatusConfig, type ProjectStatusChoice } from "../choices.ts";

export function createProjectStatusBadge(card: CardRecord): HTMLElement {
  const status = getProjectStatusConfig(card.projectMeta?.status);
  return element(
    "span",
    {
      class: "badge badge-dot project-status-badge",
      "data-status": status.value,
      "data-tone": status.tone,
      title: status.description,
      role: "img",
      "aria-label": describeStatus(status),
    },
    status.label,
  );
}

/** The status in full, for those who don't see its colour or its place. */
export function describeStatus({ label, description }: ProjectStatusChoice): string {
  return `Статус проекта: ${label}. ${description}`;
}
