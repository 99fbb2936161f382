import type { LinkType } from "../../../model/dashboard.ts";

export interface LinkTypeChoice {
  value: LinkType;
  label: string;
  icon: string;
  /** What the link leads to. */
  description: string;
  valueLabel: string;
  placeholder: string;
  hint: string;
  /** The button that opens the system's own window; web addresses have no use for it. */
  pick?: string;
}

/** The types that a link can have, in the order in which they are offered, with the words of the link's form. */
export const LINK_TYPES: readonly [LinkTypeChoice, ...LinkTypeChoice[]] = [
  {
    value: "url",
    label: "Сайт",
    icon: "🌐",
    description: "Страница в браузере",
    valueLabel: "Адрес сайта",
    placeholder: "https://example.com",
    hint: "Можно вставить адрес без https:// — Quillet добавит его автоматически.",
  },
  {
    value: "folder",
    label: "Папка",
    icon: "📁",
    description: "Папка в проводнике",
    valueLabel: "Путь к папке",
    placeholder: "C:\\Projects\\My Project",
    hint: "Выбери папку через проводник или вставь полный путь вручную.",
    pick: "Выбрать папку",
  },
  {
    value: "file",
    label: "Файл",
    icon: "📄",
    description: "Локальный документ",
    valueLabel: "Путь к файлу",
    placeholder: "C:\\Projects\\My Project\\notes.txt",
    hint: "Выбери файл через проводник или вставь полный путь вручную.",
    pick: "Выбрать файл",
  },
  {
    value: "command",
    label: "Приложение",
    icon: "⚡",
    description: "Приложение или команда",
    valueLabel: "Приложение или команда",
    placeholder: "notepad или code C:\\Projects",
    hint: "Можно выбрать .exe/.lnk или написать команду, например notepad, calc или code C:\\Projects.",
    pick: "Выбрать приложение",
  },
];

/** The type that a form starts with; a stored link may have none of them, and then gets the first. */
export function getLinkType(type: string): LinkTypeChoice {
  return LINK_TYPES.find(({ value }) => value === type) ?? LINK_TYPES[0];
}

export function getLinkTypeIcon(type: string): string {
  return LINK_TYPES.find(({ value }) => value === type)?.icon ?? "🔗";
}
