/**
 * Lets the user go on by keyboard when a redraw takes the focused control away: moved to another column, disabled while
 * a change is saved, or gone with its task.
 */
export function createFocusKeeper(root: HTMLElement): (draw: () => void) => void {
  /** Had the focus when it was disabled. */
  let resting: HTMLElement | null = null;

  return (draw) => {
    const { activeElement } = document;
    const focused = activeElement === document.body ? resting : (activeElement as HTMLElement | null);
    if (!focused || !root.contains(focused)) {
      resting = null;
      draw();
      return;
    }
    const neighbours = findNeighbours(focused);
    draw();
    resting = focused.isConnected && focused.matches(":disabled") ? focused : null;
    const isLost = !root.contains(document.activeElement);
    if (!resting && isLost) findSuccessor(focused, neighbours)?.focus({ preventScroll: true });
  };

  function findSuccessor(focused: HTMLElement, neighbours: HTMLElement[]): HTMLElement | undefined {
    const candidates = [focused, root.querySelector<HTMLElement>(describe(focused)), ...neighbours];
    return (
      candidates.find((one) => one?.isConnected && one.checkVisibility() && !one.matches(":disabled")) ?? undefined
    );
  }
}

/** The cards that stand where a card was. */
function findNeighbours(focused: HTMLElement): HTMLElement[] {
  const card = focused.closest(".tasks-kanban-card");
  return [card?.nextElementSibling, card?.previousElementSibling].filter((one) => one instanceof HTMLElement);
}

/** Finds the same control in a newer drawing: what it does stands in its data attributes. */
function describe({ dataset }: HTMLElement): string {
  const marks = Object.entries(dataset).filter(([name]) => name.startsWith("tasks"));
  if (marks.length === 0) return ":not(*)";
  const toAttribute = (name: string) => name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
  return marks.map(([name, value]) => `[data-${toAttribute(name)}="${CSS.escape(value ?? "")}"]`).join("");
}
