/** The first step: what the state of the data is, and what can be done about it. */

import { errorCode } from "../../../model/coded-error.ts";
import { createDisclosure } from "../../ui/disclosure.ts";
import { element, setAttributes } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";
import { createStatusPanel } from "../../ui/status-panel.ts";
import { createActionButton } from "../actions.ts";
import { createActions, createTechnicalMessage, createVerdictPanel } from "../panels.ts";
import {
  canChooseRecoverySource,
  type GateReport,
  hasCapability,
  hasDamage,
  hasProblem,
  isInRecovery,
  isRestoreRunning,
  type RecoveryState,
} from "../state.ts";
import { addCause, formatCapabilityLabel } from "../texts.ts";
import { getRecoveryStatePresentation } from "../verdict.ts";
import { createDiagnostics } from "./diagnostics.ts";

/**
 * Derives the whole step from the state passed in and changes none of it, so it has to be built
 * again whenever the state changes. The way back to the normal screens is offered only outside
 * recovery, as those screens are closed otherwise. Details wait until an overview has been read.
 */
export function createStateStep(state: RecoveryState): HTMLElement {
  const { tone, icon: glyph, title, message, dataState, nextStep } = getRecoveryStatePresentation(state);
  return createVerdictPanel(tone, "recovery-state-summary", {
    glyph,
    eyebrow: "Шаг 1 из 5 · Состояние данных",
    title,
    message,
    facts: [
      ["Изменились ли данные", dataState],
      ["Что делать дальше", nextStep],
    ],
    content: [
      createActions(
        null,
        createNextButton(state),
        !isInRecovery(state) && createActionButton("back", "Вернуться в Quillet"),
      ),
      state.overview && createDetails(state),
    ],
  });
}

/**
 * Offers exactly one next step. Choosing a copy needs a usable one and no loading or restore under
 * way; in every other case the button checks the state again.
 */
function createNextButton(state: RecoveryState): HTMLElement {
  if (canChooseRecoverySource(state)) {
    // Where the data are sound and a start is enough, an older copy would only cost the newest of them.
    const primary = hasDamage(state) || !hasProblem(state);
    // Choosing a copy is emphasised when a file is damaged, or when nothing is wrong and the user
    // came of their own accord. With sound files and one pending transaction, hasDamage is false
    // and hasProblem is true, so the button is still there but not primary.
    return createActionButton("wizard-sources", "Выбрать резервную копию", { primary });
  }
  // Locked while a check or a restore is running, so that neither is joined by a second check. If
  // there is merely no usable copy, it stays enabled.
  return createActionButton("refresh", state.loading ? "Проверяем состояние…" : "Проверить ещё раз", {
    primary: true,
    disabled: state.loading || isRestoreRunning(state),
  });
}

function createDetails(state: RecoveryState): HTMLElement {
  // The mandatory part needs the gate's report as well as the flag, since all it shows comes from
  // that report. Diagnostics follow the gate's capability; before the gate has reported,
  // hasCapability answers true and they are shown.
  const details = createDisclosure(
    "Технические сведения",
    state.mandatory && state.runtime && createMandatoryState(state.runtime, isRestoreRunning(state)),
    state.overview && hasCapability(state, "diagnostics")
      ? createDiagnostics(state.overview)
      : element("p", { class: "field-hint" }, "Подробная диагностика недоступна в текущем состоянии."),
  );
  setAttributes(details, { "data-onboarding-id": "recovery-diagnostics" });
  return details;
}

/** Why nothing but the center can be used. */
function createMandatoryState(runtime: GateReport, isRunning: boolean): HTMLElement {
  const { primaryState, blockingIssues, degradedCapabilities } = runtime;
  // A running restore takes precedence over the general explanation, because then the right advice
  // is to wait and not to look for a cause.
  const [title, text] = isRunning
    ? [
        "Выполняется восстановление",
        "Не запускайте вторую проверку или восстановление. Интерфейс обновится после завершения текущей операции.",
      ]
    : [
        "Обычные экраны временно недоступны",
        "Quillet приостановил обычную работу, потому что не может подтвердить безопасное состояние данных. Recovery Center остаётся доступен для проверки.",
      ];
  // An issue without a message still gets a line of its own, so the number of lines equals the
  // number of blocking issues.
  const issues = blockingIssues.map(({ message }) =>
    element("li", {}, icon("!"), message || "Обязательная проверка сообщила о блокирующем состоянии."),
  );
  // The state code always comes first, with a fallback when it is empty. Issues without a code are
  // skipped here: two issues of which one has a code give two lines in all.
  const codes = [
    `Код состояния: ${primaryState || "recovery_only"}`,
    ...blockingIssues.flatMap(({ code }) => (code ? [`Код причины: ${code}`] : [])),
  ];
  // Headings and lists are added only when they have entries, so an empty report leaves no bare
  // heading behind.
  return element(
    "section",
    { class: "detail", "data-onboarding-id": "recovery-mandatory", "data-row": "mandatory" },
    element("p", { class: "eyebrow" }, "Обязательный режим восстановления"),
    element("h3", { class: "list-title" }, title),
    element("p", { class: "section-text" }, text),
    issues.length > 0 && element("h4", { class: "field-label" }, "Что заблокировало обычную работу"),
    issues.length > 0 && element("ul", { class: "marked-list", "data-tone": "red" }, ...issues),
    degradedCapabilities.length > 0 &&
      element(
        "p",
        { class: "field-hint" },
        `Сейчас ограничено: ${degradedCapabilities.map(formatCapabilityLabel).join(", ")}`,
      ),
    createTechnicalMessage(...codes),
  );
}

/** Stands in place of every step until the data have been read, and again when that fails. */
export function createLoadPanel(loadError: Error | null): HTMLElement {
  // No error means that the answer is still awaited, not that loading has succeeded; the caller
  // replaces this panel once there is data.
  if (!loadError) {
    return createStatusPanel({
      kind: "loading",
      headingTag: "h2",
      title: "Проверяем состояние данных",
      message: "Quillet читает текущее состояние и список резервных копий. На этом этапе данные не изменяются.",
    });
  }
  // The error's code goes into the plain message and its own text into the technical part. Trying
  // again is the only action, as no step can be built without data.
  return createStatusPanel({
    kind: "error",
    headingTag: "h2",
    title: "Не удалось открыть Recovery Center",
    message: addCause("Проверка не завершилась. Эта попытка не изменяла данные.", [errorCode(loadError)]),
    content: [
      createActions(null, createActionButton("refresh", "Повторить безопасную проверку", { primary: true })),
      createTechnicalMessage(loadError.message || "Не удалось загрузить данные Recovery Center."),
    ],
  });
}
