import type { CardRecord } from "../../../model/dashboard.ts";
import { formatCount } from "../../ui/count.ts";
import { element } from "../../ui/element.ts";
import { emoji } from "../../ui/icons.ts";
import { createProjectStatusBadge } from "../project-status.ts";

/** A card in a few words, with what happens to it as the caption. */
export function createCardSwapSummary(card: CardRecord, caption?: string): HTMLElement {
  const isProject = card.kind === "project";
  const kind = isProject ? "Проект" : "Коллекция";
  return element(
    "div",
    {
      class: "card-summary",
      "data-card-kind": card.kind,
      "data-project-status": isProject ? card.projectMeta?.status : null,
    },
    caption && element("p", { class: "card-summary-caption", title: caption }, caption),
    emoji(card.icon),
    element("p", { class: "card-title", title: card.title }, card.title),
    element(
      "p",
      { class: "card-meta" },
      element("span", {}, `${kind} · ${formatCount(card.links.length, "ссылка")}`),
      isProject && createProjectStatusBadge(card),
    ),
  );
}
