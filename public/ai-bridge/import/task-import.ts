import { AI_BRIDGE_IMPORT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { TaskApplyResult, TaskDecision, TaskImportPreview } from "../../../model/ai-bridge/tasks-import.ts";
import { createDisclosure } from "../../ui/disclosure.ts";
import { element } from "../../ui/element.ts";
import type { Flow, FlowSurroundings } from "../flow.ts";
import { normalizeStatus } from "../flow-state.ts";
import { createImportFlow } from "./import-flow.ts";
import type { Figure, ImportKind, PreviewFacts } from "./import-kind.ts";
import { createImportMode } from "./import-mode.ts";
import type { LastCheckTexts } from "./last-check.ts";
import { createFindings } from "./preview-view.ts";
import { createTaskBadge } from "./task-badge.ts";
import { createDuplicates, createTaskList } from "./task-rows.ts";

const CHECK_AGAIN = "Нажмите «Проверить ответ ещё раз»";

export function createTaskImport(around: FlowSurroundings): Flow {
  return createImportFlow<TaskImportPreview, TaskApplyResult>(around, (onDecision) =>
    createTaskImportKind(around, onDecision),
  );
}

function createTaskImportKind(
  { api, taskStore }: FlowSurroundings,
  onDecision: () => void,
): ImportKind<TaskImportPreview, TaskApplyResult> {
  const mode = createImportMode(onDecision);
  const formatHelp = createFormatHelp();
  /** About exactly one text and one way to import it. */
  let decisions: TaskDecision[] = [];
  let decidedOn = "";
  let checked = "";

  function check(jsonText: string, signal: AbortSignal): Promise<TaskImportPreview> {
    const importMode = mode.get();
    checked = importMode + jsonText;
    const taskDecisions = checked === decidedOn ? listDecisions(decisions) : [];
    return api.createTaskImportPreview({ jsonText, importMode, taskDecisions }, { signal });
  }

  return {
    domain: "tasks",
    applyId: "task-import",
    title: "Проверить и импортировать задачи",
    text: "Вставьте полный ответ нейросети. Quillet покажет будущие изменения до того, как вы решите их применить.",
    steps: [
      "Вставьте полный ответ нейросети.",
      "Нажмите «Проверить ответ» и просмотрите изменения.",
      "Подтвердите импорт только после проверки списка.",
    ],
    answer: {
      fieldId: "ai-task-import-response",
      placeholder: "Вставьте сюда полный ответ нейросети для задач…",
      maxFileBytes: AI_BRIDGE_IMPORT_LIMITS.maxJsonTextBytes,
    },
    previewTitle: "Что изменится после импорта",
    previewText: "Это предварительный результат. Текущие задачи пока не изменены.",
    statusTexts: {
      validating: "Quillet проверяет структуру ответа и готовит список будущих изменений. Данные не меняются.",
      ready: "Просмотрите задачи и подтвердите импорт.",
      stale: () => ({
        message: `Ответ, способ импорта или выбор задач изменились. ${CHECK_AGAIN}.`,
        nextStep: `${CHECK_AGAIN}, чтобы получить актуальный результат.`,
      }),
      applying: "Импортируем задачи",
      unchanged: "Задачи не изменены. Quillet остановил сценарий до импорта.",
      repair: "Исправьте отмеченные пункты или выбор задач и проверьте ответ ещё раз.",
    },
    keepsPreviewOnFailure: true,
    options: mode.element,
    isOtherwiseNow: ({ importMode }) => importMode !== mode.get(),
    createNotes: () => [formatHelp],
    formatHelp,

    check,
    judge,
    showPreview(preview) {
      decidedOn = checked;
      decisions = preview.tasks.map(({ sourceIndex, selected, exactDuplicateAcknowledged }) => {
        return { sourceIndex, selected, exactDuplicateAcknowledged };
      });
      const decide = (sourceIndex: number, change: Partial<TaskDecision>) => {
        Object.assign(decisions.find((decided) => decided.sourceIndex === sourceIndex) ?? {}, change);
        onDecision();
      };
      const badge = createTaskBadge();
      return {
        figures: listFigures(preview),
        findings: [
          createFindings("tasks", "Что мешает импорту", preview.errors, "red"),
          createFindings("tasks", "На что обратить внимание", [...preview.warnings, ...listChanges(preview)], "amber"),
          createDuplicates(preview.duplicateFindings, preview.importMode),
        ],
        decisions: [createTaskList(preview.tasks, taskStore.getState().snapshot, decide)],
        footnote: preview.eligibleForApply
          ? "Проверка завершена. Просмотрите список и подтвердите импорт ниже."
          : "Импорт пока недоступен: исправьте ошибки или примите решение по точным совпадениям.",
        lastCheck: describeLastCheck(preview),
        badge: badge.element,
        showStatus: badge.show,
      };
    },

    apply: (request) => api.applyTaskImportPreview(request),
    reload: () => taskStore.reloadAuthoritative(),
    describeResult,
    reloadFailure: {
      title: "Импорт завершён, но список не обновился",
      nextStep: "Вернитесь на Dashboard и откройте задачи заново.",
    },
    reset() {
      mode.set("add");
      decidedOn = "";
    },
  };
}

/** Tasks without a decision are imported, and the server takes only so many decisions. */
function listDecisions(decisions: TaskDecision[]): TaskDecision[] {
  return decisions.filter(({ selected, exactDuplicateAcknowledged }) => !selected || exactDuplicateAcknowledged);
}

function judge(preview: TaskImportPreview): PreviewFacts {
  return {
    status: normalizeStatus(preview.state),
    token: preview.previewToken,
    checksum: preview.previewChecksum,
    expiresAt: preview.previewExpiresAt,
    isApplicable: preview.eligibleForApply,
  };
}

function listFigures({ importMode, summary }: TaskImportPreview): Figure[] {
  return [
    ["Получено", summary.sourceTaskCount],
    ["Выбрано", summary.selectedTaskCount],
    ["Готово к импорту", summary.validSelectedTaskCount],
    ["Задач после импорта", summary.resultingTaskCount],
    ["Веб-ссылок", summary.attachmentUsage.urlAttachmentCount],
    ["Способ", importMode === "replace" ? "Полная замена" : "Добавление", importMode === "replace"],
  ];
}

/** Changed values alone make a warning of a sound answer; what was changed stands in the tasks' rows. */
function listChanges({ tasks }: TaskImportPreview): { message: string }[] {
  const changedCount = tasks.filter(({ normalizedValues }) => normalizedValues.length > 0).length;
  if (changedCount === 0) return [];
  return [
    { message: `Quillet привёл данные к безопасному формату. Таких задач: ${changedCount}, подробности — в них.` },
  ];
}

function describeLastCheck({ importMode, summary: { replaceImpact: impact } }: TaskImportPreview): LastCheckTexts {
  const confirmation = "Я просмотрел список и подтверждаю импорт.";
  if (importMode === "add") {
    return {
      text: "После подтверждения выбранные задачи будут добавлены, а текущие задачи сохранятся.",
      confirmation,
      applyLabel: "Импортировать задачи",
    };
  }
  return {
    text: "После подтверждения текущие задачи будут заменены выбранными задачами из ответа.",
    confirmation,
    applyLabel: "Заменить задачи",
    loss: {
      confirmation: "Я понимаю, что существующие задачи будут полностью заменены.",
      phrase: { text: "ЗАМЕНИТЬ ВСЕ ЗАДАЧИ", label: "Введите фразу подтверждения полной замены задач" },
      ...(impact && { details: createReplaceImpact(impact) }),
    },
  };
}

function createReplaceImpact(impact: NonNullable<TaskImportPreview["summary"]["replaceImpact"]>): HTMLElement {
  const relations = `связи с проектами: ${impact.projectRelationCount}, веб-ссылки: ${impact.urlAttachmentCount}`;
  const rest = `локальные источники: ${impact.localAttachmentCount}, даты: ${impact.dateValueCount}`;
  return element(
    "section",
    { class: "issues", "data-tone": "red" },
    element("h4", {}, "Режим полной замены"),
    element(
      "p",
      {},
      `После подтверждения текущие задачи будут удалены: ${impact.taskCount}. Вместе с ними исчезнут ${relations}, ${rest}.`,
    ),
  );
}

function createFormatHelp(): HTMLDetailsElement {
  const help = createDisclosure(
    "Если ответ не распознаётся",
    element(
      "p",
      { class: "field-hint" },
      "Поддерживается чистый JSON или один внешний блок ```json. Комментарии, завершающие запятые и локальные вложения не поддерживаются.",
    ),
  );
  help.dataset.onboardingId = "ai-bridge-tasks-import-errors";
  return help;
}

function describeResult({ summary, revision }: TaskApplyResult) {
  const keys = summary.createdTaskNumbers.map((number) => `TASK-${number}`);
  return {
    title: "Задачи импортированы",
    message:
      keys.length > 0
        ? `Quillet создал задачи ${keys.join(", ")}. Перед изменением была сохранена защищённая резервная копия.`
        : "Quillet применил проверенные изменения и сохранил защищённую резервную копию.",
    nextStep:
      "Вернитесь к выбору сценария или начните новый импорт. Результат уже применён — повторно подтверждать его не нужно.",
    metrics: [
      ["Создано", keys.length],
      ["Задач теперь", summary.resultingCount],
    ] as const,
    technicalMessage: `Версия данных: ${revision.before} → ${revision.after}.`,
  };
}
