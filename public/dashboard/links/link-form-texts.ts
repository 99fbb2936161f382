import type { LinkType } from "../../../model/dashboard.ts";

/** What the link form says for each type of link. */
interface LinkFormTexts {
  choice: string;
  valueLabel: string;
  placeholder: string;
  hint: string;
  pick?: string;
}

const TEXTS: Record<LinkType, LinkFormTexts> = {
  url: {
    choice: "Страница в браузере",
    valueLabel: "Адрес сайта",
    placeholder: "https://example.com",
    hint: "Можно вставить адрес без https:// — Quillet добавит его автоматически.",
  },
  folder: {
    choice: "Папка в проводнике",
    valueLabel: "Путь к папке",
    placeholder: "C:\\Projects\\My Project",
    hint: "Выбери папку через проводник или вставь полный путь вручную.",
    pick: "Выбрать папку",
  },
  file: {
    choice: "Локальный документ",
    valueLabel: "Путь к файлу",
    placeholder: "C:\\Projects\\My Project\\notes.txt",
    hint: "Выбери файл через проводник или вставь полный путь вручную.",
    pick: "Выбрать файл",
  },
  command: {
    choice: "Приложение или команда",
    valueLabel: "Приложение или команда",
    placeholder: "notepad или code C:\\Projects",
    hint: "Можно выбрать .exe/.lnk или написать команду, например notepad, calc или code C:\\Projects.",
    pick: "Выбрать приложение",
  },
};

/** `type` is the value of a list made from `LINK_TYPES`. */
export function getLinkFormTexts(type: string): LinkFormTexts {
  return TEXTS[type as LinkType];
}
