/**
 * The second step of a request: the user says what is wanted, and gets a text for any assistant. One composer serves all
 * directions; what differs between them stands in a `PromptKind`.
 */

import type { ContextPreviewRequest } from "../../../model/ai-bridge/context.ts";
import type { PromptRequest, PromptResult } from "../../../model/ai-bridge/prompts.ts";
import type { ContextPreview } from "../../../model/ai-bridge/safe-context.ts";
import type { AiBridgeDomain } from "../../../model/ai-bridge/vocabulary.ts";
import { isPlainObject } from "../../../model/json.ts";
import { createButton } from "../../ui/buttons.ts";
import { createDisclosure } from "../../ui/disclosure.ts";
import { element } from "../../ui/element.ts";
import { askBeforeLeaving } from "../../ui/unsaved-input.ts";
import { whileBusy } from "../../ui/while-busy.ts";
import type { AiBridgeApiError } from "../api-error.ts";
import type { FlowSurroundings } from "../flow.ts";
import { ask, createRequestController } from "../flow-state.ts";
import type { AiBridgeApi } from "../requests.ts";
import { createPromptResult, type ResultTexts } from "./result.ts";
import { createPromptStatus, type PromptStatus } from "./status.ts";

export interface PromptForm<Settings> {
  basic: HTMLElement[];
  /** Waits under "Дополнительные настройки". */
  advanced: HTMLElement[];
  /** Enough is said for a request. */
  isComplete(): boolean;
  read(): Settings;
}

/** What the user has typed goes on with other data; all else begins anew. */
export interface TypedTexts {
  goal: string;
  additionalGuidance: string;
}

const NO_TEXTS: TypedTexts = { goal: "", additionalGuidance: "" };

export interface PromptKind<Preview extends ContextPreview, Settings extends TypedTexts, Result extends PromptResult> {
  domain: AiBridgeDomain;
  /** Begins the names that tours know the parts by. */
  tourName: string;
  title: string;
  text: string;
  /** What a request leaves as it is. */
  promise: string;
  loadingTitle: string;
  resultTexts: ResultTexts<Result>;
  createForm(preview: Preview, texts: TypedTexts, onChange: () => void): PromptForm<Settings>;
  generate(api: AiBridgeApi, request: PromptRequest<Settings>, options: { signal: AbortSignal }): Promise<Result>;
  onGenerated?(result: Result): void;
  onReset?(): void;
}

/** What the first step hands over. */
export interface ComposerContext {
  contextRequest: ContextPreviewRequest;
  preview: ContextPreview;
}

export interface PromptComposer {
  mount(root: HTMLElement, context: ComposerContext): void;
  /** Forgets everything but what the user has typed. */
  invalidateContext(): void;
  /** Lets the user go on here. */
  focus(): void;
}

export type ComposerSurroundings = Pick<FlowSurroundings, "api" | "tours" | "openRecovery">;

/** After these the same context is refused again and again. */
const CONTEXT_REFUSALS = /^AI_BRIDGE_CONTEXT_(STALE|CHECKSUM_MISMATCH)$|_NOT_FOUND/;

export function createPromptComposer<
  Preview extends ContextPreview,
  Settings extends TypedTexts,
  Result extends PromptResult,
>(kind: PromptKind<Preview, Settings, Result>, { api, tours, openRecovery }: ComposerSurroundings): PromptComposer {
  const screenId = tours.getPromptScreenId(kind.domain);
  const request = createRequestController();
  let context: ComposerContext | null = null;
  let form: PromptForm<Settings> | null = null;
  let texts = NO_TEXTS;
  let status: PromptStatus = "idle";
  let error: AiBridgeApiError | null = null;
  let result: ReturnType<typeof createPromptResult> | null = null;
  /** The user has said what is wanted, and no request was made with it yet. */
  let isWaiting = false;

  const heading = element(
    "div",
    {},
    element("p", { class: "eyebrow" }, "Шаг 2 из 2 · Настройка запроса"),
    element("h3", { class: "section-title" }, kind.title),
    element("p", { class: "section-text" }, kind.text),
  );
  const basic = element("div", { class: "bridge-part", "data-onboarding-id": `${kind.tourName}-settings` });
  const advanced = element("div", { class: "bridge-part" });
  const statusPlace = element("div", { class: "bridge-place" });
  const generateButton = createButton("button");
  generateButton.addEventListener("click", () => void whileBusy(generateButton, generate));
  const resetButton = createButton("button", "Сбросить настройки");
  resetButton.addEventListener("click", reset);
  const advancedSection = createDisclosure("Дополнительные настройки", advanced);
  const composer = element(
    "section",
    { class: "panel section-card", "data-onboarding-id": kind.tourName },
    heading,
    basic,
    advancedSection,
    element(
      "footer",
      { class: "actions", "data-onboarding-id": `${kind.tourName}-generate` },
      generateButton,
      resetButton,
      element("p", { class: "field-hint" }, kind.promise),
    ),
    statusPlace, // below the buttons, which stay where they are while it comes and goes
  );
  const resultPlace = element("div", { class: "bridge-place" });

  async function generate(): Promise<void> {
    if (!context || !form || showFault()) return;
    const { contextRequest, preview } = context;
    tours.beginOperation("prompt-generation");
    result?.acknowledge(false);
    show("loading");
    const payload = { contextRequest, expectedContextChecksum: preview.contextChecksum, settings: form.read() };
    const answer = await ask(request, (signal) => kind.generate(api, payload, { signal }));
    if (!answer) return;
    if (answer instanceof Error) {
      show(judgeFailure(answer), answer);
      statusPlace.scrollIntoView({ block: "nearest" });
      leadTo(findRefusedField(answer));
      return;
    }
    isWaiting = false;
    kind.onGenerated?.(answer);
    result = createPromptResult(kind.resultTexts, answer, `${kind.tourName}-result`, syncControls);
    resultPlace.replaceChildren(result.element);
    show(answer.softLimitExceeded || answer.warnings.length > 0 ? "warning" : "ready");
    result.bringIntoView();
  }

  /** Leads to what has to be mended first. */
  function showFault(): boolean {
    return leadTo(composer.querySelector('[aria-invalid="true"]'));
  }

  function findRefusedField({ details }: AiBridgeApiError): HTMLElement | null {
    const name = isPlainObject(details) ? String(details.field) : "";
    return composer.querySelector(`[name="${CSS.escape(name)}"]`);
  }

  function leadTo(field: HTMLElement | null): boolean {
    if (field && advanced.contains(field)) advancedSection.open = true;
    field?.focus();
    return field !== null;
  }

  /** What a request is being made from, or was made from, is no longer what is set. */
  function onSettingsChange(): void {
    isWaiting = form?.isComplete() === true;
    request.cancel();
    result?.acknowledge(false);
    show(result ? "stale" : "idle");
  }

  function reset(): void {
    isWaiting = false;
    texts = NO_TEXTS;
    kind.onReset?.();
    startOver();
  }

  function startOver(): void {
    if (!context) return;
    request.cancel();
    result = null;
    resultPlace.replaceChildren();
    form = kind.createForm(context.preview as Preview, texts, onSettingsChange);
    basic.replaceChildren(...form.basic);
    advanced.replaceChildren(...form.advanced);
    advancedSection.open = false;
    show("idle");
  }

  function show(next: PromptStatus, failure: AiBridgeApiError | null = null): void {
    if (next !== status || failure !== error) {
      const panel = createPromptStatus(next, failure, {
        loadingTitle: kind.loadingTitle,
        openRecovery,
      });
      statusPlace.replaceChildren(...(panel ? [panel] : []));
    }
    status = next;
    error = failure;
    syncControls();
    const isSettled = status !== "loading" && !failure;
    if (isSettled) tours.setReady(screenId);
    else tours.setPending(screenId, { reason: `${kind.tourName.replace("ai-bridge-", "")}-${status}` });
  }

  function syncControls(): void {
    const hasUsableResult = status === "ready" || status === "warning";
    const isRefused = status === "stale" && error !== null;
    result?.update(status, isRefused);
    generateButton.disabled = status === "blocked" || !form?.isComplete();
    generateButton.textContent =
      status === "loading" ? "Готовим…" : result ? "Подготовить заново" : "Подготовить запрос";
    // Nor does it lead on when the data are refused: the status offers newer ones.
    generateButton.classList.toggle("button-primary", !hasUsableResult && !isRefused);
  }

  askBeforeLeaving(() => isWaiting);
  return {
    mount(root, given) {
      const isKnown = form && context?.preview.contextChecksum === given.preview.contextChecksum;
      context = given;
      root.replaceChildren(composer, resultPlace);
      if (!isKnown) startOver();
    },
    invalidateContext() {
      request.cancel();
      if (form) {
        const { goal, additionalGuidance } = form.read();
        texts = { goal, additionalGuidance };
      }
      context = null;
      form = null;
      result = null;
    },
    focus() {
      composer.scrollIntoView({ block: "start" });
      basic.querySelector("textarea")?.focus({ preventScroll: true });
    },
  };
}

function judgeFailure(failure: AiBridgeApiError): PromptStatus {
  if (failure.isRecoveryGateBlocked) return "blocked";
  return CONTEXT_REFUSALS.test(failure.code) ? "stale" : "error";
}
