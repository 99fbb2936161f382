import type { LinkRecord, LinkType } from "../../../model/dashboard.ts";
import { ownMember } from "../../../model/json.ts";
import {
  getExecutablePathFromCommandValue,
  getWebAddress,
  readTypedAddress,
  stripOuterQuotes,
} from "../../../model/link-text.ts";
import {
  compactWindowsPath,
  getCommandAppBadgeText,
  getCommandName,
  getFileExtensionBadgeText,
  getFileNameFromPath,
  getLastPathPart,
  getSiteName,
  nameSite,
  prettifyGeneratedName,
  withoutExtension,
} from "./link-display.ts";

/** What the page says and draws of a type of link. */
export interface LinkTypeChoice {
  label: string;
  icon: string;
  /** What the link leads to. */
  description: string;
  valueLabel: string;
  placeholder: string;
  hint: string;
  /** The value as it is stored; empty when what was typed leads nowhere. */
  read(typed: string): string;
  /** Asks for a usable value. */
  demand: string;
  /** The button that opens the system's own window; web addresses have no use for it. */
  pick?: string;
  /** Why the link did not open, when nobody says more. */
  failure: string;
  /** Where a value leads, in short. */
  summarize(value: string): string;
  /** A name for a link, made from its value; empty when none can be made. */
  propose(value: string): string;
  /** The address of the icon that belongs to a value; `version` makes the browser fetch it anew. */
  picture?(value: string, version: string): string | null;
  /** Stands for the value where there is no picture. */
  badge?: { kind: "file" | "app"; text(value: string): string };
}

/** In the order in which the types are offered. */
export const LINK_TYPES: Readonly<Record<LinkType, LinkTypeChoice>> = {
  url: {
    label: "Сайт",
    icon: "🌐",
    description: "Страница в браузере",
    valueLabel: "Адрес сайта",
    placeholder: "https://example.com",
    hint: "Можно вставить адрес без https:// — Quillet добавит его автоматически.",
    read: (typed) => readTypedAddress(typed)?.href ?? "",
    demand: "Укажи корректный адрес сайта.",
    failure: "Этот адрес нельзя открыть: у сайта он начинается с http:// или https://.",
    summarize: getSiteName,
    propose: nameSite,
    picture(value, version) {
      const address = getWebAddress(value);
      if (!address) return null;
      // The icon is the site's; a whole address may be too long for a request.
      return `/api/favicon?${new URLSearchParams({ url: address.origin, ...(version && { v: version }) })}`;
    },
  },
  folder: {
    label: "Папка",
    icon: "📁",
    description: "Папка в проводнике",
    valueLabel: "Путь к папке",
    placeholder: "C:\\Projects\\My Project",
    hint: "Выбери папку через проводник или вставь полный путь вручную.",
    read: stripOuterQuotes,
    demand: "Укажи путь или команду.",
    pick: "Выбрать папку",
    failure: "Папка не найдена или недоступна.",
    summarize: compactWindowsPath,
    propose: (value) => prettifyGeneratedName(getLastPathPart(value)),
  },
  file: {
    label: "Файл",
    icon: "📄",
    description: "Локальный документ",
    valueLabel: "Путь к файлу",
    placeholder: "C:\\Projects\\My Project\\notes.txt",
    hint: "Выбери файл через проводник или вставь полный путь вручную.",
    read: stripOuterQuotes,
    demand: "Укажи путь или команду.",
    pick: "Выбрать файл",
    failure: "Файл не найден или для него не назначено приложение.",
    summarize: getFileNameFromPath,
    propose: (value) => prettifyGeneratedName(withoutExtension(getLastPathPart(value))),
    badge: { kind: "file", text: getFileExtensionBadgeText },
  },
  command: {
    label: "Приложение",
    icon: "⚡",
    description: "Приложение или команда",
    valueLabel: "Приложение или команда",
    placeholder: "notepad или code C:\\Projects",
    hint: "Можно выбрать .exe/.lnk или написать команду, например notepad, calc или code C:\\Projects.",
    // The command needs the quotes around a path with a blank.
    read: (typed) => stripOuterQuotes(typed) && typed.trim(),
    demand: "Укажи путь или команду.",
    pick: "Выбрать приложение",
    failure: "Приложение или команда не запустились.",
    summarize: getCommandName,
    propose: (value) => prettifyGeneratedName(withoutExtension(getLastPathPart(value))),
    // The server looks the link up by its whole value.
    picture: (value) =>
      getExecutablePathFromCommandValue(value) ? `/api/app-icon?${new URLSearchParams({ value })}` : null,
    badge: { kind: "app", text: getCommandAppBadgeText },
  },
};

/** A stored link may have any text as its type. */
export function findLinkType(type: string): LinkTypeChoice | undefined {
  return ownMember(LINK_TYPES, type);
}

export function getLinkSecondaryText({ type, value }: Pick<LinkRecord, "type" | "value">): string {
  const text = value.trim();
  return text && (findLinkType(type)?.summarize(text) ?? text);
}

export function generateLinkLabel(type: string, value: string): string {
  return findLinkType(type)?.propose(stripOuterQuotes(value).trim()) ?? "";
}
