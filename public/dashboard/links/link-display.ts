/** What the page says of a link and of where it leads. Files are named as Windows names them, wherever the program runs. */

import type { LinkRecord } from "../../../model/dashboard.ts";
import { getExecutablePathFromCommandValue, getUrlObject, stripOuterQuotes } from "../../../model/link-text.ts";
import { formatCount } from "../../ui/count.ts";

/** The host, the shortened path, the file or the command that the link leads to; empty without a value. */
export function getLinkSecondaryText({ type, value }: Pick<LinkRecord, "type" | "value">): string {
  const text = value.trim();
  switch (type) {
    case "url":
      return (URL.canParse(text) && getHost(new URL(text))) || text;
    case "folder":
      return compactWindowsPath(text);
    case "file":
      return getFileNameFromPath(text);
    case "command":
      if (text === "") return "";
      return /^[a-z]:\\/i.test(text) ? getFileNameFromPath(text) : `Приложение: ${text}`;
    default:
      return text;
  }
}

/** A name for a link, made from its value; empty when none can be made. */
export function generateLinkLabel(type: string, value: string): string {
  const text = stripOuterQuotes(value).trim();
  const name = getLastPathPart(text);
  switch (type) {
    case "url":
      return getGeneratedLabelFromUrl(text);
    case "folder":
      return prettifyGeneratedName(name);
    case "file":
    case "command":
      return prettifyGeneratedName(name.replace(/\.[^/.\\]+$/, ""));
    default:
      return "";
  }
}

/** "PDF", or "FILE" for a name without a usable extension. */
export function getFileExtensionBadgeText(value: string): string {
  const extension = /\.([^./\\\s]+)$/.exec(getLastPathPart(value))?.[1] ?? "";
  return (
    extension
      .replace(/[^a-z\d]/gi, "")
      .toUpperCase()
      .slice(0, 5) || "FILE"
  );
}

/** "EXE", "LNK", or "APP" for any other command. */
export function getCommandAppBadgeText(value: string): string {
  const extension = getFileExtensionBadgeText(getExecutablePathFromCommandValue(value) || value);
  return ["EXE", "LNK"].includes(extension) ? extension : "APP";
}

/** "3 ссылки" */
export function getLinksCountText(count: number): string {
  return formatCount(count, { one: "ссылка", few: "ссылки", many: "ссылок" });
}

/** "My Site (my-site.ru)" */
function getGeneratedLabelFromUrl(value: string): string {
  const url = getUrlObject(value);
  const host = url ? getHost(url) : "";
  const name = prettifyGeneratedName(host.split(".")[0] ?? "");
  return name ? `${name} (${host})` : host;
}

/** "my_project-files" as "My Project Files" */
function prettifyGeneratedName(name: string): string {
  const words = name.trim().replace(/[_-]+/g, " ").replace(/\s+/g, " ");
  return words.replace(/(?:^| )\S/gu, (start) => start.toUpperCase());
}

function getHost({ hostname }: URL): string {
  return hostname.replace(/^www\./, "");
}

/** `C:\Users\me\Projects\Site` as `C:\...\Projects\Site`. */
function compactWindowsPath(path: string): string {
  const parts = path.split("\\").filter(Boolean);
  return parts.length > 3 ? `${parts[0]}\\...\\${parts.slice(-2).join("\\")}` : path;
}

function getFileNameFromPath(value: string): string {
  return value.slice(value.lastIndexOf("\\") + 1) || value;
}

/** The name at the end of a path, whichever way its slashes lean. */
function getLastPathPart(value: string): string {
  return stripOuterQuotes(value).trim().split(/[\\/]/).filter(Boolean).at(-1) ?? "";
}
