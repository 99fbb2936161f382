/** What can be chosen in the details panel, in the words of the panel. */

import type { AttachmentType, DateField, Priority, ProjectColor } from "../../../model/tasks/state.ts";

export const PRIORITY_DESCRIPTIONS: Readonly<Record<Priority, string>> = {
  low: "Можно выполнить позже",
  normal: "Обычный приоритет",
  high: "Требует повышенного внимания",
  critical: "Критичная задача",
};

export const DATE_CAPTIONS: Readonly<Record<DateField, string>> = {
  startDate: "Start Date",
  dueDate: "Due Date",
  releaseDate: "Release Date",
};

export const PROJECT_COLOR_LABELS: Readonly<Record<ProjectColor, string>> = {
  cyan: "Бирюзовый",
  blue: "Синий",
  purple: "Фиолетовый",
  green: "Зелёный",
  amber: "Янтарный",
  orange: "Оранжевый",
  pink: "Розовый",
  gray: "Серый",
};

export const ATTACHMENTS: Readonly<Record<AttachmentType, { label: string; icon: string }>> = {
  url: { label: "URL", icon: "↗" },
  local_file: { label: "Файл", icon: "📄" },
  local_folder: { label: "Папка", icon: "📁" },
};
