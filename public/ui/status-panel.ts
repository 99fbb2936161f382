import { createButton } from "./buttons.ts";
import { createDisclosure } from "./disclosure.ts";
import { type Child, element } from "./element.ts";
import { createFacts, createMetrics, type Pairs } from "./facts.ts";
import { icon } from "./icons.ts";

export interface PanelAction {
  label?: string;
  primary?: boolean;
  disabled?: boolean;
  onClick?(event: MouseEvent): void;
}

export interface StatusPanel {
  kind?: string;
  /** In place of the sign that the kind has. */
  glyph?: string;
  eyebrow?: string;
  title?: string;
  headingTag?: "h2" | "h3" | "strong";
  message?: string;
  nextStep?: string;
  facts?: Pairs;
  metrics?: Pairs;
  actions?: PanelAction[];
  technicalMessage?: string;
  technicalCode?: string;
  /** Whatever else the panel holds, at its end. */
  content?: Child[];
  /** -1 lets the program move the focus here. */
  tabIndex?: number;
}

const KINDS: Readonly<Record<string, { glyph: string; tone?: string; isAlert?: boolean }>> = {
  success: { glyph: "✓", tone: "green" },
  warning: { glyph: "!", tone: "amber" },
  error: { glyph: "!", tone: "red", isAlert: true },
  blocked: { glyph: "!", tone: "red", isAlert: true },
  loading: { glyph: "↻" },
};

/** Says what happened, what it means for the data and what to do next. One look for every outcome, refusal and wait. */
export function createStatusPanel(panel: StatusPanel): HTMLElement {
  const kind = panel.kind || "info";
  const { glyph, tone, isAlert = false } = (Object.hasOwn(KINDS, kind) ? KINDS[kind] : undefined) ?? { glyph: "i" };
  const sign = icon(panel.glyph ?? glyph);
  sign.className = "operation-icon";
  const technical = [
    panel.technicalMessage && element("p", { class: "technical" }, panel.technicalMessage),
    panel.technicalCode && element("code", { class: "technical" }, panel.technicalCode),
  ].filter(Boolean);
  const made = element(
    "section",
    {
      class: `panel ai-operation-state is-${kind}`,
      "data-tone": tone,
      role: isAlert ? "alert" : "status",
      "aria-live": isAlert ? "assertive" : "polite",
      "aria-busy": kind === "loading" || null,
    },
    sign,
    panel.eyebrow && element("p", { class: "eyebrow" }, panel.eyebrow),
    element(panel.headingTag ?? "strong", { class: "section-title" }, panel.title || "Состояние операции"),
    panel.message && element("p", { class: "section-text" }, panel.message),
    panel.nextStep &&
      element("p", { class: "section-text next-step" }, element("b", {}, "Что делать дальше"), panel.nextStep),
    panel.facts && createFacts(panel.facts),
    panel.metrics?.length ? createMetrics(panel.metrics) : null,
    createActions(panel.actions),
    technical.length > 0 && createDisclosure("Технические сведения", ...technical),
    ...(panel.content ?? []),
  );
  if (panel.tabIndex !== undefined) made.tabIndex = panel.tabIndex;
  return made;
}

function createActions(actions: PanelAction[] = []): HTMLElement | null {
  const buttons = actions.flatMap(({ label, primary, disabled, onClick }) => {
    if (!label || !onClick) return [];
    const button = createButton(primary ? "button button-primary" : "button", label);
    button.disabled = disabled === true;
    button.addEventListener("click", onClick);
    return [button];
  });
  return buttons.length > 0 ? element("div", { class: "actions" }, ...buttons) : null;
}
