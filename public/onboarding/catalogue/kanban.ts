/*
 * Describes the tour of the task board, which mixes required steps with optional ones: losing the
 * target of a required step ends the tour, while losing that of an optional step sends the
 * controller on to look for a later one.
 */
import type { TourDraft } from "../registry.ts";
import { at } from "./anchor.ts";

/**
 * Only "task-card" and "trash" are optional. If the card at index 4 disappears while it is
 * explained, move(1) searches from index 5, "workflow". The version goes to the storage together
 * with the screenId, both when asking whether the tour is due and when recording its end.
 */
export const kanbanTour: TourDraft = {
  screenId: "kanban.board",
  version: 1,
  steps: [
    {
      id: "back",
      target: at("kanban-back"),
      placement: "right",
      title: "Возврат на Dashboard",
      text: "Кнопка возвращает к карточкам и ссылкам текущего рабочего пространства.",
    },
    {
      id: "create-task",
      target: at("kanban-create-task"),
      placement: "bottom",
      title: "Новая Task",
      text: "Создай задачу и сразу выбери для неё главное: статус, приоритет, проекты и даты.",
    },
    {
      id: "search-filters",
      target: at("kanban-search-filters"),
      placement: "bottom",
      title: "Поиск и фильтры",
      text: "Найди задачу по номеру или тексту либо на время оставь на доске только нужные.",
    },
    {
      id: "columns",
      target: at("kanban-columns"),
      placement: "top",
      title: "Workflow-колонки",
      text: "Колонки — это этапы работы. Перетаскивай задачи между ними и меняй их порядок.",
    },
    {
      id: "task-card",
      target: at("kanban-task-card"),
      placement: "right",
      optional: true,
      title: "Карточка Task",
      text: "Нажми на карточку, чтобы открыть подробности. Меню с действиями и ручка для перетаскивания — на ней же.",
    },
    {
      id: "workflow",
      target: at("kanban-workflow"),
      placement: "bottom",
      title: "Настройки Workflow",
      text: "Здесь настраивают статусы, планирование и поведение доски.",
    },
    {
      id: "trash",
      target: at("kanban-trash"),
      placement: "bottom",
      optional: true,
      title: "Trash",
      text: "Удалённые задачи можно вернуть. Навсегда они удаляются только после отдельного подтверждения.",
    },
    {
      id: "replay",
      target: at("kanban-onboarding-replay"),
      placement: "left",
      title: "Подсказки Kanban",
      text: "Знак вопроса снова покажет подсказки этой доски с первого шага.",
    },
  ],
};
