/** The last step: what has become of the data, whether that is certain, and what is safe to do now. */

import { formatDateTime } from "../../ui/date-time.ts";
import { setAttributes } from "../../ui/element.ts";
import { createActionButton } from "../actions.ts";
import type { Notice } from "../notices.ts";
import {
  createActions,
  createProtectionLine,
  createTechnicalDetails,
  createTechnicalMessage,
  createVerdictPanel,
} from "../panels.ts";
import type { AppliedRestore } from "../state.ts";
import { formatReason } from "../texts.ts";

/**
 * Shared by confirmed restores and notices, so both read as the same last step.
 */
const EYEBROW = "Шаг 5 из 5 · Результат";

/**
 * A restore that the server has confirmed; the normal screens may still have to read what it wrote. Of a past one the
 * panel above says what has become of the data since, and what to do.
 */
export function createResultPanel(restore: AppliedRestore, age: "new" | "checking" | "past"): HTMLElement {
  // isConfirmed, not age, chooses the texts, the tone and the buttons. It says whether the screens
  // have reloaded what was written; the data is already replaced in either case.
  const { source, protection, appliedAt, authoritativeReloadComplete: isConfirmed } = restore;
  const copy = nameCopy(source.reason);
  // Facts are split off because a past restore leaves them out, while title and message are spread
  // into the panel unchanged.
  const { facts, ...texts } = isConfirmed ? describeConfirmed(copy) : describeUnconfirmed(copy);
  // An unconfirmed restore offers a single button that only reads, and it is disabled while such a
  // check is running. Leaving or dismissing the result is offered only once the reload is
  // confirmed.
  const actions = isConfirmed
    ? [
        createActionButton("back", "Вернуться на Dashboard", { primary: true }),
        createActionButton("dismiss-success", "Остаться в Recovery Center"),
      ]
    : [createActionButton("reload-authoritative", CHECK_ONLY, { primary: true, disabled: age === "checking" })];
  // For a past restore both the facts and the buttons are left out, while the times, the
  // protection line and the technical details remain.
  const panel = createVerdictPanel(isConfirmed ? "success" : "warning", "recovery-result-summary", {
    eyebrow: EYEBROW,
    ...texts,
    facts: age === "past" ? undefined : facts,
    metrics: [
      ["Завершено:", formatDateTime(appliedAt)],
      ["Копия создана:", formatDateTime(source.createdAt)],
    ],
    content: [
      createProtectionLine(
        "snapshotId" in protection
          ? "Перед заменой создана защитная копия прежнего состояния."
          : "Прежнее повреждённое состояние сохранено для диагностики. Если часть данных уцелела, она осталась в списке копий и может быть новее восстановленной.",
      ),
      age !== "past" && createActions("recovery-result-actions", ...actions),
      createDetails(restore),
    ],
  });
  // Unconfirmed results interrupt a screen reader at once, because restoring again would be the
  // wrong next step.
  if (!isConfirmed) setAttributes(panel, { role: "alert", "aria-live": "assertive" });
  return panel;
}

/** Most copies are named by the moment that they were made at: "До изменения задачи". */
function nameCopy(reason: string | null): string {
  // A name that contains "копия" is used as it is; others are wrapped, so "До изменения задачи"
  // becomes "Копия «До изменения задачи»". The messages go on with "применена" or "уже записана",
  // which need a feminine noun in the nominative before them.
  const name = formatReason(reason);
  return /копия/i.test(name) ? name : `Копия «${name}»`;
}

/**
 * Must stay above NOTICE_ACTIONS, which reads it while the module loads; placed lower, it would
 * throw a ReferenceError. The functions above may use it, since they run later.
 */
const CHECK_ONLY = "Только проверить актуальное состояние";

const describeConfirmed = (copy: string) => ({
  title: "Восстановление завершено и проверено",
  message: `${copy} применена. Quillet перечитал новое состояние и подтвердил, что обычные экраны могут его использовать.`,
  facts: createOutcomeFacts(
    "Данные заменены выбранной копией, сохранены и прошли итоговую проверку.",
    "Вернитесь на Dashboard и продолжайте работу с восстановленными данными. Повторять восстановление не нужно.",
  ),
});

/**
 * Has the same shape as describeConfirmed, so that createResultPanel can take either one apart in
 * the same way.
 */
const describeUnconfirmed = (copy: string) => ({
  title: "Данные изменены — интерфейс нужно обновить",
  message: `${copy} уже записана. Повторное восстановление запрещено, пока Quillet не перечитает актуальное состояние.`,
  facts: createOutcomeFacts(
    "Данные уже заменены, но обычные экраны ещё не подтвердили, что загрузили новое состояние.",
    "Выполните только чтение актуального состояния. Не запускайте восстановление повторно.",
  ),
});

/**
 * Keeps the two labels the same for results and notices. "as const" types the rows as fixed pairs
 * and not as arrays of loose strings.
 */
const createOutcomeFacts = (dataState: string, nextStep: string) =>
  [
    ["Состояние данных", dataState],
    ["Безопасный следующий шаг", nextStep],
  ] as const;

/**
 * Protection holds either a snapshotId or a diagnosticId, and "in" tells the variants apart for
 * the type checker too. The one that doesn't apply is passed as null.
 */
function createDetails(restore: AppliedRestore): HTMLElement {
  const { source, protection } = restore;
  const details = createTechnicalDetails([
    ["Режим восстановления", restore.restoreMode],
    ["Идентификатор источника", source.id],
    ["Тип источника", source.sourceType],
    ["Версия задач", restore.revision],
    ["Следующий номер задачи", restore.nextTaskNumber],
    ["Идентификатор операции", restore.transactionId],
    ["Идентификатор защитной копии", "snapshotId" in protection ? protection.snapshotId : null],
    ["Идентификатор диагностики", "diagnosticId" in protection ? protection.diagnosticId : null],
    ["Ошибка обновления интерфейса", restore.frontendReloadError],
  ]);
  setAttributes(details, { "data-onboarding-id": "recovery-result-technical" });
  return details;
}

/**
 * The Record type demands a label for each action a notice can have, so a new action without one
 * fails the type check.
 */
const NOTICE_ACTIONS: Readonly<Record<NonNullable<Notice["action"]>, string>> = {
  "retry-preview": "Подготовить новое сравнение",
  "reload-authoritative": CHECK_ONLY,
  "wizard-status": "Перейти к состоянию данных",
};

/** A restore that did not begin, or whose outcome nobody knows. */
export function createNoticePanel(notice: Notice): HTMLElement {
  const { tone, outcome, title, message, dataState, nextStep, details, action } = notice;
  // Notices without details get no technical block, and the anchor is set only when the block
  // exists.
  const technical = details ? createTechnicalMessage(details) : null;
  if (technical) setAttributes(technical, { "data-onboarding-id": "recovery-result-technical" });
  const button = action && createActionButton(action, NOTICE_ACTIONS[action], { primary: true });
  // A neutral notice is drawn as loading. The other tones pass no kind at all, which leaves that
  // choice to createVerdictPanel.
  const panel = createVerdictPanel(tone, "recovery-result-summary", {
    ...(tone === "neutral" ? { kind: "loading" } : {}),
    eyebrow: EYEBROW,
    title,
    message,
    facts: createOutcomeFacts(dataState, nextStep),
    content: [button && createActions("recovery-result-actions", button), technical],
  });
  // Puts the outcome on the element, where styles and scripts can tell notices apart without
  // reading their text.
  panel.dataset.outcome = outcome;
  return panel;
}
