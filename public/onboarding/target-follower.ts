import type { TourStep } from "./registry.ts";
import { frameTarget, placeCard } from "./step-place.ts";
import { isShown, resolveTarget } from "./targets.ts";
import type { TourLayer } from "./tour-layer.ts";

interface FollowerOptions {
  root: HTMLElement;
  ui: TourLayer;
  /** The element of the step has gone and not come back. */
  onMissing(): void;
  onRootGone(): void;
}

/** A redraw takes an element away and puts a new one in its place: only what stays away longer is gone. */
const MISSING_TARGET_MS = 140;
/** In windows up to this width the card lies at the lower edge. */
const DOCKED_WIDTH = 640;

/** Keeps frame and card at the element that the step points at, whatever becomes of the page meanwhile. */
export function followTarget({ root, ui, onMissing, onRootGone }: FollowerOptions) {
  let step: TourStep | null = null;
  let target: HTMLElement | null = null;
  let positionFrame = 0;
  let missingTimer = 0;

  const sizes = new ResizeObserver(schedulePosition);
  const changes = new MutationObserver((records) => {
    // The layer itself lies inside the root of a tour of the whole page.
    if (records.every((record) => ui.layer.contains(record.target))) return;
    if (!isShown(root)) onRootGone();
    else if (findTarget()) schedulePosition();
  });
  changes.observe(root, { attributes: true, childList: true, subtree: true });
  const listening = new AbortController();
  // Capturing hears the scrolling of inner panes, and the end of a screen's entry.
  for (const event of ["resize", "scroll", "animationend", "animationcancel"]) {
    window.addEventListener(event, schedulePosition, { capture: true, passive: true, signal: listening.signal });
  }

  function findTarget(): HTMLElement | null {
    const found = step && resolveTarget(step, root);
    if (!found) {
      missingTimer ||= window.setTimeout(checkMissing, MISSING_TARGET_MS);
      return null;
    }
    clearTimeout(missingTimer);
    missingTimer = 0;
    if (found !== target) {
      target = found;
      sizes.disconnect();
      sizes.observe(found);
    }
    return found;
  }

  function checkMissing(): void {
    missingTimer = 0;
    if (step && resolveTarget(step, root)) schedulePosition();
    else onMissing();
  }

  function schedulePosition(): void {
    positionFrame ||= requestAnimationFrame(position);
  }

  function position(): void {
    positionFrame = 0;
    const box = findTarget()?.getBoundingClientRect();
    if (!step || !box) return;
    const { layer, spotlight, card } = ui;
    const viewport = { width: Math.max(layer.clientWidth, 320), height: Math.max(window.innerHeight, 320) };
    const size = card.getBoundingClientRect();
    setPlace(spotlight, frameTarget(box, step.padding, viewport));
    if (window.innerWidth <= DOCKED_WIDTH) {
      setPlace(card, { left: 12, right: 12, bottom: 12 });
      return;
    }
    const { side, left, top } = placeCard(box, size, step.placement, viewport);
    setPlace(card, { left, top });
    layer.dataset.resolvedPlacement = side;
  }

  return {
    show(next: TourStep): void {
      step = next;
      const found = findTarget();
      const covered = window.innerWidth <= DOCKED_WIDTH ? ui.card.offsetHeight : 0;
      if (found) bringIntoView(found, window.innerHeight - covered);
      position();
    },

    end(): void {
      changes.disconnect();
      sizes.disconnect();
      listening.abort();
      clearTimeout(missingTimer);
      cancelAnimationFrame(positionFrame);
    },
  };
}

/** In the middle of the room that there is; what hardly fits there is shown from its beginning. */
function bringIntoView(target: HTMLElement, room: number): void {
  const isTall = target.offsetHeight > 0.85 * room;
  const isStill = matchMedia("(prefers-reduced-motion: reduce)").matches;
  target.scrollIntoView({
    block: isTall ? "start" : "center",
    inline: "nearest",
    behavior: isStill ? "instant" : "smooth",
  });
}

type Edges = Partial<Record<"left" | "top" | "right" | "bottom" | "width" | "height", number>>;

function setPlace({ style }: HTMLElement, edges: Edges): void {
  for (const edge of ["left", "top", "right", "bottom", "width", "height"] as const) {
    style[edge] = edges[edge] === undefined ? "" : `${edges[edge]}px`;
  }
}
