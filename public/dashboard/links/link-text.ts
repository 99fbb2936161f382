/** What a link's button says beside its label. */

import type { LinkRecord } from "../../../model/dashboard.ts";
import { getExecutablePathFromCommandValue } from "../../../model/link-text.ts";
import { compactWindowsPath, getFileNameFromPath, getLastPathPart } from "./link-paths.ts";

/** The host, the shortened path, the file or the command that the link leads to; empty without a value. */
export function getLinkSecondaryText({ type, value }: Pick<LinkRecord, "type" | "value">): string {
  const text = value.trim();
  switch (type) {
    case "url":
      return (URL.canParse(text) && new URL(text).hostname.replace(/^www\./, "")) || text;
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
