import { dashboard } from "../state.ts";

export function requestScrollToLink(blockIndex: number, linkIndex: number): void {
  dashboard.scrollAfterRender = { type: "link", blockIndex, linkIndex };
}

export function requestScrollToBlockBottom(blockIndex: number): void {
  dashboard.scrollAfterRender = { type: "bottom", blockIndex };
}

/** Brings into view what the last action asked for, now that the cards are drawn. */
export function applyScrollAfterRender(): void {
  const request = dashboard.scrollAfterRender;
  if (!request) return;
  dashboard.scrollAfterRender = null;
  setTimeout(() => {
    const links = document.querySelector(`.links[data-block-index="${request.blockIndex}"]`);
    const target = request.type === "bottom" ? links?.lastElementChild : findLink(links, request.linkIndex);
    const isStill = request.type === "bottom" || matchMedia("(prefers-reduced-motion: reduce)").matches;
    target?.scrollIntoView({ block: "nearest", behavior: isStill ? "auto" : "smooth" });
  });
}

/** In a low window there is no room for a link and its form together, and the form ends with the button that saves. */
function findLink(links: Element | null, linkIndex: number): Element | null | undefined {
  const row = links?.querySelector(`.link-item[data-link-index="${linkIndex}"]`);
  return row?.querySelector(".edit-link-form-panel") ?? row;
}
