import { isSameJson } from "../../../model/json.ts";

/**
 * Lets the user go on by keyboard when a redraw takes the focused control away: at the same one, wherever it stands now,
 * or in its column.
 */
export function createFocusKeeper(root: HTMLElement): (draw: () => void) => void {
  /** Had the focus when it was disabled, or gone with nothing in its place yet. */
  let resting: HTMLElement | null = null;

  return (draw) => {
    const { activeElement } = document;
    const focused = root.contains(activeElement) ? (activeElement as HTMLElement) : resting;
    const column = focused?.closest<HTMLElement>(".tasks-kanban-column");
    draw();
    resting = null;
    if (!focused || (document.activeElement !== document.body && canTakeFocus(document.activeElement))) return;
    const isDisabled = focused.isConnected && focused.matches(":disabled");
    const next = isDisabled ? null : [focused, findSame(root, focused), column].find(canTakeFocus);
    if (!next) resting = focused;
    next?.focus({ preventScroll: true });
    if (next?.matches(":focus-visible")) next.scrollIntoView({ block: "nearest", inline: "nearest" });
  };
}

/** What a control does stands in its data attributes. */
function findSame(root: HTMLElement, { tagName, dataset }: HTMLElement): HTMLElement | undefined {
  const controls = Object.keys(dataset).length > 0 ? root.querySelectorAll<HTMLElement>(tagName) : [];
  return [...controls].find((control) => isSameJson({ ...control.dataset }, { ...dataset }));
}

function canTakeFocus(element: Element | null | undefined): element is HTMLElement {
  return element?.isConnected === true && !element.closest("[hidden]") && !element.matches(":disabled");
}
