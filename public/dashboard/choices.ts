/** What the user can choose from on the dashboard, in the order in which it is offered, and the words for it. */

import type { LinkType, ProjectStatus } from "../../model/dashboard.ts";

export interface LinkTypeChoice {
  value: string;
  label: string;
  shortLabel: string;
  icon: string;
  description: string;
}

export const LINK_TYPES: readonly (LinkTypeChoice & { value: LinkType })[] = [
  {
    value: "url",
    label: "Сайт / URL",
    shortLabel: "Сайт",
    icon: "🌐",
    description: "Открывает интернет-страницу в новой вкладке браузера.",
  },
  {
    value: "folder",
    label: "Папка",
    shortLabel: "Папка",
    icon: "📁",
    description: "Открывает локальную папку в проводнике Windows.",
  },
  {
    value: "file",
    label: "Файл",
    shortLabel: "Файл",
    icon: "📄",
    description: "Открывает выбранный локальный файл стандартной программой.",
  },
  {
    value: "command",
    label: "Приложение / команда",
    shortLabel: "Приложение",
    icon: "⚡",
    description: "Запускает приложение, .exe-файл или команду вроде notepad.",
  },
];

/** Stored links may have other types than these. */
export function getLinkTypeConfig(type: string): LinkTypeChoice {
  return (
    LINK_TYPES.find((choice) => choice.value === type) ?? {
      value: type,
      label: type,
      shortLabel: type,
      icon: "🔗",
      description: "Пользовательский тип ссылки.",
    }
  );
}

export function getLinkTypeIcon(type: string): string {
  return getLinkTypeConfig(type).icon;
}

export interface ProjectStatusChoice {
  value: ProjectStatus;
  label: string;
  description: string;
  tone: string;
}

const ACTIVE_PROJECT: ProjectStatusChoice = {
  value: "active",
  label: "Активный",
  description: "Основная работа по проекту идёт сейчас.",
  tone: "green",
};

export const PROJECT_STATUSES: readonly ProjectStatusChoice[] = [
  ACTIVE_PROJECT,
  {
    value: "support",
    label: "Поддержка",
    description: "Проект работает и требует периодических изменений.",
    tone: "blue",
  },
  { value: "paused", label: "Пауза", description: "Работа по проекту временно остановлена.", tone: "amber" },
  { value: "idea", label: "Идея", description: "Проект находится на стадии идеи или подготовки.", tone: "purple" },
  { value: "completed", label: "Завершён", description: "Основная работа по проекту закончена.", tone: "gray" },
];

export function getProjectStatusConfig(value: unknown): ProjectStatusChoice {
  return PROJECT_STATUSES.find((choice) => choice.value === value) ?? ACTIVE_PROJECT;
}

/** For cards and workspaces. */
export const BLOCK_ICON_PRESETS: readonly string[] = [
  ...["🌐", "📁", "📄", "⚡", "🧪", "🛠", "📊", "💳"],
  ...["🎨", "🧠", "🚀", "🐱", "🌙", "⭐", "🔗", "💻"],
  ...["🧩", "📦", "📝", "🔒", "☁️", "🖼", "🎮", "📚"],
];
