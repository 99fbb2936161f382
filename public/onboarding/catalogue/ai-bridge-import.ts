/*
 * Supplies the tour steps for bringing in an answer and for looking over its changes, once for
 * tasks and once for cards, as plain data that the catalogue spreads into TOURS. The controller
 * finds a tour by its screenId and walks the steps in array order, so their order here is the
 * order the user meets. A target either names one marked element or, through inPreview, also
 * demands that the preview has no hidden direct child. The import tours consist of required steps
 * and the preview tours of optional ones, which decides whether a vanished target closes the tour
 * or moves it on.
 */
import type { TourDraft } from "../registry.ts";
import { at } from "./anchor.ts";

/**
 * What an answer would change. Once it is imported, a part of this is hidden and the rest is history: the steps about it
 * are optional, so that only the one about the outcome is left.
 */
const inPreview = (domain: "tasks" | "cards", part = "") =>
  `${at(`ai-bridge-${domain}-preview`)}:not(:has(> [hidden])) ${part && at(`ai-bridge-${domain}-preview-${part}`)}`;

/**
 * Each screen has its own tour and its own remembered status: announcing the preview while the
 * import tour runs closes that tour as "navigation", which is not stored. Both ids must keep the
 * "ai-bridge." prefix, because the controller tests for it and leaves Escape unhandled instead of
 * asking whether to skip. In the preview, steps 0, 1 and 4 use inPreview, while the others need
 * only their own marker. Once a direct child of the preview is hidden, those three selectors match
 * nothing. If step 4 is showing when its target is reported missing, move(1) searches on from step
 * 5.
 */
export const tasksImportTours: readonly TourDraft[] = [
  {
    screenId: "ai-bridge.tasks.import",
    version: 3,
    steps: [
      {
        id: "purpose",
        target: at("ai-bridge-tasks-import-purpose"),
        placement: "bottom",
        title: "Верните ответ нейросети",
        text: "Вставьте её ответ целиком. Сначала вы увидите изменения, и без подтверждения ничего не применится.",
      },
      {
        id: "json",
        target: at("ai-bridge-tasks-import-json"),
        placement: "top",
        title: "Вставьте полный ответ",
        text: "Скопируйте сюда весь ответ или выберите файл, в котором он сохранён.",
      },
      {
        id: "mode",
        target: at("ai-bridge-tasks-import-mode"),
        placement: "bottom",
        title: "Добавить или заменить",
        text: "При добавлении текущие задачи остаются. Замена удалит их, но только после отдельного подтверждения.",
      },
      {
        id: "check",
        target: at("ai-bridge-tasks-import-check"),
        placement: "top",
        title: "Сначала проверьте ответ",
        text: "Quillet проверит задачи, поищет возможные дубликаты и покажет список изменений. Данные пока не меняются.",
      },
      {
        id: "errors",
        target: at("ai-bridge-tasks-import-errors"),
        placement: "top",
        title: "Ошибка всегда содержит следующий шаг",
        text: "Сообщение скажет, изменились ли данные, что исправить и когда нужен Recovery Center. Технические подробности свёрнуты.",
      },
    ],
  },
  {
    screenId: "ai-bridge.tasks.preview",
    version: 3,
    steps: [
      {
        id: "preview",
        target: inPreview("tasks"),
        placement: "top",
        optional: true,
        title: "Задачи пока не изменены",
        text: "Это будущий результат импорта. Можно вернуться и поправить ответ или способ импорта.",
      },
      {
        id: "summary",
        target: inPreview("tasks", "summary"),
        placement: "top",
        optional: true,
        title: "Проверьте итоговый объём",
        text: "Сколько задач получено, сколько выбрано и сколько их будет после импорта.",
      },
      {
        id: "issues",
        target: at("ai-bridge-tasks-preview-errors"),
        placement: "top",
        optional: true,
        title: "Критические ошибки блокируют применение",
        text: "Исправьте ответ или свои решения и запустите проверку ещё раз.",
      },
      {
        id: "duplicates",
        target: at("ai-bridge-tasks-preview-duplicates"),
        placement: "top",
        optional: true,
        title: "Проверьте возможные дубликаты",
        text: "Здесь отмечены похожие и полные совпадения. Оставьте выбранными только те задачи, которые действительно нужны.",
      },
      {
        id: "items",
        target: inPreview("tasks", "items"),
        placement: "top",
        optional: true,
        title: "Просмотрите задачи",
        text: "Раскройте задачу, чтобы увидеть предупреждения к ней. Технические данные свёрнуты.",
      },
      {
        id: "validity",
        target: at("ai-bridge-tasks-preview-validity"),
        placement: "top",
        optional: true,
        title: "Проверка должна быть свежей",
        text: "Срок действия и технические данные — в этом разделе. После каждого изменения нужна новая проверка.",
      },
      {
        id: "confirmation",
        target: at("ai-bridge-tasks-preview-confirmation"),
        placement: "top",
        optional: true,
        title: "Импорт запускаете только вы",
        text: "Просмотрите результат, отметьте подтверждение и нажмите кнопку импорта. Сначала сохранится защитная копия.",
      },
      {
        id: "success",
        target: at("ai-bridge-tasks-import-success"),
        placement: "top",
        optional: true,
        title: "Импорт завершён",
        text: "Здесь — число задач и безопасный следующий шаг. Применённый результат повторно не применяется.",
      },
    ],
  },
];

/**
 * Here steps 0, 1, 2 and 4 of the preview depend on inPreview. For "mapping" the selector reads
 * [data-onboarding-id="ai-bridge-cards-preview"]:not(:has(> [hidden])) followed by
 * [data-onboarding-id="ai-bridge-cards-preview-mapping"], so the part must lie inside the preview
 * element. The optional flag also changes how a tour is remembered. If the target of "success",
 * index 7, goes missing, move(1) looks from 8, finds nothing and closes as "completed", which is
 * stored unless it is a replay. A missing target in the import tour, whose steps are required,
 * closes as "target-missing" and leaves the tour due.
 */
export const cardsImportTours: readonly TourDraft[] = [
  {
    screenId: "ai-bridge.cards.import",
    version: 3,
    steps: [
      {
        id: "purpose",
        target: at("ai-bridge-cards-import-purpose"),
        placement: "bottom",
        title: "Импорт начинается с проверки",
        text: "Вставленный ответ не меняет Dashboard. Сначала Quillet проверит карточки, ссылки и свободные места.",
      },
      {
        id: "json",
        target: at("ai-bridge-cards-import-json"),
        placement: "top",
        title: "Вставьте полный ответ",
        text: "Скопируйте сюда весь ответ или выберите файл, в котором он сохранён.",
      },
      {
        id: "check",
        target: at("ai-bridge-cards-import-check"),
        placement: "top",
        title: "Проверьте ответ",
        text: "Вы увидите карточки, веб-ссылки и места на Dashboard. Данные при этом не меняются.",
      },
      {
        id: "safety",
        target: at("ai-bridge-cards-import-safety"),
        placement: "top",
        title: "Состояние всегда объясняет следующий шаг",
        text: "До импорта можно поправить ответ или вернуться. После ошибки экран скажет, изменились ли данные и что делать дальше.",
      },
    ],
  },
  {
    screenId: "ai-bridge.cards.preview",
    version: 3,
    steps: [
      {
        id: "preview",
        target: inPreview("cards"),
        placement: "top",
        optional: true,
        title: "Главный экран пока не изменён",
        text: "Это будущие карточки, ссылки и связи с задачами. Любое решение можно изменить до импорта.",
      },
      {
        id: "summary",
        target: inPreview("cards", "summary"),
        placement: "top",
        optional: true,
        title: "Оцените объём изменений",
        text: "Сколько карточек получено и выбрано, сколько в них веб-ссылок, сколько карточек без места и сколько замен.",
      },
      {
        id: "mapping",
        target: inPreview("cards", "mapping"),
        placement: "top",
        optional: true,
        title: "Каждая карточка получает место",
        text: "Выберите пространство и место для каждой новой или изменённой карточки.",
      },
      {
        id: "issues",
        target: at("ai-bridge-cards-preview-errors"),
        placement: "top",
        optional: true,
        title: "Конфликты нужно решить",
        text: "Занятое место, неверная ссылка или другое критическое несовпадение не пустят к импорту до новой проверки.",
      },
      {
        id: "lifecycle",
        target: inPreview("cards", "lifecycle"),
        placement: "top",
        optional: true,
        title: "Проверьте связи с задачами",
        text: "Если проект исчезает или заменяется, выберите, что станет с его связями в задачах.",
      },
      {
        id: "validity",
        target: at("ai-bridge-cards-preview-validity"),
        placement: "top",
        optional: true,
        title: "Проверка должна быть свежей",
        text: "Срок действия и технические данные — в этом разделе. После изменений нужна новая проверка.",
      },
      {
        id: "confirmation",
        target: at("ai-bridge-cards-preview-confirmation"),
        placement: "top",
        optional: true,
        title: "Импорт запускаете только вы",
        text: "Подтвердите просмотренный результат. Сначала сохранится защитная копия.",
      },
      {
        id: "success",
        target: at("ai-bridge-cards-import-success"),
        placement: "top",
        optional: true,
        title: "Импорт завершён",
        text: "Здесь — изменённые карточки, места и ссылки и безопасный следующий шаг. Применённый результат повторно не применяется.",
      },
    ],
  },
];
