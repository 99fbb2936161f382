/** Short texts for the values of links. Files are named as Windows names them, wherever the program runs. */

import { getExecutablePathFromCommandValue, readTypedAddress, stripOuterQuotes } from "../../../model/link-text.ts";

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

/** "my-site.ru" */
export function getSiteName(value: string): string {
  return (URL.canParse(value) && getHost(new URL(value))) || value;
}

/** "My Site (my-site.ru)" */
export function nameSite(value: string): string {
  const url = readTypedAddress(value);
  const host = url ? getHost(url) : "";
  const name = prettifyGeneratedName(host.split(".")[0] ?? "");
  return name ? `${name} (${host})` : host;
}

/** "my_project-files" as "My Project Files" */
export function prettifyGeneratedName(name: string): string {
  const words = name.trim().replace(/[_-]+/g, " ").replace(/\s+/g, " ");
  return words.replace(/(?:^| )\S/gu, (start) => start.toUpperCase());
}

function getHost({ hostname }: URL): string {
  return hostname.replace(/^www\./, "");
}

/** `C:\Users\me\Projects\Site` as `C:\...\Projects\Site`. */
export function compactWindowsPath(path: string): string {
  const parts = path.split("\\").filter(Boolean);
  return parts.length > 3 ? `${parts[0]}\\...\\${parts.slice(-2).join("\\")}` : path;
}

export function getFileNameFromPath(value: string): string {
  return value.slice(value.lastIndexOf("\\") + 1) || value;
}

/** The program's file, or the whole command. */
export function getCommandName(value: string): string {
  const path = stripOuterQuotes(value);
  return /^[a-z]:\\/i.test(path) ? getFileNameFromPath(path) : `Приложение: ${value}`;
}

export function withoutExtension(name: string): string {
  return name.replace(/\.[^/.\\]+$/, "");
}

/** The name at the end of a path, whichever way its slashes lean. */
export function getLastPathPart(value: string): string {
  return stripOuterQuotes(value).trim().split(/[\\/]/).filter(Boolean).at(-1) ?? "";
}
