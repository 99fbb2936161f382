/**
 * The second step of a direction: an assistant's answer is pasted, checked, shown with all that it would change, and only
 * then imported. One flow serves all directions; what differs between them stands in an `ImportKind`.
 */

import { element } from "../../ui/element.ts";
import { focusFirst } from "../../ui/focus-first.ts";
import { keepPlace } from "../../ui/keep-place.ts";
import { createSteps } from "../../ui/steps.ts";
import { askBeforeLeaving } from "../../ui/unsaved-input.ts";
import type { AiBridgeApiError } from "../api-error.ts";
import type { FlowError } from "../error-texts.ts";
import type { Flow, FlowSurroundings } from "../flow.ts";
import { ask, createRequestController, type FlowStatus, statusFromApiError } from "../flow-state.ts";
import { createAnswerCard } from "./answer-card.ts";
import { readAnswerFile } from "./answer-file.ts";
import type { ImportKind } from "./import-kind.ts";
import { describeStatus, type StatusFacts } from "./import-status.ts";
import { describeOutcome, type Outcome } from "./outcome.ts";
import { createPreviewView, type PreviewView } from "./preview-view.ts";
import { createStatusPlace } from "./status-place.ts";

/** Nothing can be changed any more: only a new beginning leads on. */
const LOCKED = /^(applying|success|consumed|failed|uncertain|blocked|expired)$/;
/** Tours would point at what is about to change. */
const UNSETTLED = /^(validating|applying|error|blocked|failed|uncertain|expired|consumed|reserved)$/;

interface CheckedAnswer<Preview> {
  preview: Preview;
  text: string;
  view: PreviewView;
  /** The data have changed since: the answer itself has to be checked again. */
  isOutdated: boolean;
}

export function createImportFlow<Preview extends object, Result>(
  { applies, tours, openRecovery, returnToOverview, prepareRequest }: FlowSurroundings,
  createKind: (onDecision: () => void) => ImportKind<Preview, Result>,
): Flow & { clear(): boolean } {
  const kind = createKind(outdate);
  const { domain } = kind;
  const tourName = `ai-bridge-${domain}`;
  const request = createRequestController();

  let root: HTMLElement | null = null;
  let status: FlowStatus = "idle";
  let error: FlowError | null = null;
  let checked: CheckedAnswer<Preview> | null = null;
  let outcome: Outcome<Result> | null = null;

  const steps = createSteps(kind.steps);
  const answer = createAnswerCard(kind.answer, `${tourName}-import`, kind.options, kind.createNotes(), {
    onInput: outdate,
    onFile: (file) => void readFile(file),
    onCheck: () => void check(),
    onClear: clear,
  });
  const statusPlace = createStatusPlace(kind.applyId, `${tourName}-import-success`);
  const previewPlace = element("div", { class: "bridge-place" });
  const screen = element(
    "section",
    {
      class: "bridge-part",
      "data-onboarding-id": `${tourName}-import`,
      "data-ai-bridge-cards-import": domain === "cards" || null,
    },
    createPurpose(kind, steps.element),
    answer.element,
    statusPlace.element,
    previewPlace,
  );

  const isReady = () => status === "ready" || status === "warning";
  const isLocked = () => LOCKED.test(status);
  /** What stands in the field is not what was checked. */
  const isOtherAnswer = () =>
    checked !== null && (answer.getText() !== checked.text || kind.isOtherwiseNow?.(checked.preview) === true);
  const isAnswerChecked = () => checked !== null && !isOtherAnswer();
  const canCheckDecisions = () =>
    kind.checkDecisions !== undefined && Boolean(checked?.view.facts.token) && !checked?.isOutdated && !isOtherAnswer();

  async function check(): Promise<void> {
    const text = answer.getText();
    tours.beginOperation("import-preview");
    await adopt(text, (signal) => kind.check(text, signal), kind.keepsPreviewOnFailure);
  }

  async function checkDecisions(): Promise<void> {
    if (!checked) return;
    const { preview, text } = checked;
    tours.beginOperation("preview-refresh");
    await adopt(text, (signal) => kind.checkDecisions?.(preview, signal) ?? Promise.resolve(preview), true);
  }

  /** Shows what a check has found, unless something else has happened here meanwhile. */
  async function adopt(
    text: string,
    send: (signal: AbortSignal) => Promise<Preview>,
    keepsPreviewOnFailure: boolean,
  ): Promise<void> {
    checked?.view.lastCheck?.reset();
    show("validating");
    const found = await ask(request, send);
    if (!found) return;
    if (found instanceof Error) {
      if (!keepsPreviewOnFailure) checked = null;
      fail(found);
      return;
    }
    const restorePlace = checked && keepPlace(checked.view.element);
    const view = createPreviewView(kind, found, { onChange: draw, onApply: () => void apply() });
    checked = { preview: found, text, view, isOutdated: false };
    show(view.facts.status);
    restorePlace?.(view.element);
    statusPlace.element.scrollIntoView({ block: "start" });
    if (!focusFirst(previewPlace, ['.issues[data-tone="red"]'])) view.element.focus({ preventScroll: true });
  }

  function fail(failure: AiBridgeApiError, fallback: FlowStatus = "error"): void {
    const next = isPreviewForgotten(failure) ? "stale" : statusFromApiError(failure, fallback);
    if (next === "stale" && checked) checked.isOutdated = true;
    if (next === "error" && failure.uiState && failure.status < 500 && !isAnswerChecked()) kind.formatHelp.open = true;
    show(next, failure);
    if (root) statusPlace.focus();
  }

  async function apply(): Promise<void> {
    const token = checked?.view.facts.token;
    if (!checked || !token || !canApply()) return;
    const { facts, lastCheck } = checked.view;
    tours.beginOperation("apply");
    request.cancel();
    applies.setApplyBusy(kind.applyId, true);
    show("applying");
    const answered = await kind
      .apply({
        previewToken: token,
        expectedPreviewChecksum: facts.checksum,
        confirmApply: true,
        confirmDestructiveChanges: lastCheck?.agreesToLoss() === true,
      })
      .catch((failure: AiBridgeApiError) => failure);
    const result = answered instanceof Error ? null : answered;
    // Where nobody knows whether the import was stored, the page shows at least what is there now.
    const isStored = result !== null || statusFromApiError(answered as AiBridgeApiError, "uncertain") === "uncertain";
    const reloadError = isStored ? await kind.reload(result).then(ignore, toError) : null;
    applies.setApplyBusy(kind.applyId, false);
    if (answered instanceof Error) {
      fail(answered, "uncertain");
      return;
    }
    outcome = { result: answered, reloadError };
    show("success");
    if (root) statusPlace.focus();
  }

  /** What was checked is no longer what is wanted. */
  function outdate(): void {
    if (isLocked()) return;
    request.cancel();
    checked?.view.lastCheck?.reset();
    // What was wrong with the answer stays in view while it is mended.
    if (checked) show("stale");
    else if (status === "error") show(status, error);
    else show("idle");
    if (root) tours.setReady(getScreenId());
  }

  async function readFile(file: File): Promise<void> {
    const { generation } = request.begin();
    const read = await readAnswerFile(file, kind.answer.maxFileBytes);
    // It must not take the place of what was typed meanwhile, nor of an answer that is being checked or imported.
    if (!request.finish(generation)) return;
    if ("problem" in read) {
      show("error", { message: read.problem });
      if (root) statusPlace.focus();
      return;
    }
    answer.setText(read.text);
    if (!checked) show("idle");
    outdate();
  }

  function clear(): boolean {
    if (status === "applying") return false;
    answer.setText("");
    kind.reset();
    startNewCheck();
    answer.focus();
    return true;
  }

  /** Drops the result alone: what was pasted stays. */
  function startNewCheck(): void {
    request.cancel();
    checked = null;
    outcome = null;
    show("idle");
    answer.focusCheck();
  }

  function canApply(): boolean {
    if (!checked || !isReady()) return false;
    const { facts, lastCheck } = checked.view;
    return facts.isApplicable && !isOtherAnswer() && lastCheck?.isComplete() === true;
  }

  function getScreenId(): string {
    return checked ? tours.getPreviewScreenId(domain) : tours.getImportScreenId(domain);
  }

  function show(next: FlowStatus, failure: FlowError | null = null): void {
    status = next;
    error = failure;
    draw();
    if (!root) return;
    if (UNSETTLED.test(status)) {
      tours.setPending(getScreenId(), { reason: `${kind.applyId}-${status}` });
    } else {
      tours.setReady(getScreenId());
    }
  }

  /** Brings the controls up to date; only the status is ever drawn anew, when it says something else. */
  function draw(): void {
    const isChecking = status === "validating";
    const checkAnswer = {
      label: isChecking ? "Проверяем…" : checked ? "Проверить ответ ещё раз" : "Проверить ответ",
      disabled: isChecking || isLocked() || answer.getText().trim() === "",
      onClick: () => void check(),
    };
    const checkChanges = {
      label: isChecking ? "Проверяем…" : "Проверить изменения ещё раз",
      disabled: isChecking || isLocked(),
      onClick: () => void checkDecisions(),
    };
    // Over a checked result the status leads on; one button for the same is enough.
    const lead = checked && (canCheckDecisions() ? checkChanges : checkAnswer);
    answer.update(lead === checkAnswer ? null : checkAnswer, {
      isLocked: isLocked(),
      isApplying: status === "applying",
      hasPreview: checked !== null,
    });
    showStatus(lead);
    if (checked) {
      checked.view.update(status, { isLocked: isLocked(), isOtherAnswer: isOtherAnswer(), canApply: canApply() });
    }
    if (previewPlace.firstElementChild !== (checked?.view.element ?? null)) {
      previewPlace.replaceChildren(...(checked ? [checked.view.element] : []));
    }
    steps.show(getStep());
  }

  function getStep(): number {
    if (status === "success") return kind.steps.length;
    if (!checked) return 0;
    return isLocked() || (isReady() && checked.view.lastCheck?.hasBegun()) ? 2 : 1;
  }

  function showStatus(lead: StatusFacts["lead"]): void {
    const isDone = status === "success";
    const panel =
      isDone && outcome
        ? describeOutcome(kind, outcome, { returnToOverview, clear, checkRest: () => void check() })
        : describeStatus(kind.statusTexts, {
            status,
            error,
            hasPreview: isAnswerChecked(),
            isApplicable: checked?.view.facts.isApplicable === true,
            lead,
            openRecovery,
            startNewCheck,
            prepareRequest() {
              show("idle"); // a new request is the way on for the same answer
              prepareRequest(domain);
            },
            focusAnswer: answer.focus,
          });
    statusPlace.show(status, panel, checked !== null && !isDone);
  }

  draw();
  askBeforeLeaving(() => status !== "success" && answer.getText().trim() !== "");
  return {
    mount(newRoot) {
      root = newRoot;
      newRoot.replaceChildren(screen);
      kind.onMount?.();
      // The screen can be opened again, so what had blocked it is over.
      show(status === "blocked" ? settle() : status, status === "blocked" ? null : error);
      // An import from before still locks the field: what leads on has to be seen.
      if (isLocked()) statusPlace.focus();
      return true;
    },
    suspend() {
      root = null;
      if (status === "applying") return;
      request.cancel();
      if (status === "validating") show(settle());
    },
    clear,
  };

  function settle(): FlowStatus {
    return checked ? "stale" : "idle";
  }
}

/** Whoever can't see the screen's own titles hears what it is for. */
function createPurpose<Preview, Result>(
  { domain, title, text }: ImportKind<Preview, Result>,
  steps: HTMLElement,
): HTMLElement {
  return element(
    "div",
    { "data-onboarding-id": `ai-bridge-${domain}-import-purpose` },
    element(
      "div",
      { class: "visually-hidden" },
      element("p", {}, "Шаг 2 из 2 · Проверка ответа"),
      element("h2", {}, title),
      element("p", {}, text),
    ),
    steps,
  );
}

/** After a restart the server knows no preview any more: nothing is wrong with the answer. */
function isPreviewForgotten({ code }: AiBridgeApiError): boolean {
  return /_PREVIEW_(TOKEN_NOT_FOUND|INVALID)$/.test(code);
}

const ignore = () => null;
const toError = (failure: unknown) => (failure instanceof Error ? failure : new Error(String(failure)));
