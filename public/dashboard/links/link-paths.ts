/** Local paths in short. Files are named as Windows names them, wherever the program runs. */

import { stripOuterQuotes } from "../../../model/link-text.ts";

/** The name at the end of a path, whichever way its slashes lean. */
export function getLastPathPart(value: string): string {
  return stripOuterQuotes(value).trim().split(/[\\/]/).filter(isFilled).at(-1) ?? "";
}

export function removeFileExtension(name: string): string {
  return name.replace(/\.[^/.\\]+$/, "");
}

export function getFileNameFromPath(value: string): string {
  return value.slice(value.lastIndexOf("\\") + 1) || value;
}

/** `C:\Users\me\Projects\Site` as `C:\...\Projects\Site`. */
export function compactWindowsPath(value: string): string {
  const path = value.trim();
  const parts = path.split("\\").filter(isFilled);
  return path.includes("\\") && parts.length > 3 ? `${parts[0]}\\...\\${parts.slice(-2).join("\\")}` : path;
}

function isFilled(part: string): boolean {
  return part !== "";
}
