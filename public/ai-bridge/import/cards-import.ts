import type { CardsApplyResult, CardsImportPreview } from "../../../model/ai-bridge/cards-import.ts";
import { AI_BRIDGE_CARDS_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import { createDisclosure } from "../../ui/disclosure.ts";
import { element } from "../../ui/element.ts";
import type { Flow, FlowSurroundings } from "../flow.ts";
import { normalizeStatus } from "../flow-state.ts";
import { createCardsCheck } from "./cards-check.ts";
import { createImportFlow } from "./import-flow.ts";
import type { Figure, ImportKind, PreviewFacts } from "./import-kind.ts";
import { CHECK_DECISIONS } from "./import-status.ts";
import type { LastCheckTexts } from "./last-check.ts";
import { createLifecycle } from "./lifecycle.ts";
import { createPlacements, listRowIssues } from "./placements.ts";
import { createFindings } from "./preview-view.ts";

const { maxIncludedCards, maxJsonTextBytes } = AI_BRIDGE_CARDS_IMPORT_LIMITS;
const IN_TURNS = `За один раз импортируется не больше ${maxIncludedCards} карточек, остальные — сразу после них.`;

export function createCardsImport(around: FlowSurroundings): Flow & { clear(): boolean } {
  return createImportFlow<CardsImportPreview, CardsApplyResult>(around, (onDecision) =>
    createCardsImportKind(around, onDecision),
  );
}

function createCardsImportKind(
  around: FlowSurroundings,
  onDecision: () => void,
): ImportKind<CardsImportPreview, CardsApplyResult> {
  const { api, reloadAuthoritativeAfterCardsApply } = around;
  const checks = createCardsCheck(around);
  const formatHelp = createNote(
    "Если ответ не распознаётся",
    "Используйте полный ответ с данными карточек. Quillet принимает JSON и безопасные веб-ссылки, но не локальные пути и вложения.",
  );
  return {
    domain: "cards",
    applyId: "cards-import",
    title: "Проверить и импортировать карточки",
    text: "Вставьте полный ответ нейросети. Quillet покажет будущие карточки, ссылки и места до применения.",
    steps: [
      "Вставьте полный ответ нейросети.",
      "Проверьте карточки, ссылки и выбранные места.",
      "Подтвердите импорт только после просмотра результата.",
    ],
    answer: {
      fieldId: "ai-cards-import-response",
      placeholder: "Вставьте сюда полный ответ нейросети для карточек…",
      maxFileBytes: maxJsonTextBytes,
    },
    previewTitle: "Что изменится на главном экране",
    previewText: "Это предварительный результат. Карточки, ссылки и задачи пока не изменены.",
    statusTexts: {
      validating: "Quillet проверяет карточки, ссылки и свободные места. Данные не меняются.",
      ready: "Просмотрите карточки, места и подтверждения перед импортом.",
      stale: (lead) => ({
        message: `Ответ или решения изменились. Нажмите «${lead}».`,
        nextStep: lead === "Проверить изменения ещё раз" ? CHECK_DECISIONS : "После новой проверки выберите места.",
      }),
      applying: "Импортируем карточки",
      unchanged: "Карточки и ссылки не изменены. Quillet остановил сценарий до импорта.",
      repair: "Исправьте отмеченные пункты, места или подтверждения и проверьте изменения ещё раз.",
    },
    keepsPreviewOnFailure: false,
    createNotes: () => [
      checks.contextNote.element,
      formatHelp,
      createNote(
        "Как Quillet защищает изменения",
        "До подтверждения данные не меняются. Перед импортом Quillet повторно проверит актуальное состояние и создаст защищённую резервную копию.",
        "ai-bridge-cards-import-safety",
      ),
    ],
    formatHelp,
    onMount: () => void checks.contextNote.refresh(),

    check: checks.check,
    checkDecisions: checks.checkDecisions,
    judge,
    showPreview(preview) {
      const { mappings, projects } = checks.show(preview);
      const inRows = new Set(listRowIssues(preview).map((issue) => JSON.stringify(issue)));
      const isElsewhere = (issue: object) => !inRows.has(JSON.stringify(issue));
      return {
        figures: listFigures(preview),
        remarks: [checks.describeImported(), checks.countRest() > maxIncludedCards ? IN_TURNS : ""],
        findings: [
          createFindings("cards", "Блокирующие ошибки", preview.errors.filter(isElsewhere), "red"),
          createFindings("cards", "Предупреждения", preview.warnings.filter(isElsewhere), "amber"),
        ],
        decisions: [
          createPlacements(preview, mappings, checks.isImported, onDecision),
          createLifecycle(preview.lifecycle, projects, onDecision),
        ],
        lastCheck: describeLastCheck(preview),
      };
    },

    async apply(request) {
      const result = await api.applyCardsImportPreview(request);
      checks.finish();
      return result;
    },
    countRest: checks.countRest,
    reload: (result) => reloadAuthoritativeAfterCardsApply(result ?? { reload: { dashboard: true, tasks: true } }),
    describeResult,
    reloadFailure: {
      title: "Импорт завершён, но экран не обновился",
      nextStep: "Вернитесь на Dashboard и откройте главный экран заново.",
    },
    reset: checks.reset,
  };
}

function judge(preview: CardsImportPreview): PreviewFacts {
  return {
    status: normalizeStatus(preview.state),
    token: preview.previewToken,
    checksum: preview.checksums.previewChecksum,
    expiresAt: preview.previewExpiresAt,
    isApplicable: preview.readyForStage7B,
  };
}

function listFigures({ summary }: CardsImportPreview): Figure[] {
  return [
    ["Получено карточек", summary.proposalCardCount],
    ["Веб-ссылок", summary.proposalLinkCount],
    ["Выбрано", summary.includedProposalCount],
    ["Без места", summary.unmappedProposalCount],
    ["С заменой", summary.destructiveOperationCount, summary.destructiveOperationCount > 0],
  ];
}

function describeLastCheck({ summary, mappings }: CardsImportPreview): LastCheckTexts {
  // Who has agreed to a replacement that turns out to be none is asked all the same: the server wants to know it.
  const isReplacing =
    summary.destructiveOperationCount > 0 ||
    mappings.some(({ included, acknowledgements }) => included && acknowledgements.destructiveReplace);
  return {
    text: isReplacing
      ? "После подтверждения выбранные карточки будут импортированы, а содержимое отмеченных мест — заменено."
      : "После подтверждения выбранные карточки и ссылки появятся на главном экране.",
    confirmation: "Я просмотрел карточки, места и подтверждаю импорт.",
    applyLabel: "Импортировать карточки",
    ...(isReplacing && {
      loss: { confirmation: "Я понимаю, что прежнее содержимое выбранных мест будет заменено." },
    }),
  };
}

function createNote(title: string, text: string, tourId?: string): HTMLDetailsElement {
  const note = createDisclosure(title, element("p", { class: "field-hint" }, text));
  if (tourId) note.dataset.onboardingId = tourId;
  return note;
}

function describeResult({ summary, revision }: CardsApplyResult) {
  const projects = `Проекты: +${summary.projectsAppeared} / −${summary.projectsDisappeared}`;
  const tasks = `Задачи: переподключено ${summary.tasksReattached}, отсоединено ${summary.tasksUnlinked}, заменено ${summary.tasksReplaced}`;
  return {
    title: "Карточки и ссылки импортированы",
    message: "Quillet обновил главный экран и заранее сохранил защищённую резервную копию.",
    nextStep:
      "Вернитесь к выбору сценария или начните новый импорт. Этот результат уже применён — повторять его не нужно.",
    metrics: [
      ["Карточек обновлено", summary.cardsUpdated],
      ["Мест затронуто", summary.affectedSlotCount],
      ["Ссылок добавлено", summary.linksAdded],
      ["Ссылок удалено", summary.linksRemoved],
    ] as const,
    technicalMessage: `Рабочих пространств: ${summary.affectedWorkspaceCount}. ${projects}. ${tasks}. Версия ${revision.before} → ${revision.after}.`,
  };
}
