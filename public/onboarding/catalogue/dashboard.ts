/*
 * Describes the tour of the main screen as one piece of data: the controller looks it up by its
 * screenId, shows the steps in array order and finds each element through the marker that at turns
 * into a selector.
 */
import type { TourDraft } from "../registry.ts";
import { at } from "./anchor.ts";

/**
 * No step is optional, so each of the eight anchors has to be on the screen when its turn comes.
 * If the target of "edit", say, is reported missing, the tour closes as "target-missing"; nothing
 * is stored and it stays due. On a first run Escape asks before skipping.
 */
export const dashboardTour: TourDraft = {
  screenId: "dashboard",
  version: 2,
  steps: [
    {
      id: "workspace",
      target: at("dashboard-workspace"),
      placement: "bottom",
      title: "Рабочий экран",
      text: "Здесь ты переключаешь рабочие пространства. У каждого свои карточки проектов и быстрые ссылки.",
    },
    {
      id: "cards",
      target: at("dashboard-cards"),
      placement: "top",
      title: "Карточки проектов и коллекций",
      text: "Карточка собирает вместе сайты, папки, файлы и приложения, которые нужны в этом пространстве.",
    },
    {
      id: "tasks-widget",
      target: at("dashboard-tasks-widget"),
      placement: "top",
      title: "Tamsel Tasks",
      text: "Виджет показывает Task на сегодня и просроченные Task и открывает полную Kanban-доску.",
    },
    {
      id: "ai-bridge",
      target: at("dashboard-ai-bridge"),
      placement: "bottom",
      title: "AI Bridge",
      text: "Здесь готовят запрос для нейросети и проверяют её ответ. Копируешь и вставляешь их ты: напрямую программа с нейросетью не связана.",
    },
    {
      id: "appearance",
      target: at("dashboard-appearance"),
      placement: "bottom",
      title: "Тема",
      text: "Луна включает тёмную тему, солнце — светлую.",
    },
    {
      id: "edit",
      target: at("dashboard-edit"),
      placement: "bottom",
      title: "Редактирования",
      text: "В этом режиме меняют рабочие пространства, карточки и ссылки. Переставляют их за ручку: мышью или стрелками.",
    },
    {
      id: "recovery",
      target: at("dashboard-recovery"),
      placement: "bottom",
      title: "Recovery Center",
      text: "Проверяет данные на этом компьютере и при необходимости безопасно возвращает их из резервной копии.",
    },
    {
      id: "replay",
      target: at("dashboard-onboarding-replay"),
      placement: "left",
      title: "Подсказки экрана",
      text: "Знак вопроса снова покажет подсказки — только того экрана, который открыт.",
    },
  ],
};
