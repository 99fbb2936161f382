/** The third step: what a copy would make of the present data, before anything is written. */

import type { RecoveryPreview, RecoveryWarning } from "../../../model/recovery.ts";
import { formatDateTime } from "../../ui/date-time.ts";
import { createDisclosure } from "../../ui/disclosure.ts";
import { element, setAttributes } from "../../ui/element.ts";
import { icon } from "../../ui/icons.ts";
import { createStatusPanel } from "../../ui/status-panel.ts";
import { createActionButton } from "../actions.ts";
import { type ChangeSummary, formatRemoved, getPreviewChangeSummary } from "../change-summary.ts";
import {
  createActions,
  createBadge,
  createPlaceholder,
  createStepHeading,
  createTechnicalDetails,
  createTechnicalMessage,
  TONE_COLORS,
  type Tone,
} from "../panels.ts";
import { findSelectedSource, hasCapability, isRestoreRunning, type RecoveryState } from "../state.ts";
import { formatReason, formatSourceType } from "../texts.ts";
import { createPreparation } from "./preparation.ts";
import { createChanges, createComparison } from "./preview-changes.ts";
import { createPreviewFooter } from "./preview-footer.ts";

/**
 * Frames the step with its heading and the way back to the copies. What the step shows is chosen
 * by createWorkspace alone.
 */
export function createPreviewStep(state: RecoveryState): HTMLElement {
  const workspace = createWorkspace(state);
  setAttributes(workspace, { "data-onboarding-id": "recovery-preview-workspace" });
  // Lets a script move the focus here without making the section a stop for the Tab key.
  workspace.tabIndex = -1;
  return element(
    "section",
    { class: "stack" },
    createStepHeading(
      3,
      { title: "Проверьте будущие изменения", message: "На этом шаге текущие данные ещё не изменены." },
      "wizard-sources",
      "Выбрать другую копию",
    ),
    workspace,
  );
}

/**
 * Picks exactly one view, and the order is the rule. A running restore and a missing capability
 * come first, so a preview still held in the state is not offered then. Loading comes before the
 * error and the old preview, which keeps outdated results from showing while a new comparison is
 * made.
 */
function createWorkspace(state: RecoveryState): HTMLElement {
  const { preview, previewLoading, previewError } = state;
  if (isRestoreRunning(state)) {
    return createPlaceholderPanel(
      "◷",
      "Восстановление уже выполняется",
      "Не запускайте вторую проверку или восстановление. Дождитесь подтверждённого результата текущей операции.",
    );
  }
  if (!hasCapability(state, "recoveryPreview")) {
    return createPlaceholderPanel(
      "◷",
      "Сравнение сейчас недоступно",
      "Quillet не разрешает сравнение в текущем состоянии. Данные не изменялись; вернитесь к предыдущему шагу.",
    );
  }
  if (previewLoading) {
    return createStatusPanel({
      kind: "loading",
      headingTag: "h3",
      title: "Сравниваем копию с текущими данными",
      message: "Идёт только безопасное чтение. До отдельного подтверждения данные не изменяются.",
    });
  }
  if (previewError) return createPreviewError(previewError);
  if (preview) return createPreview(state, preview);
  // Reached with nothing loading, no error and no preview. A copy that is selected all the same is
  // shown as unusable, with the present state, if known, for its technical details.
  const source = findSelectedSource(state);
  if (source) return createUnusableCopy({ source, currentState: state.overview?.currentState });
  return createPlaceholderPanel(
    "↩",
    "Резервная копия не выбрана",
    "Вернитесь к списку копий и выберите действие «Проверить будущие изменения».",
  );
}

const createPlaceholderPanel = (glyph: string, title: string, text: string) =>
  element("section", { class: "panel" }, createPlaceholder(glyph, title, text));

function createPreviewError(error: Error): HTMLElement {
  // An Error may carry an empty message, so || supplies a text for the technical part. The panel's
  // own message stays the same for every failure.
  const message = error.message || "Не удалось проверить выбранную резервную копию.";
  return createStatusPanel({
    kind: "error",
    headingTag: "h3",
    title: "Не удалось подготовить сравнение",
    message: "Текущие данные не изменялись. Можно безопасно повторить только предварительную проверку.",
    content: [
      createActions(null, createActionButton("retry-preview", "Подготовить сравнение ещё раз", { primary: true })),
      createTechnicalMessage(message),
    ],
  });
}

/** What is known of a copy, whether it could be compared or not. */
type KnownCopy = Pick<RecoveryPreview, "source"> & Partial<RecoveryPreview>;

/** A copy that failed its checks is explained without asking the server. */
function createUnusableCopy(copy: KnownCopy): HTMLElement {
  return element(
    "section",
    { class: "panel" },
    createSourceHeader(copy, createBadge("Восстановление недоступно", "warning")),
    createStatusPanel({
      kind: "error",
      headingTag: "h3",
      title: "Эту копию нельзя использовать",
      message:
        "Копия не прошла обязательную проверку. Текущие данные не изменялись, а восстановление остаётся заблокированным.",
    }),
    createDetails(copy),
  );
}

/**
 * Goes from the general to the particular: the copy and its verdict, the choices for an older
 * copy, the counts, the named changes, the warnings, and last the footer with the way on. The
 * preparation is present only when the preview has a legacy part, and it takes the choices made so
 * far from the state.
 */
function createPreview(state: RecoveryState, preview: RecoveryPreview): HTMLElement {
  return element(
    "section",
    { class: "stack" },
    element(
      "div",
      { class: "panel" },
      createSourceHeader(preview, createReadinessBadge(preview)),
      createSafetySummary(preview),
      createDetails(preview),
    ),
    preview.legacy && createPreparation(preview.legacy, state.legacyResolutions),
    createComparison(preview),
    createChanges(preview),
    createWarnings(preview.warnings),
    createPreviewFooter(state, preview),
  );
}

/**
 * Needs only the source, so a full preview and a copy that could not be compared share this
 * header. The caller passes the badge, because the verdict is worked out differently for the two.
 */
function createSourceHeader({ source }: KnownCopy, badge: HTMLElement): HTMLElement {
  const sign = icon("📦");
  sign.className = "operation-icon";
  return element(
    "header",
    { class: "ai-operation-state", "data-onboarding-id": "recovery-preview-source" },
    sign,
    element("p", { class: "eyebrow" }, "Выбранная резервная копия"),
    element("h3", { class: "section-title" }, formatReason(source.reason)),
    element(
      "p",
      { class: "section-text" },
      `${formatDateTime(source.createdAt)} · ${formatSourceType(source.sourceType)}`,
    ),
    badge,
  );
}

/**
 * Availability is tested first; the legacy part matters only when applying is blocked, where it
 * tells a choice left to the user from a plain refusal.
 */
function createReadinessBadge({ apply, legacy }: RecoveryPreview): HTMLElement {
  if (apply.available) return createBadge("Проверка готова", "success");
  return createBadge(legacy?.resolutionsRequired ? "Нужен ваш выбор" : "Восстановление недоступно", "warning");
}

/** That nothing has happened yet, how much would, and what to do next. */
function createSafetySummary(preview: RecoveryPreview): HTMLElement {
  // One summary feeds the counts, the tone, the role and the message, so that they can't
  // contradict each other.
  const changes = getPreviewChangeSummary(preview);
  const { added, changed, total } = changes;
  // Removals outrank everything else: they make the removed count bold, the tone "danger" and the
  // role "alert", even when the restore is ready and has no warnings.
  const losesData = changes.removed > 0;
  const removed = element(losesData ? "b" : "span", {}, `удалится: ${formatRemoved(preview, changes)}`);
  const counts = element("span", {}, `Добавится: ${added} · `, removed, ` · изменится: ${changed}`);
  const isReady = preview.apply.available;
  // Takes the gravest case that applies. With 2 removals it is "danger"; with none but one
  // warning, or a blocked restore, it is "warning"; "success" needs no removals, no warnings and
  // an available restore.
  const tone: Tone = losesData ? "danger" : preview.warnings.length > 0 || !isReady ? "warning" : "success";
  const summary = createStatusPanel({
    glyph: "i",
    headingTag: "h3",
    title: "Текущие данные ещё не изменены",
    message: describeSafety(changes, isReady),
    facts: [
      ["После восстановления", total === 0 ? "Изменений не найдено" : counts],
      [
        "Безопасный следующий шаг",
        isReady
          ? "Проверьте списки изменений и только затем переходите к подтверждению."
          : "Прочитайте видимое ограничение. Не пытайтесь обходить блокировку или повторять восстановление.",
      ],
    ],
  });
  summary.classList.add("preview-summary");
  // Set on the finished panel because role and tone depend on the changes. TONE_COLORS turns the
  // tone into the value that data-tone carries.
  setAttributes(summary, {
    role: losesData ? "alert" : "status",
    "data-tone": TONE_COLORS[tone],
    "data-onboarding-id": "recovery-preview-safety",
  });
  return summary;
}

/**
 * Removals come first, since they need attention whether or not the restore is available. A total
 * of 0 is told next, and readiness matters only for changes that remove nothing.
 */
function describeSafety({ removed, total }: ChangeSummary, isReady: boolean): string {
  if (removed > 0) {
    return "В будущем результате есть удаления. Перед подтверждением внимательно проверьте красные разделы ниже.";
  }
  if (total === 0) return "Выбранная копия не показывает различий в доступных пользовательских данных.";
  return isReady
    ? "Ни одно изменение не будет записано, пока вы не перейдёте к отдельному подтверждению."
    : "Результат можно изучить, но восстановление пока остаётся недоступным.";
}

/**
 * Accepts a KnownCopy, in which only the source is certain; hence the optional chaining on the
 * present state, the target and apply. For an unusable copy the target rows and the checkpoint are
 * passed as undefined.
 */
function createDetails({ source, currentState, target, apply }: KnownCopy): HTMLElement {
  return createTechnicalDetails([
    ["Тип источника", source.sourceType],
    ["Идентификатор источника", source.id],
    ["Код проверки", source.status.code],
    ["Результат проверки", source.status.message],
    ["Подробность проверки", source.validationError?.message],
    ["Текущая версия задач", currentState?.tasks.metrics?.revision],
    ["Версия задач после восстановления", target?.tasks?.revision],
    ["Текущий следующий номер задачи", currentState?.tasks.metrics?.nextTaskNumber],
    ["Следующий номер задачи после восстановления", target?.tasks?.nextTaskNumber],
    ["Требуемая контрольная точка", apply?.requiredCheckpoint],
  ]);
}

/**
 * Gives null for an empty list, so that no alert without content is announced.
 */
function createWarnings(warnings: RecoveryWarning[]): HTMLElement | null {
  if (warnings.length === 0) return null;
  // The text meant for people comes first, with a general sentence when the message is empty. The
  // code goes into a disclosure below it, and without a code there is no disclosure.
  const items = warnings.map(({ code, message }) =>
    element(
      "li",
      { "data-row": code },
      icon("!"),
      element(
        "div",
        {},
        message || "Обнаружено условие, которое нужно проверить.",
        code && createDisclosure("Технический код", element("p", { class: "technical" }, code)),
      ),
    ),
  );
  return element(
    "section",
    { class: "panel section-card", role: "alert", "data-onboarding-id": "recovery-preview-warnings" },
    element("h3", { class: "list-title" }, "Перед подтверждением проверьте предупреждения"),
    element("ul", { class: "marked-list", "data-tone": "amber" }, ...items),
  );
}
