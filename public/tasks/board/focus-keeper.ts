/**
 * Lets the user go on by keyboard when a redraw takes the focused control away: moved to another column, disabled while
 * a change is saved, or gone with its task.
 */
export function createFocusKeeper(root: HTMLElement): (draw: () => void) => void {
  /** Had the focus when it was disabled, or taken away with nothing in its place yet. */
  let resting: HTMLElement | null = null;

  return (draw) => {
    const { activeElement } = document;
    const focused = activeElement === document.body ? resting : (activeElement as HTMLElement | null);
    if (!focused || (focused !== resting && !root.contains(focused))) {
      resting = null;
      draw();
      return;
    }
    const successors = findSuccessors(focused);
    draw();
    const isDisabled = focused.isConnected && focused.matches(":disabled");
    const { activeElement: active } = document;
    const isLost = !root.contains(active) || active?.closest("[hidden]") !== null; // which keeps it until the next frame
    const next = isLost && !isDisabled ? [focused, ...successors()].find(canTakeFocus) : null;
    next?.focus({ preventScroll: true });
    if (next?.matches(":focus-visible")) next.scrollIntoView({ block: "nearest", inline: "nearest" });
    resting = isDisabled || (isLost && !next) ? focused : null;
  };

  /** Asked before the redraw, answered after it: the same control of a card beside it, or the same one drawn anew. */
  function findSuccessors(focused: HTMLElement): () => (Element | null)[] {
    const same = describe(focused);
    const card = focused.closest(".tasks-kanban-card");
    if (!card) return () => [...root.querySelectorAll(same), ...findWayOn(root)];
    const createButton = card.closest(".tasks-kanban-column")?.querySelector(".tasks-column-create-button") ?? null;
    const neighbours = [card.nextElementSibling, card.previousElementSibling, createButton];
    return () => [...neighbours.map((neighbour) => neighbour?.querySelector(same) ?? neighbour), ...findWayOn(root)];
  }
}

/**
 * Where nothing is left of what the user was at: the panel over the board, or else the first thing to be done here. The
 * workflow settings know better themselves.
 */
function findWayOn(root: HTMLElement): Iterable<Element> {
  const panel = root.querySelector(".tasks-details-panel");
  return panel
    ? [panel]
    : root.querySelectorAll(".tasks-board-state button, .tasks-kanban-section .tasks-board-toolbar button");
}

function canTakeFocus(element: Element | null): element is HTMLElement {
  return element instanceof HTMLElement && element.checkVisibility() && !element.matches(":disabled");
}

/** Finds the same control in a newer drawing: what it does stands in its data attributes. */
function describe({ dataset }: HTMLElement): string {
  const marks = Object.entries(dataset).filter(([name]) => name.startsWith("tasks"));
  if (marks.length === 0) return ":not(*)";
  const toAttribute = (name: string) => name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
  return marks.map(([name, value]) => `[data-${toAttribute(name)}="${CSS.escape(value ?? "")}"]`).join("");
}
