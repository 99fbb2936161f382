/** The fourth step: one last question, then the wait. */

import type { RecoveryPreview } from "../../../model/recovery.ts";
import { createButton } from "../../ui/buttons.ts";
import { createCheckbox } from "../../ui/checkbox.ts";
import { formatDateTime } from "../../ui/date-time.ts";
import { createDialog } from "../../ui/dialog.ts";
import { element, setAttributes } from "../../ui/element.ts";
import { createFacts } from "../../ui/facts.ts";
import { icon } from "../../ui/icons.ts";
import { ask } from "../../ui/question.ts";
import { createStatusPanel } from "../../ui/status-panel.ts";
import { type ChangeSummary, getPreviewChangeSummary, getPreviewSummaryLines } from "../change-summary.ts";
import { createProtectionLine, createTechnicalDetails } from "../panels.ts";
import { formatReason } from "../texts.ts";

/** A restore can't be undone: it begins only when the user has ticked that they know. */
export async function askToRestore(preview: RecoveryPreview): Promise<boolean> {
  // This button goes both into the footer and to the question below; it has to be the same element
  // in both places.
  const cancel = createButton("button", "Вернуться к проверке");
  const confirm = createButton("button button-destroy", "Да, начать восстановление");
  // Matches the checkbox, which starts unticked. Without this line the restore could be started
  // before any consent, because the callback runs only on a change.
  confirm.disabled = true;
  const consent = createCheckbox(
    "Я проверил выбранную копию и понимаю, что после запуска данные начнут заменяться, а повторять операцию до подтверждённого результата нельзя.",
    false,
    (isTicked) => {
      // Works in both directions: taking the tick away locks the button again.
      confirm.disabled = !isTicked;
    },
  );
  // The checkbox helper returns a wrapper, so the marker has to be put on the input inside it.
  consent.querySelector("input")?.setAttribute("data-recovery-confirm-checkbox", "true");
  // The dialog must exist before the next step, which copies its description reference onto the
  // confirm button.
  const dialog = createQuestion(preview, [consent, cancel, confirm]);
  // What the restore does is read out again with the button that begins it.
  setAttributes(confirm, { "aria-describedby": dialog.getAttribute("aria-describedby") });

  // Only the confirm button answers with true. Comparing with true turns any other outcome of the
  // question into a refusal, so the caller gets a plain boolean and a restore never begins by
  // default.
  return (await ask({ dialog, cancel, answers: [[confirm, () => true]] })) === true;
}

/**
 * Builds the dialog without any behaviour of its own: the footer elements arrive ready-made from
 * the caller, which keeps hold of them to wire up the answers. Everything shown is taken from the
 * preview, so the user confirms the very comparison that was passed in.
 */
function createQuestion(preview: RecoveryPreview, footer: HTMLElement[]): HTMLElement {
  const { source, mode, apply } = preview;
  // One mode replaces the settings and keeps the current tasks; every other mode is worded as a
  // full replacement. The title, the text and the reason given for the protective copy all hang on
  // this flag and have to change together.
  const isSettingsOnly = mode === "legacy_config_migration";
  const dialog = createDialog({
    className: "recovery-dialog",
    role: "alertdialog",
    eyebrow: "Шаг 4 из 5 · Последняя проверка",
    title: [isSettingsOnly ? "Восстановить настройки из старой копии?" : "Заменить текущие данные резервной копией?"],
    text: isSettingsOnly
      ? "Quillet заменит настройки выбранной копией и безопасно согласует с ними текущие задачи."
      : "Quillet заменит текущие рабочие пространства, проекты и задачи состоянием из выбранной копии.",
    content: [
      element(
        "div",
        { class: "dialog-content" },
        createCaution(getPreviewChangeSummary(preview)),
        createFacts([
          ["Выбранная копия", `${formatReason(source.reason)} · ${formatDateTime(source.createdAt)}`],
          [
            "Что получится после восстановления",
            element("ul", {}, ...getPreviewSummaryLines(preview).map((line) => element("li", {}, line))),
          ],
        ]),
        createProtectionLine(
          "Перед заменой Quillet создаст защитную копию текущего состояния. Если защитить данные не удастся, восстановление не начнётся.",
        ),
        createTechnicalDetails([
          ["Режим восстановления", mode],
          ["Тип источника", source.sourceType],
          ["Идентификатор источника", source.id],
          ["Контрольная точка", apply.requiredCheckpoint],
          ["Причина защитной копии", isSettingsOnly ? "pre_legacy_config_restore" : "pre_unified_restore"],
        ]),
      ),
    ],
    footer,
  });
  // Set on the finished dialog, so this hook stays the same for both kinds of restore.
  setAttributes(dialog, { "data-onboarding-id": "recovery-confirmation-dialog" });
  return dialog;
}

/**
 * Warns more strongly when the restore would delete something. With 3 removed items the plate is
 * red, has the role of an alert and gains a paragraph naming the 3; with 0 it is amber, a mere
 * status, and that paragraph is left out.
 */
function createCaution({ removed }: ChangeSummary): HTMLElement {
  return element(
    "div",
    { class: "plate", "data-tone": removed > 0 ? "red" : "amber", role: removed > 0 ? "alert" : "status" },
    icon("!"),
    element("h3", {}, "Сейчас данные ещё не изменены"),
    element(
      "p",
      {},
      "После запуска отменить операцию будет нельзя. Дождитесь подтверждённого результата и не запускайте восстановление повторно.",
    ),
    removed > 0 &&
      element(
        "p",
        { class: "plate-loss" },
        `В выбранной копии отсутствует элементов из текущего состояния: ${removed}. Они будут удалены при замене.`,
      ),
  );
}

/** Stands until the outcome is known. It has no controls: there is nothing to do but wait. */
export function createApplyingPanel(): HTMLElement {
  // Shows fixed text only and promises no result, because none is known while the server works. It
  // also tells the user not to start again, since a second restore must not begin before the first
  // has a confirmed outcome.
  const panel = createStatusPanel({
    kind: "loading",
    headingTag: "h2",
    eyebrow: "Шаг 4 из 5 · Восстановление выполняется",
    title: "Дождитесь подтверждённого результата",
    message: "Quillet создаёт защитную копию прежнего состояния, заменяет данные и затем проверяет результат.",
    facts: [
      ["Состояние данных", "Данные могут изменяться прямо сейчас. Итог ещё не подтверждён."],
      ["Что делать", "Не закрывайте Quillet и не запускайте восстановление повторно."],
      ["Когда продолжать", "Только после появления экрана с подтверждённым результатом или безопасной инструкцией."],
    ],
  });
  // An assertive alert makes screen readers announce the wait at once instead of after what they
  // are reading. The amber tone marks it as more than ordinary loading.
  setAttributes(panel, { role: "alert", "aria-live": "assertive", "data-tone": "amber" });
  return panel;
}
