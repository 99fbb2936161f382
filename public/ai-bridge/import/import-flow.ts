/**
 * The second step of a direction: an assistant's answer is pasted, checked, shown with all that it would change, and only
 * then imported. One flow serves all directions; what differs between them stands in an `ImportKind`.
 */

import { element } from "../../ui/element.ts";
import { focusFirst } from "../../ui/focus-first.ts";
import { keepPlace } from "../../ui/keep-place.ts";
import { createStatusPanel, type StatusPanel } from "../../ui/status-panel.ts";
import { createSteps } from "../../ui/steps.ts";
import type { AiBridgeApiError } from "../api-error.ts";
import type { FlowError } from "../error-texts.ts";
import type { Flow, FlowSurroundings } from "../flow.ts";
import { createRequestController, type FlowStatus, statusFromApiError } from "../flow-state.ts";
import { createAnswerCard } from "./answer-card.ts";
import type { ImportKind } from "./import-kind.ts";
import { describeStatus, type StatusFacts } from "./import-status.ts";
import { createPreviewView, type PreviewView } from "./preview-view.ts";

/** Nothing can be changed any more: only a new beginning leads on. */
const LOCKED: ReadonlySet<FlowStatus> = new Set([
  ...(["applying", "success", "consumed", "failed", "uncertain", "blocked", "expired"] as const),
]);
/** Tours would point at what is about to change. */
const UNSETTLED: ReadonlySet<FlowStatus> = new Set([
  ...([
    "validating",
    "applying",
    "error",
    "blocked",
    "failed",
    "uncertain",
    "expired",
    "consumed",
    "reserved",
  ] as const),
]);

interface CheckedAnswer<Preview> {
  preview: Preview;
  text: string;
  view: PreviewView;
  /** The server takes no more decisions for this preview. */
  isRefused: boolean;
}

export function createImportFlow<Preview, Result>(
  { applies, tours, openRecovery, returnToOverview }: FlowSurroundings,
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
  let outcome: { result: Result; reloadError: Error | null } | null = null;
  /** What the status panel says. */
  let shownWords = "";
  /** Tells the newest file from those before it. */
  let files = 0;

  const steps = createSteps(kind.steps);
  const answer = createAnswerCard(kind.answer, `${tourName}-import`, kind.options, kind.createNotes(), {
    onInput: outdate,
    onFile: (file) => void readFile(file),
    onCheck: () => void check(),
    onClear: clear,
  });
  const statusPlace = element("div", { class: "bridge-place" });
  const previewPlace = element("div", { class: "bridge-place" });
  const screen = element(
    "section",
    { class: "bridge-part", "data-onboarding-id": `${tourName}-import` },
    element(
      "div",
      { "data-onboarding-id": `${tourName}-import-purpose` },
      element(
        "div",
        { class: "visually-hidden" },
        element("p", {}, "Шаг 2 из 2 · Проверка ответа"),
        element("h2", {}, kind.title),
        element("p", {}, kind.text),
      ),
      steps.element,
    ),
    answer.element,
    statusPlace,
    previewPlace,
  );
  if (domain === "cards") screen.dataset.aiBridgeCardsImport = "true";

  const isLocked = () => LOCKED.has(status);
  /** What stands in the field is not what was checked. */
  const isOtherAnswer = () =>
    checked !== null && (answer.getText() !== checked.text || kind.isOtherwiseNow?.(checked.preview) === true);
  const canCheckDecisions = () =>
    kind.checkDecisions !== undefined && Boolean(checked?.view.facts.token) && !checked?.isRefused && !isOtherAnswer();

  async function check(): Promise<void> {
    const text = answer.getText();
    const isSameAnswer = checked !== null && !isOtherAnswer();
    tours.beginOperation("import-preview");
    await adopt(text, (signal) => kind.check(text, isSameAnswer, signal), kind.keepsPreviewOnFailure);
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
    const { generation, signal } = request.begin();
    checked?.view.lastCheck?.reset();
    show("validating");
    const found = await send(signal).catch((failure: AiBridgeApiError) => failure);
    if (!request.finish(generation)) return;
    if (found instanceof Error) {
      if (!keepsPreviewOnFailure) checked = null;
      fail(found);
      return;
    }
    const restorePlace = checked && keepPlace(checked.view.element);
    const view = createPreviewView(kind, found, { onChange: draw, onApply: () => void apply() });
    checked = { preview: found, text, view, isRefused: false };
    show(view.facts.status);
    restorePlace?.(view.element);
    statusPlace.scrollIntoView({ block: "start" });
    focusFirst(view.element.parentElement, ['.issues[data-tone="red"]', `[data-onboarding-id="${tourName}-preview"]`]);
  }

  function fail(failure: AiBridgeApiError, fallback: FlowStatus = "error"): void {
    const next = statusFromApiError(failure, fallback);
    if (checked && (next === "stale" || /_PREVIEW_(TOKEN_NOT_FOUND|INVALID)$/.test(failure.code))) {
      checked.isRefused = true;
    }
    show(next, failure);
    bringStatusIntoView();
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
    bringStatusIntoView();
  }

  /** What was checked is no longer what is wanted. */
  function outdate(): void {
    if (isLocked()) return;
    request.cancel();
    checked?.view.lastCheck?.reset();
    // Without a result there is nothing to outdate: what was wrong with the answer stays in view while it is mended.
    if (checked) show("stale");
    else show(status === "validating" ? "idle" : status, error);
    tours.setReady(getScreenId());
  }

  async function readFile(file: File): Promise<void> {
    files += 1;
    const current = files;
    const { maxFileBytes, fileTooLarge } = kind.answer;
    const problem = file.size > maxFileBytes ? fileTooLarge : "Не удалось прочитать локальный JSON-файл.";
    const text = file.size > maxFileBytes ? null : await file.text().catch(() => null);
    // An import that has begun meanwhile is about the answer that was there.
    if (isLocked() || current !== files) return;
    if (text === null) {
      request.cancel();
      show("error", { message: problem });
      bringStatusIntoView();
      return;
    }
    answer.setText(text);
    error = null;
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
    if (!checked || !(status === "ready" || status === "warning")) return false;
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
    if (UNSETTLED.has(status)) {
      tours.setPending(getScreenId(), { reason: `${kind.applyId}-${status}` });
    } else {
      tours.setReady(getScreenId());
    }
  }

  /** Brings the controls up to date; only the status is ever drawn anew, when it says something else. */
  function draw(): void {
    const isChecking = status === "validating";
    const isApplying = status === "applying";
    const isDisabled = isChecking || isLocked() || answer.getText().trim() === "";
    const label = isChecking ? "Проверяем…" : checked ? "Проверить ответ ещё раз" : "Проверить ответ";
    const leadsByDecisions = canCheckDecisions();
    const leadsFromStatus = checked !== null && !leadsByDecisions;

    answer.update(leadsFromStatus ? null : { label, isDisabled }, {
      isLocked: isLocked(),
      isApplying,
      hasPreview: checked !== null,
    });
    showStatus(
      leadsByDecisions
        ? {
            label: isChecking ? label : "Проверить изменения ещё раз",
            disabled: isChecking || isLocked(),
            onClick: () => void checkDecisions(),
          }
        : leadsFromStatus
          ? { label, disabled: isDisabled, onClick: () => void check() }
          : null,
    );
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
    return isLocked() || (canApplyLater() && checked.view.lastCheck?.hasBegun()) ? 2 : 1;
  }

  const canApplyLater = () => status === "ready" || status === "warning";

  function showStatus(lead: StatusFacts["lead"]): void {
    const panel =
      status === "success" && outcome
        ? describeOutcome(outcome)
        : describeStatus(kind.statusTexts, {
            ...{ status, error, lead, openRecovery, startNewCheck },
            hasPreview: checked !== null && !isOtherAnswer(),
            focusAnswer: answer.focus,
          });
    // The panel is read out whenever it is replaced.
    const words = JSON.stringify([status, panel]);
    if (shownWords === words) return;
    shownWords = words;
    const made = panel && createStatusPanel(panel);
    made?.classList.add(`ai-${kind.applyId}-state`, `is-${status}`);
    if (made && status === "success") made.dataset.onboardingId = `${tourName}-import-success`;
    statusPlace.className = checked && status !== "success" ? "bridge-status" : "bridge-place";
    statusPlace.replaceChildren(...(made ? [made] : []));
  }

  function describeOutcome({ result, reloadError }: NonNullable<typeof outcome>): StatusPanel {
    return {
      kind: "success",
      ...kind.describeResult(result),
      tabIndex: -1,
      actions: [
        { label: "Вернуться к выбору сценария", primary: true, onClick: () => void returnToOverview() },
        { label: "Начать новый импорт", onClick: () => void clear() },
      ],
      content: [
        reloadError &&
          createStatusPanel({
            kind: "warning",
            message: "Изменения уже сохранены. Не запускайте импорт повторно.",
            ...kind.reloadFailure,
            technicalMessage: reloadError.message || "Локальное обновление интерфейса не завершилось.",
          }),
      ],
    };
  }

  /** The button that was pressed is gone or disabled by now. */
  function bringStatusIntoView(): void {
    if (!root) return;
    statusPlace.scrollIntoView({ block: "nearest" });
    focusFirst(statusPlace, ['[tabindex="-1"]', ".actions button:enabled"]);
  }

  draw();
  return {
    mount(newRoot) {
      root = newRoot;
      newRoot.replaceChildren(screen);
      kind.onMount?.();
      // The screen can be opened again, so what had blocked it is over.
      show(status === "blocked" ? settle() : status, status === "blocked" ? null : error);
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

const ignore = () => null;
const toError = (failure: unknown) => (failure instanceof Error ? failure : new Error(String(failure)));
