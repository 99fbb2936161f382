import { AI_BRIDGE_CONTEXT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { ContextWarning } from "../../../model/ai-bridge/safe-context.ts";
import { AI_BRIDGE_ALLOWED_URL_PROTOCOLS } from "../../../model/ai-bridge/vocabulary.ts";
import { toText } from "../../../model/json.ts";
import { addWarning } from "./warnings.ts";

const { maxRawUrlLength, maxDisplayUrlLength, maxPathnameLength, maxPathSegments } = AI_BRIDGE_CONTEXT_LIMITS;

/** Segments that often stand before or for a secret, or that only work for the person who got the link. */
const SENSITIVE_SEGMENT =
  /^(?:token|auth|oauth|authorize|session|secret|signature|reset|verify|verification|invite|invitation|private|callback)$/i;
const HIDDEN_SEPARATOR = /%2f|%5c|\\/i;
/** Control characters but tab and line feed, and the marks that turn the direction of writing. */
const INVISIBLE =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what it looks for.
  /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]+/g;

export type UrlRefusalReason =
  | "url_empty"
  | "url_too_long"
  | "url_invalid"
  | "protocol_forbidden"
  | "non_standard_port"
  | "private_host"
  | "display_url_too_long";

export interface AvailableUrl {
  available: true;
  protocol: string;
  hostname: string;
  /** The shown path: "/" in place of one that may hold a secret. */
  pathname: string;
  displayUrl: string;
  pathOmitted: boolean;
  credentialsOmitted: boolean;
  queryOmitted: boolean;
  fragmentOmitted: boolean;
}

export type UrlVerdict = AvailableUrl | { available: false; reason: UrlRefusalReason };

/** Whether a web address may be shown outside, and in which reduced form. It warns only where it is told the field. */
export function sanitizeHttpUrl(
  rawValue: unknown,
  { field, warnings }: { field?: string; warnings?: ContextWarning[] } = {},
): UrlVerdict {
  const text = toText(rawValue).trim();
  if (text === "") return refuse("url_empty");
  if (text.length > maxRawUrlLength) return refuse("url_too_long");
  if (!URL.canParse(text)) return refuse("url_invalid");
  const { protocol, port, hostname, pathname, username, password, search, hash } = new URL(text);
  if (!AI_BRIDGE_ALLOWED_URL_PROTOCOLS.some((allowed) => allowed === protocol)) return refuse("protocol_forbidden");
  if (port !== "") return refuse("non_standard_port");
  if (isPrivateHostname(hostname)) return refuse("private_host");

  const isPathShown = isSafePath(pathname);
  const shownPath = isPathShown ? pathname : "/";
  const displayUrl = `${protocol}//${hostname}${shownPath}`;
  if (displayUrl.length > maxDisplayUrlLength) return refuse("display_url_too_long");
  const omitted = {
    pathOmitted: !isPathShown,
    credentialsOmitted: username !== "" || password !== "",
    queryOmitted: search !== "",
    fragmentOmitted: hash !== "",
  };
  if (field !== undefined && warnings) warnOfOmitted(omitted, field, warnings);
  return { available: true, protocol, hostname, pathname: shownPath, displayUrl, ...omitted };
}

/** Whether a host name is that of this computer or of a network that the public can't reach. */
export function isPrivateHostname(hostname: unknown): boolean {
  const host = toText(hostname).toLowerCase().replace(/^\[/, "").replace(/\]$/, "");
  if (host === "" || host === "localhost" || /\.(?:local|localhost)$/.test(host)) return true;
  if (host.includes(":")) return /^(?:::1?|0:0:0:0:0:0:0:1)$|^f(?:[cd]|e[89ab])/.test(host);
  if (!host.includes(".")) return true;
  return /^\d{1,3}(?:\.\d{1,3}){3}$/.test(host) && isPrivateIpv4(host.split(".").map(Number));
}

/** Whether the percent-encoded path of an address may be shown. */
function isSafePath(pathname: string): boolean {
  if (pathname.length > maxPathnameLength || HIDDEN_SEPARATOR.test(pathname)) return false;
  const segments = pathname.split("/").filter((segment) => segment !== "");
  return segments.length <= maxPathSegments && segments.every(isSafeSegment);
}

function isPrivateIpv4([first = 0, second = 0, ...rest]: number[]): boolean {
  if ([first, second, ...rest].some((group) => group > 255) || [0, 10, 127].includes(first)) return true;
  if (first === 100) return second >= 64 && second <= 127;
  if (first === 172) return second >= 16 && second <= 31;
  return (first === 169 && second === 254) || (first === 192 && second === 168);
}

function isSafeSegment(segment: string): boolean {
  let text: string;
  try {
    text = decodeURIComponent(segment);
  } catch {
    return false;
  }
  const isPlain = text !== "." && text !== ".." && removeInvisible(text) === text;
  return isPlain && !SENSITIVE_SEGMENT.test(text) && !isTokenLike(text);
}

/** Long runs of letters and digits are rather keys than words. */
function isTokenLike(segment: string): boolean {
  if (/^[\da-f]{16,}$/i.test(segment)) return true;
  if (segment.length < 24) return false;
  const characters = segment.replace(/[-_.~]/g, "");
  return characters !== "" && characters.replace(/[^A-Za-z\d]/g, "").length >= characters.length * 0.85;
}

export function removeInvisible(text: string): string {
  return text.replace(INVISIBLE, "");
}

function warnOfOmitted(
  { pathOmitted, credentialsOmitted, queryOmitted, fragmentOmitted }: Record<string, boolean>,
  field: string,
  warnings: ContextWarning[],
): void {
  if (credentialsOmitted || queryOmitted || fragmentOmitted) {
    const message = "Credentials, query или fragment были исключены из URL.";
    addWarning(warnings, { code: "AI_CONTEXT_URL_COMPONENTS_REMOVED", field, message });
  }
  if (pathOmitted) {
    const message = "Потенциально чувствительный pathname был заменён на origin.";
    addWarning(warnings, { code: "AI_CONTEXT_URL_PATH_OMITTED", field, message });
  }
}

function refuse(reason: UrlRefusalReason): UrlVerdict {
  return { available: false, reason };
}
