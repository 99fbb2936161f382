export type WidgetView = "overdue" | "today";

/** The two lists of the widget, in the order of their tabs, and what each says when it is empty. */
export const VIEWS: Readonly<Record<WidgetView, { label: string; emptyTitle: string; emptyText: string }>> = {
  overdue: {
    label: "Просрочено",
    emptyTitle: "Просроченных задач нет",
    emptyText: "Все текущие контрольные сроки соблюдаются.",
  },
  today: {
    label: "Сегодня",
    emptyTitle: "На сегодня задач нет",
    emptyText: "Задачи с сегодняшней датой начала, сроком или датой выпуска здесь не найдены.",
  },
};

export const VIEW_NAMES = Object.keys(VIEWS) as WidgetView[];
