import { findLink } from "../document.ts";
import { dashboard } from "../state.ts";

/** A link by its key, or the end of a card's list. */
export type ScrollRequest = { linkKey: string } | { cardId: string };

/** Brings into view what the last action asked for, now that the cards are drawn. */
export function applyScrollAfterRender(): void {
  const request = dashboard.scrollAfterRender;
  if (!request) return;
  dashboard.scrollAfterRender = null;
  setTimeout(() => {
    const isEnd = "cardId" in request;
    const target = isEnd ? findLinkList(request.cardId)?.lastElementChild : findRow(request.linkKey);
    const isStill = isEnd || matchMedia("(prefers-reduced-motion: reduce)").matches;
    // In a low window there is no room for a whole form, which ends with the button that saves.
    const wanted = target?.querySelector(".form-actions") ?? target;
    wanted?.scrollIntoView({ block: "nearest", behavior: isStill ? "auto" : "smooth" });
  });
}

/** The list of a card that is on the screen. */
export function findLinkList(cardId: string): HTMLElement | null {
  return document.querySelector(`.project-card[data-card-id="${CSS.escape(cardId)}"] .links`);
}

function findRow(linkKey: string): Element | null | undefined {
  const place = findLink(linkKey);
  const list = place && findLinkList(place.card.id ?? "");
  return list?.querySelector(`.link-item[data-link-index="${place?.index}"]`);
}
