import { findLink } from "../document.ts";

/** Brings a link into view, as soon as the change that asks for it is drawn. */
export function requestScrollToLink(linkKey: string): void {
  const isStill = matchMedia("(prefers-reduced-motion: reduce)").matches;
  scrollLater(() => findRow(linkKey), isStill ? "auto" : "smooth");
}

/** Brings the end of a card's list into view likewise. */
export function requestScrollToBlockBottom(cardId: string): void {
  scrollLater(() => findLinkList(cardId)?.lastElementChild, "auto");
}

function scrollLater(find: () => Element | null | undefined, behavior: ScrollBehavior): void {
  setTimeout(() => {
    const target = find();
    // In a low window there is no room for a whole form, which ends with the button that saves.
    const wanted = target?.querySelector(".form-actions") ?? target;
    wanted?.scrollIntoView({ block: "nearest", behavior });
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
