/*
 * Describes the tours for the AI Bridge start screen and for the two screens where a request is
 * put together, one for tasks and one for cards. Both request tours open with two required steps
 * that point at the same anchors, go on with optional steps for whichever view is drawn, and end
 * with the pair that stepsToRequest builds. The controller takes the steps in array order and
 * tells the tours apart by screenId, not by their anchors, so sharing an anchor between them is
 * harmless to the lookup. Changing a shared anchor in the markup means changing it in both tours.
 */
import type { TourDraft } from "../registry.ts";
import { at } from "./anchor.ts";

/**
 * Builds the closing steps of a request tour from the anchor prefix of its composer:
 * "ai-bridge-task-prompt" gives the targets "ai-bridge-task-prompt-generate" and
 * "ai-bridge-task-prompt-result". The prefix has to match the markup exactly, and it is "task" in
 * one tour but "cards" in the other. Spread in last, the pair takes indexes 5 and 6 of the tasks
 * tour and 6 and 7 of the cards tour, so "result" is the step on which the next button completes
 * the tour. The step ids are the same for both callers, so a tour can include this pair only once
 * without repeating ids.
 */
const stepsToRequest = (composer: string): TourDraft["steps"] => [
  {
    id: "generate",
    target: at(`${composer}-generate`),
    placement: "top",
    optional: true,
    title: "Подготовьте готовый запрос",
    text: "Текст составляется на этом компьютере. Скопируйте его нейросети, а её ответ верните на шаге импорта.",
  },
  {
    id: "result",
    target: at(`${composer}-result`),
    placement: "top",
    optional: true,
    title: "Готовый запрос — это ещё не импорт",
    text: "Скопируйте запрос, отправьте его и вернитесь с полным ответом. Сообщение под кнопками подтвердит копирование или подскажет, как скопировать вручную.",
  },
];

/**
 * The overview, and the way to a request. That way has two views, the choice of data and the settings, which never stand
 * on the screen together: their steps are optional, so that each view shows its own.
 */
export const aiBridgeTours: readonly TourDraft[] = [
  {
    screenId: "ai-bridge.overview",
    version: 2,
    steps: [
      {
        id: "purpose",
        target: at("ai-bridge-purpose"),
        placement: "bottom",
        title: "Запрос и импорт в одном месте",
        text: "AI Bridge готовит запрос, проверяет ответ нейросети и добавляет результат, когда вы его подтвердите.",
      },
      {
        id: "manual-cycle",
        target: at("ai-bridge-manual-cycle"),
        placement: "top",
        title: "Четыре понятных шага",
        text: "Quillet готовит запрос, вы задаёте его нейросети, вставляете её ответ и проверяете импорт.",
      },
      {
        id: "tasks",
        target: at("ai-bridge-overview-tasks"),
        placement: "right",
        title: "Задачи",
        text: "Начните здесь, если нужны новые задачи. Их можно добавить к текущим или заменить ими весь список.",
      },
      {
        id: "cards",
        target: at("ai-bridge-overview-cards"),
        placement: "left",
        title: "Карточки и ссылки",
        text: "Начните здесь, если нужны карточки для Dashboard и публичные веб-ссылки в них.",
      },
      {
        id: "replay",
        target: at("ai-bridge-onboarding-replay"),
        placement: "left",
        title: "Подсказки текущего шага",
        text: "Знак вопроса снова покажет подсказки того экрана AI Bridge, который открыт.",
      },
    ],
  },
  {
    screenId: "ai-bridge.tasks.prompt",
    version: 3,
    steps: [
      {
        id: "flow",
        target: at("ai-bridge-current-flow"),
        placement: "bottom",
        title: "Сначала подготовьте запрос",
        text: "Quillet поможет выбрать данные и описать задачи. Отправите запрос вы сами.",
      },
      {
        id: "safe-context",
        target: at("ai-bridge-context-safety"),
        placement: "bottom",
        title: "Основные правила уже учтены",
        text: "Статусы, приоритеты и поля дат добавятся сами. Вам остаётся выбрать, какие из существующих данных передать.",
      },
      {
        id: "selection",
        target: at("ai-bridge-context-selection"),
        placement: "top",
        optional: true,
        title: "Выберите полезный контекст",
        text: "Отметьте только те задачи и проекты, которые помогут нейросети.",
      },
      {
        id: "build-context",
        target: at("ai-bridge-context-build"),
        placement: "top",
        optional: true,
        title: "Перейдите к настройкам запроса",
        text: "Quillet проверит выбранные данные и покажет следующий шаг. Задачи и настройки останутся прежними.",
      },
      {
        id: "settings",
        target: at("ai-bridge-task-prompt-settings"),
        placement: "top",
        optional: true,
        title: "Опишите нужный результат",
        text: "Укажите цель, число задач и подробность. Редкие параметры — в дополнительных настройках.",
      },
      ...stepsToRequest("ai-bridge-task-prompt"),
    ],
  },
  {
    screenId: "ai-bridge.cards.prompt",
    version: 3,
    steps: [
      {
        id: "flow",
        target: at("ai-bridge-current-flow"),
        placement: "bottom",
        title: "Сначала подготовьте запрос",
        text: "Quillet поможет выбрать данные и описать карточки и ссылки. Отправите запрос вы сами.",
      },
      {
        id: "safe-context",
        target: at("ai-bridge-context-safety"),
        placement: "bottom",
        title: "Основные правила уже учтены",
        text: "Правила для карточек и веб-ссылок добавятся сами, а пути на вашем компьютере — никогда. Остальные данные выбираете вы.",
      },
      {
        id: "selection",
        target: at("ai-bridge-context-selection"),
        placement: "top",
        optional: true,
        title: "Выберите полезные данные",
        text: "Сначала рабочее пространство, затем карточки и ссылки. Связанные задачи — в дополнительном разделе.",
      },
      {
        id: "local-context",
        target: at("ai-bridge-cards-local-context"),
        placement: "top",
        optional: true,
        title: "Дополнительные сведения необязательны",
        text: "Обычно хватает основных настроек. От выбранного файла или папки передаются только тип и название, но не путь.",
      },
      {
        id: "build-context",
        target: at("ai-bridge-context-build"),
        placement: "top",
        optional: true,
        title: "Перейдите к настройкам запроса",
        text: "Quillet проверит выбранные данные и покажет следующий шаг. Карточки, ссылки и задачи останутся прежними.",
      },
      {
        id: "settings",
        target: at("ai-bridge-cards-prompt-settings"),
        placement: "top",
        optional: true,
        title: "Опишите желаемый результат",
        text: "Укажите цель и число карточек. Пределы для ссылок и видов изменений — в дополнительных настройках.",
      },
      ...stepsToRequest("ai-bridge-cards-prompt"),
    ],
  },
];
