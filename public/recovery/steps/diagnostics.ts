/*
 * Turns the server's overview into a list of checks and draws each one in the same way. Two
 * functions describe the areas, one for the files and loaded tasks, the other for journals, the
 * write queue and the copies. Every description carries a short status key, which a shared table
 * translates into a badge, an explanation and a tone. The data flow one way, from overview to
 * elements, and nothing is kept between calls.
 */
import { ownMember } from "../../../model/json.ts";
import type { RecoveryOverview } from "../../../model/recovery.ts";
import { formatDateTime } from "../../ui/date-time.ts";
import { createDisclosure } from "../../ui/disclosure.ts";
import { element } from "../../ui/element.ts";
import { createMetrics, type Pairs } from "../../ui/facts.ts";
import { createBadge, type Tone } from "../panels.ts";

/**
 * The common shape between describing an area and drawing it; a new area needs only another object
 * of this kind.
 */
interface Check {
  title: string;
  /**
   * Key into VERDICTS. It may be missing or unknown to the table, and createCheck handles both.
   */
  status: string | undefined;
  /** The server's own words. */
  message: string | null | undefined;
  /**
   * Label and value pairs; a value may be undefined where the server gave no metrics.
   */
  metrics: Pairs;
}

/** Each area that the server has checked, in plain words; its own message waits folded away. */
export function createDiagnostics(overview: RecoveryOverview): HTMLElement {
  // The order here is the order on the screen: files first, then services.
  const areas = [...describeFiles(overview), ...describeServices(overview)];
  return element(
    "section",
    { class: "detail", "aria-label": "Подробная диагностика данных", "data-onboarding-id": "recovery-diagnostics" },
    element("p", { class: "eyebrow" }, "Текущее состояние"),
    element("h3", { class: "list-title" }, "Подробная диагностика"),
    element("p", { class: "field-hint" }, `Проверено: ${formatDateTime(overview.generatedAt)}`),
    element("div", { class: "checks" }, ...areas.map(createCheck)),
  );
}

/**
 * Takes the statuses and messages as the server gave them. Metrics are read with optional access,
 * because the settings or the saved tasks may come without any; the rows then keep their labels
 * and have undefined values.
 */
function describeFiles({ currentState }: RecoveryOverview): Check[] {
  // Saved and loaded tasks are separate areas, so that their revisions can be compared. The loaded
  // ones hold their numbers directly, not under metrics.
  const { config, tasks, runtimeTaskStorage: loaded } = currentState;
  return [
    {
      title: "Настройки и проекты",
      status: config.status,
      message: config.message,
      metrics: [
        ["Рабочие пространства", config.metrics?.workspaceCount],
        ["Проекты", config.metrics?.projectCount],
        ["В архиве", config.metrics?.archivedWorkspaceCount],
      ],
    },
    {
      title: "Сохранённые задачи",
      status: tasks.status,
      message: tasks.message,
      metrics: [
        ["Версия данных", tasks.metrics?.revision],
        ["Задачи", tasks.metrics?.taskCount],
        ["Следующий номер", tasks.metrics?.nextTaskNumber],
      ],
    },
    {
      title: "Задачи, загруженные Quillet",
      status: loaded.status,
      message: loaded.message,
      metrics: [
        ["Загруженная версия", loaded.revision],
        ["Последняя известная версия", loaded.lastKnownRevision],
        ["Последний известный номер", loaded.lastKnownNextTaskNumber],
      ],
    },
  ];
}

/**
 * Unlike the files, these areas have no status of their own in the overview, so one is worked out
 * from counts and running operations. Each key chosen here needs a row in VERDICTS, or the bare
 * key would appear as the badge.
 */
function describeServices({ transactions, dataWriteQueue, recoverySources }: RecoveryOverview): Check[] {
  const { activeOperation, exclusiveOperation, pendingCount } = dataWriteQueue;
  // The worse finding wins. With 1 invalid and 2 pending journals the status is "invalid" and the
  // message speaks of damage only, while the metrics still show both numbers.
  const [journals, journalsMessage] =
    transactions.invalid > 0
      ? ["invalid", "Обнаружены повреждённые служебные записи операций."]
      : transactions.pending > 0
        ? ["pending", "При следующем запуске может потребоваться обязательная проверка."]
        : ["clean", "Незавершённых операций нет."];
  // An exclusive operation is reported before an ordinary write, so when both are present only the
  // exclusive one is named. The pending count is shown in either case.
  const [queue, queueMessage] = exclusiveOperation
    ? ["exclusive", `Защищённая операция: ${exclusiveOperation.type}`]
    : activeOperation
      ? ["busy", `Операция записи: ${activeOperation.type}`]
      : ["idle", "Новых операций записи нет."];
  // A single invalid copy is enough for "attention": 1 out of 10 already changes the badge,
  // however many of the others can be used.
  return [
    {
      title: "Незавершённые операции",
      status: journals,
      message: journalsMessage,
      metrics: [
        ["Всего", transactions.total],
        ["В ожидании", transactions.pending],
        ["Недействительно", transactions.invalid],
      ],
    },
    {
      title: "Безопасность записи",
      status: queue,
      message: queueMessage,
      metrics: [["В ожидании", pendingCount]],
    },
    {
      title: "Резервные копии",
      status: recoverySources.invalid > 0 ? "attention" : "ready",
      message: "Источники не удаляются и проходят повторную проверку перед применением.",
      metrics: [
        ["Всего", recoverySources.total],
        ["Полные копии", recoverySources.unified],
        ["Непригодные", recoverySources.invalid],
      ],
    },
  ];
}

/**
 * The order matters, since createCheck takes the three parts apart by position.
 */
type Verdict = readonly [badge: string, explanation: string, tone: Tone];

/**
 * Holds both the statuses that arrive from the server and those worked out in describeServices.
 * The explanations are general, so they have to fit every area that can have the status.
 */
const VERDICTS: Readonly<Record<string, Verdict>> = {
  ready: ["Можно использовать", "Можно использовать.", "success"],
  healthy: ["В порядке", "Проверка завершена без проблем.", "success"],
  valid: ["Проверено", "Данные прошли проверку.", "success"],
  invalid: ["Есть проблема", "Проверка обнаружила повреждение или несоответствие.", "danger"],
  blocked: ["Работа остановлена", "Эта часть данных сейчас недоступна для безопасной работы.", "danger"],
  pending: ["Не завершено", "Операция не завершена, поэтому итог требует проверки.", "warning"],
  uninitialized: ["Ещё не проверено", "Состояние ещё не подготовлено для проверки.", "warning"],
  unknown: ["Нет результата", "Результат проверки сейчас недоступен.", "warning"],
  clean: ["Нет проблем", "Незавершённых операций не обнаружено.", "success"],
  busy: ["Выполняется запись", "Сейчас выполняется операция записи.", "warning"],
  idle: ["Запись свободна", "Новые операции записи можно выполнять безопасно.", "success"],
  attention: ["Нужна проверка", "Есть элементы, которые нельзя использовать без дополнительной проверки.", "warning"],
  exclusive: ["Защищённая операция", "Выполняется защищённая операция; новый запуск временно заблокирован.", "warning"],
};

function createCheck({ title, status, message, metrics }: Check): HTMLElement {
  // An unlisted status such as "migrating" becomes the badge itself, in a neutral tone, so it is
  // neither hidden nor judged. A missing or empty status reads as no result.
  const [badge, explanation, tone] = ownMember(VERDICTS, status ?? "") ?? [
    status || "Нет результата",
    "Результат проверки сейчас недоступен.",
    "neutral",
  ];
  // The explanation from the table is always visible; the server's message gets a disclosure only
  // if there is one, so none opens onto nothing.
  return element(
    "section",
    { class: "check", "data-row": title },
    element("h4", { class: "check-title" }, title),
    createBadge(badge, tone),
    element("p", { class: "check-text" }, explanation),
    createMetrics(metrics),
    message && createDisclosure("Сообщение проверки", element("p", { class: "technical" }, message)),
  );
}
