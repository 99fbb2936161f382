/** What the steps of the center are made of, beside the pieces that all screens share. */

import { createDisclosure } from "../ui/disclosure.ts";
import { type Child, element, setAttributes } from "../ui/element.ts";
import { createTechnicalFacts, type Pairs } from "../ui/facts.ts";
import { icon } from "../ui/icons.ts";
import { createStatusPanel, type StatusPanel } from "../ui/status-panel.ts";
import { createActionButton, type RecoveryAction } from "./actions.ts";

export type Tone = "success" | "warning" | "danger" | "neutral";

export const TONE_COLORS: Readonly<Record<Tone, string | null>> = {
  success: "green",
  warning: "amber",
  danger: "red",
  neutral: null,
};

const KINDS: Readonly<Record<Tone, string>> = {
  success: "success",
  warning: "warning",
  danger: "error",
  neutral: "info",
};

/** A verdict or an outcome: read out as a whole, and able to take the focus. */
export function createVerdictPanel(tone: Tone, anchor: string, panel: StatusPanel): HTMLElement {
  const made = createStatusPanel({ kind: KINDS[tone], headingTag: "h2", tabIndex: -1, ...panel });
  setAttributes(made, { "aria-atomic": true, "data-onboarding-id": anchor });
  return made;
}

export function createBadge(label: string, tone: Tone = "neutral"): HTMLElement {
  return element("span", { class: "badge", "data-tone": TONE_COLORS[tone] }, label);
}

/** Codes and identifiers for support, folded away; only those that there are. */
export function createTechnicalDetails(pairs: Pairs, title = "Технические сведения"): HTMLDetailsElement {
  return createDisclosure(title, createTechnicalFacts(pairs.filter(([, value]) => (value ?? "") !== "")));
}

/** The same for what the program says in sentences of its own. */
export const createTechnicalMessage = (...messages: string[]): HTMLDetailsElement =>
  createDisclosure("Технические сведения", ...messages.map((text) => element("p", { class: "technical" }, text)));

/** What a part of a step is about. */
export const createIntroduction = (tag: "h3" | "h4", title: string, text: string): HTMLElement =>
  element("div", {}, element(tag, { class: "list-title" }, title), element("p", { class: "section-text" }, text));

export function createActions(anchor: string | null, ...buttons: Child[]): HTMLElement {
  return element("div", { class: "actions", "data-onboarding-id": anchor }, ...buttons);
}

/** What keeps the old state safe reads like a promise, not like a detail. */
export function createProtectionLine(text: string): HTMLElement {
  return element("p", { class: "protection", "data-tone": "green" }, icon("✓"), text);
}

/** Where the user is, and the way back. */
export function createStepHeading(
  step: number,
  texts: { title: string; message: string; anchor?: string },
  backAction: RecoveryAction,
  backLabel: string,
): HTMLElement {
  const heading = element(
    "header",
    { class: "section-heading", "data-onboarding-id": texts.anchor },
    element(
      "div",
      {},
      element("p", { class: "eyebrow" }, `Шаг ${step} из 5`),
      element("h2", { class: "section-title" }, texts.title),
      element("p", { class: "section-text" }, texts.message),
    ),
    createActionButton(backAction, [icon("←"), ` ${backLabel}`]),
  );
  heading.tabIndex = -1;
  return heading;
}

/** In place of what can't be shown. */
export function createPlaceholder(glyph: string, title: string, text: string, ...content: Child[]): HTMLElement {
  const sign = icon(glyph);
  sign.className = "round-icon";
  return element(
    "div",
    { class: "empty-state" },
    sign,
    element("p", { class: "empty-state-title" }, title),
    element("p", { class: "empty-state-text" }, text),
    ...content,
  );
}
