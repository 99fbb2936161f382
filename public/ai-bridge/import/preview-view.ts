import { createDisclosure } from "../../ui/disclosure.ts";
import { type Child, element } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";
import type { FlowStatus } from "../flow-state.ts";
import { createIssues, type Issue } from "../issues.ts";
import { createPreviewMetadata } from "../preview-metadata.ts";
import type { Figure, ImportKind, PreviewFacts } from "./import-kind.ts";
import { createLastCheck, type LastCheck } from "./last-check.ts";

export interface PreviewView {
  element: HTMLElement;
  facts: PreviewFacts;
  /** Null when there is nothing to import. */
  lastCheck: LastCheck | null;
  update(status: FlowStatus, state: { isLocked: boolean; isOtherAnswer: boolean; canApply: boolean }): void;
}

/** All that an answer would change, and the user's last word on it. */
export function createPreviewView<Preview, Result>(
  kind: ImportKind<Preview, Result>,
  preview: Preview,
  handlers: { onChange(): void; onApply(): void },
): PreviewView {
  const tourName = `ai-bridge-${kind.domain}-preview`;
  const facts = kind.judge(preview);
  const parts = kind.showPreview(preview);
  const lastCheck = facts.token ? createLastCheck(parts.lastCheck, tourName, handlers) : null;
  if (kind.domain === "cards") lastCheck?.applyButton.setAttribute("data-ai-cards-import-apply", "true");

  const overview = element(
    "div",
    { class: "panel section-card" },
    element(
      "div",
      { class: "section-heading" },
      element(
        "div",
        {},
        element("h3", { class: "section-title" }, kind.previewTitle),
        element("p", { class: "section-text" }, kind.previewText),
        ...(parts.remarks ?? []).map((remark) => remark && element("p", { class: "section-text" }, remark)),
      ),
      parts.badge,
    ),
    createFigures(parts.figures, `${tourName}-summary`),
    ...parts.findings,
    createValidity(facts, `${tourName}-validity`),
  );
  const lists = parts.decisions.filter((list) => list !== null);
  const decisions = element(
    "fieldset",
    {},
    lists.length > 0 && element("div", { class: "panel rows", "data-onboarding-id": `${tourName}-body` }, ...lists),
  );
  const footnote = parts.footnote ? element("p", { class: "section-text" }, parts.footnote) : null;
  const footer = element(
    "div",
    { class: "panel section-card", "data-onboarding-id": `${tourName}-footer` },
    footnote,
    lastCheck?.element,
  );
  const view = element(
    "section",
    { class: "bridge-part", "data-onboarding-id": tourName },
    overview,
    decisions,
    (footnote || lastCheck) && footer,
  );
  view.tabIndex = -1;

  return {
    element: view,
    facts,
    lastCheck,
    update(status, { isLocked, isOtherAnswer, canApply }) {
      const isApplying = status === "applying";
      // Once nothing can be decided any more, what was decided lies folded under its title.
      const isOver = isLocked && !isApplying;
      if (isOver && !overview.hidden) {
        for (const list of view.querySelectorAll("details.import-list")) list.removeAttribute("open");
      }
      overview.hidden = isOver;
      overview.classList.toggle("is-outdated", status === "stale" || isOtherAnswer);
      footer.hidden = isOver;
      if (footnote) footnote.hidden = lastCheck !== null && (status === "stale" || isOtherAnswer);
      decisions.disabled = isLocked || isOtherAnswer;
      lastCheck?.update({ canApply, isLocked, isApplying });
      parts.showStatus?.(status);
    },
  };
}

function createFigures(figures: Figure[], tourId: string): HTMLElement {
  return element(
    "div",
    { "data-onboarding-id": tourId },
    element("h4", { class: "visually-hidden" }, "Коротко об изменениях"),
    element(
      "dl",
      { class: "figures" },
      ...figures.map(([label, value, isLoss]) =>
        element(
          "div",
          {},
          element("dt", {}, label),
          element("dd", { class: isLoss ? "loss" : null }, String(value ?? 0)),
        ),
      ),
    ),
  );
}

function createValidity({ checksum, expiresAt }: PreviewFacts, tourId: string): HTMLElement {
  const validity = createDisclosure(
    "Срок действия и технические данные",
    createPreviewMetadata({ checksum, expiresAt }),
  );
  validity.dataset.onboardingId = tourId;
  return validity;
}

/** Problems, which the program leads the user to, or remarks. Tours know them by the direction. */
export function createFindings(
  domain: string,
  title: string,
  issues: readonly Issue[],
  tone: "amber" | "red",
): HTMLElement | null {
  const findings = createIssues(title, issues, tone);
  if (!findings) return null;
  findings.dataset.onboardingId = `ai-bridge-${domain}-preview-${tone === "red" ? "errors" : "warnings"}`;
  findings.tabIndex = -1;
  return findings;
}

/** What the user decides about, under a title that it can be folded away behind. */
export function createDecisionList(title: string, tourId: string, ...content: Child[]): HTMLElement {
  const list = element(
    "details",
    { class: "group import-list", "data-onboarding-id": tourId },
    element("summary", {}, icon("⌄"), element("h3", {}, title)),
    ...content,
  );
  list.open = true;
  return list;
}
