/** Runs the guided tours: when one starts, which step it shows, and how it ends. */

import { showConfirmDialog } from "../ui/confirm-dialog.ts";
import { cancelDrag } from "../ui/drag.ts";
import { focusLater } from "../ui/focus-later.ts";
import { openKeyLayer } from "../ui/key-layers.ts";
import { keepFocusInside } from "../ui/modal.ts";
import { closeQuestion } from "../ui/question.ts";
import { lockScrolling } from "../ui/scroll-lock.ts";
import type { OnboardingStorage } from "./progress.ts";
import { type OnboardingRegistry, type TourDefinition, type TourStep, toText } from "./registry.ts";
import { followTarget } from "./target-follower.ts";
import { findAvailableStep, isShown, resolveRoot } from "./targets.ts";
import { createTourLayer, type TourLayer } from "./tour-layer.ts";

export interface StartOptions {
  /** A replay: it starts whatever the user has seen before, and leaves no trace. */
  force?: boolean;
  /** Nobody asked for the tour: it starts only when it is due. */
  auto?: boolean;
  /** Takes the focus afterwards. */
  trigger?: HTMLElement | null;
  root?: HTMLElement | string | null;
}

export interface ReadyOptions extends Pick<StartOptions, "root"> {
  autoStart?: boolean;
}

interface ActiveTour {
  tour: TourDefinition;
  root: HTMLElement;
  index: number;
  isReplay: boolean;
  trigger: HTMLElement | null;
  previousFocus: Element | null;
  ui: TourLayer;
  follower: ReturnType<typeof followTarget>;
  /** Each ends something that the tour has begun on the page. */
  releases: (() => void)[];
  isAsking: boolean;
}

export class OnboardingController {
  readonly #storage: OnboardingStorage;
  readonly #registry: OnboardingRegistry;
  #active: ActiveTour | null = null;
  #currentScreenId: string | null = null;
  #currentRoot: HTMLElement | null = null;
  /** Grows with every screen that comes or goes: whatever was to start before is void then. */
  #readyToken = 0;

  constructor({ storage, registry }: { storage: OnboardingStorage; registry: OnboardingRegistry }) {
    this.#storage = storage;
    this.#registry = registry;
  }

  hasActiveTour(): boolean {
    return this.#active !== null;
  }

  getActiveScreenId(): string | null {
    return this.#active?.tour.screenId ?? null;
  }

  getCurrentScreenId(): string | null {
    return this.#currentScreenId;
  }

  /**
   * The tour starts when the screen has been drawn, unless another has come or gone by then. It would swallow what is
   * typed: with the focus in a text it waits for the next time that the screen is announced.
   */
  notifyScreenReady(screenId: string, options: ReadyOptions = {}): boolean {
    const id = toText(screenId);
    if (!id) return false;
    const root = resolveRoot(options.root);
    this.#readyToken += 1;
    const token = this.#readyToken;
    if (this.#active && this.getActiveScreenId() !== id) this.close("navigation");
    this.#currentScreenId = id;
    this.#currentRoot = root;
    const startIfCurrent = () => {
      const isInText = document.activeElement?.matches(":read-write");
      if (token === this.#readyToken && !isInText) this.start(id, { auto: true, root });
    };
    if (options.autoStart !== false) requestAnimationFrame(() => requestAnimationFrame(startIfCurrent));
    return true;
  }

  /** Without a screen, whatever is open or about to start ends. */
  leaveScreen(screenId?: string): true {
    const id = toText(screenId);
    this.#readyToken += 1;
    if (!id || this.getActiveScreenId() === id) this.close("navigation");
    if (!id || this.#currentScreenId === id) {
      this.#currentScreenId = null;
      this.#currentRoot = null;
    }
    return true;
  }

  start(screenId: string, options: StartOptions = {}): boolean {
    const tour = this.#registry.get(screenId);
    if (this.#active || !tour) return false;
    const isReplay = options.force === true;
    const { version } = tour;
    if (options.auto === true && !isReplay && !this.#storage.shouldAutoStart(tour.screenId, version)) return false;
    const root = resolveRoot(options.root ?? this.#currentRoot);
    if (!root || !isShown(root)) return false;
    const first = findAvailableStep(tour, root, 0, 1);
    if (!first) {
      announce("unavailable", { screenId: tour.screenId, reason: "missing-target" });
      return false;
    }
    const trigger = options.trigger ?? null;
    this.#active = this.#open({ tour, root, index: first.index, isReplay, trigger });
    this.#show(this.#active, first);
    announce("start", { screenId: tour.screenId, version, replay: isReplay });
    return true;
  }

  #open(begun: Pick<ActiveTour, "tour" | "root" | "index" | "isReplay" | "trigger">): ActiveTour {
    cancelDrag(); // nothing can be dropped under the layer
    const previousFocus = document.activeElement;
    const ui = createTourLayer(begun.tour);
    ui.skip.addEventListener("click", () => this.close("skipped"));
    ui.back.addEventListener("click", () => this.move(-1));
    ui.next.addEventListener("click", () => this.#goOn());
    document.body.append(ui.layer);
    document.body.classList.add("onboarding-open");
    const follower = followTarget({
      root: begun.root,
      ui,
      onMissing: () => this.#giveUpStep(),
      onRootGone: () => this.close("navigation"),
    });
    const releases = [
      follower.end,
      lockScrolling(),
      // Escape would otherwise close the screen below as well.
      openKeyLayer((event) => this.#handleKey(event), { modal: true }),
    ];
    return { ...begun, previousFocus, ui, follower, releases, isAsking: false };
  }

  #show(active: ActiveTour, { index, step }: { index: number; step: TourStep }): void {
    active.index = index;
    active.ui.showStep(index);
    active.follower.show(step);
    void focusLater(() => active.ui.next);
  }

  #goOn(): void {
    const { index, tour } = this.#active ?? {};
    if (tour && index === tour.steps.length - 1) this.close("completed");
    else this.move(1);
  }

  /** False when there is no further step in that direction; forwards, the tour ends there. */
  move(direction: 1 | -1): boolean {
    const active = this.#active;
    if (!active) return false;
    const found = findAvailableStep(active.tour, active.root, active.index + direction, direction);
    if (found) this.#show(active, found);
    else if (direction === 1) this.close("completed");
    return found !== null;
  }

  #giveUpStep(): void {
    const { tour, index = 0 } = this.#active ?? {};
    if (tour?.steps[index]?.optional) this.move(1);
    else this.close("target-missing");
  }

  #handleKey(event: KeyboardEvent): boolean {
    const active = this.#active;
    if (!active) return false;
    const { card, next } = active.ui;
    if (event.key === "Escape") {
      // The AI bridge closes with its tour, which is then still due.
      if (active.tour.screenId.startsWith("ai-bridge.")) return false;
      event.preventDefault();
      if (active.isReplay) this.close("dismissed");
      else void this.#askToSkip(active);
      return true;
    }
    if (event.key !== "Tab") return !card.contains(event.target as Node);
    if (event.shiftKey && !card.contains(document.activeElement)) {
      event.preventDefault();
      next.focus();
    } else {
      keepFocusInside(event, card);
    }
    return true;
  }

  async #askToSkip(active: ActiveTour): Promise<void> {
    active.isAsking = true;
    const isSkipped = await showConfirmDialog({
      title: "Пропустить обучение для этого экрана?",
      message: "Его можно будет пройти позже: кнопка «?» в шапке экрана покажет подсказки снова.",
      confirmLabel: "Пропустить",
      cancelLabel: "Продолжить",
    });
    active.isAsking = false;
    if (isSkipped && this.#active === active) this.close("skipped");
  }

  /** "completed" and "skipped" are remembered; after any other reason the tour is still due. */
  close(reason = "dismissed"): boolean {
    const active = this.#active;
    if (!active) return false;
    this.#active = null;
    const { tour, isReplay, ui } = active;
    const { screenId, version } = tour;
    for (const release of active.releases) release();
    if (!isReplay && (reason === "completed" || reason === "skipped")) {
      this.#storage.setStatus(screenId, version, reason);
    }
    document.body.classList.remove("onboarding-open");
    ui.layer.remove();
    if (active.isAsking) closeQuestion();
    returnFocus(active);
    announce("close", { screenId, version, reason, replay: isReplay });
    return true;
  }
}

/** The screen may draw the button that started the tour anew, also a moment after the tour has closed. */
function returnFocus({ trigger, root, previousFocus }: ActiveTour): void {
  const anchor = trigger?.dataset.onboardingId;
  const copy = () => anchor && root.querySelector(`[data-onboarding-id="${CSS.escape(anchor)}"]`);
  const isGiven = () => [trigger, copy(), previousFocus].some(takesFocus);
  if (!isGiven() && anchor) requestAnimationFrame(isGiven);
}

function takesFocus(element: Element | null | undefined | ""): boolean {
  if (!(element instanceof HTMLElement) || element === document.body) return false;
  element.focus({ preventScroll: true });
  return document.activeElement === element;
}

function announce(event: "start" | "close" | "unavailable", detail: object): void {
  document.dispatchEvent(new CustomEvent(`tamsel:onboarding-${event}`, { detail }));
}
