/**
 * How the value of a link is read. The server looks a stored link up by the value that the page sends,
 * so both must read it alike.
 */

import { toText } from "./json.ts";

/** The trimmed value without the one pair of quotes that encloses it: `"C:\a b.exe"`, but not `"a.exe" "b.txt"`. */
export function stripOuterQuotes(value: unknown): string {
  const text = value ? toText(value).trim() : "";
  const quote = text.charAt(0);
  if ((quote !== '"' && quote !== "'") || !text.endsWith(quote)) return text;
  const inner = text.slice(1, -1);
  return inner.includes(quote) ? text : inner;
}

/** The web address of a value, "https://" being added where it names no scheme; null when there is none. */
export function getUrlObject(value: unknown): URL | null {
  const text = value ? toText(value).trim() : "";
  if (text === "") return null;
  const address = /^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `https://${text}`;
  const url = URL.canParse(address) ? new URL(address) : null;
  return url?.hostname.includes("%") ? null : url; // Chromium takes blanks into the host's name
}

/** The same, if it can be opened as a web page: a stored value may be anything. */
export function getWebAddress(value: unknown): URL | null {
  const url = getUrlObject(value);
  return url?.protocol === "http:" || url?.protocol === "https:" ? url : null;
}

/** What somebody typed as the address of a site. A path or a mailbox would become a site that nobody meant. */
export function readTypedAddress(value: unknown): URL | null {
  const text = stripOuterQuotes(value).trim();
  const url = getWebAddress(text);
  if (/^https?:\/\//i.test(text)) return url;
  const isPath = /^([a-z]:|\/)|\\/i.test(text);
  return isPath || url?.username ? null : url;
}

/** The program's path inside the value of a command link; empty when it names none. */
export function getExecutablePathFromCommandValue(value: unknown): string {
  const text = stripOuterQuotes(value).trim();
  const quoted = /^"([^"]+)"|^'([^']+)'/.exec(text);
  if (quoted) return quoted[1] ?? quoted[2] ?? "";
  return /^[a-z]:[\\/].*?\.(?:exe|lnk)(?![a-z\d_])/is.exec(text)?.[0] ?? "";
}
