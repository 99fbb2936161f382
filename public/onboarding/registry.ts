/** The guided tours as data: what a definition may leave out, and what it must not. */

import { isPlainObject } from "../../model/json.ts";

/** The side of its target on which a step's card stands. */
const PLACEMENTS = ["auto", "top", "right", "bottom", "left"] as const;
export type Placement = (typeof PLACEMENTS)[number];

/** A selector inside the screen, or what finds the element there. */
export type StepTarget = string | ((root: HTMLElement, document: Document) => Element | null | undefined);

export interface TourStep {
  readonly id: string;
  readonly target: StepTarget;
  readonly title: string;
  readonly text: string;
  readonly placement: Placement;
  /** The step is passed over while its target is not to be seen; any other step ends the tour then. */
  readonly optional: boolean;
  /** Pixels between the target and the frame around it. */
  readonly padding: number;
}

export interface TourDefinition {
  readonly screenId: string;
  /** A higher one shows the tour again to those who know it. */
  readonly version: number;
  readonly steps: readonly TourStep[];
}

/** A tour as it is written down: whatever has a default may be missing. */
export interface TourDraft extends Pick<TourDefinition, "screenId" | "version"> {
  readonly steps: readonly (Pick<TourStep, "target" | "title" | "text"> & Partial<TourStep>)[];
}

export class OnboardingRegistry {
  readonly #tours = new Map<string, TourDefinition>();

  /** A tour of a screen that has one already takes its place. */
  register(definition: TourDraft): TourDefinition {
    const tour = normalizeTour(definition);
    this.#tours.set(tour.screenId, tour);
    return tour;
  }

  get(screenId: string): TourDefinition | null {
    return this.#tours.get(toText(screenId)) ?? null;
  }

  has(screenId: string): boolean {
    return this.#tours.has(toText(screenId));
  }

  unregister(screenId: string): boolean {
    return this.#tours.delete(toText(screenId));
  }

  list(): TourDefinition[] {
    return [...this.#tours.values()];
  }
}

function normalizeTour(definition: unknown): TourDefinition {
  if (!isPlainObject(definition)) throw new Error("Onboarding tour configuration is required.");
  const screenId = toText(definition.screenId);
  if (!screenId) throw new Error("Onboarding tour requires screenId.");
  const version = Number(definition.version);
  if (!isTourVersion(version)) throw new Error(`Onboarding tour ${screenId} requires a positive integer version.`);
  const { steps } = definition;
  if (!Array.isArray(steps) || steps.length === 0) {
    throw new Error(`Onboarding tour ${screenId} requires at least one step.`);
  }
  const normalized = steps.map((step, index) => normalizeStep(step, index + 1));
  return Object.freeze({ screenId, version, steps: Object.freeze(normalized) });
}

/** `position` counts from 1. */
export function normalizeStep(step: unknown, position: number): TourStep {
  if (!isPlainObject(step)) throw new Error(`Onboarding step ${position} must be an object.`);
  const title = toText(step.title);
  const text = toText(step.text);
  if (!title || !text) throw new Error(`Onboarding step ${position} requires title and text.`);
  const { target, placement } = step;
  if (typeof target !== "string" && typeof target !== "function") {
    throw new Error(`Onboarding step ${position} requires a selector or target resolver.`);
  }
  const padding = Number(step.padding);
  return Object.freeze({
    id: toText(step.id) || `step-${position}`,
    target: target as StepTarget,
    title,
    text,
    placement: PLACEMENTS.find((known) => known === placement) ?? "auto",
    optional: step.optional === true,
    padding: Number.isFinite(padding) ? Math.min(Math.max(padding, 4), 24) : 8,
  });
}

export function isTourVersion(version: unknown): version is number {
  return Number.isInteger(version) && Number(version) >= 1;
}

export function toText(value: unknown): string {
  return String(value ?? "").trim();
}
