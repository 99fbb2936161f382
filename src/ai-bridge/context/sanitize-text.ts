import type { ContextWarning } from "../../../model/ai-bridge/context.ts";
import { AI_BRIDGE_CONTEXT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import { toText } from "../../../model/json.ts";
import { hidePaths } from "./hide-paths.ts";
import { hideGeneratedKeys, hideNamedSecrets, hideSecrets } from "./hide-secrets.ts";
import { removeInvisible } from "./invisible-characters.ts";
import { sanitizeHttpUrl } from "./sanitize-url.ts";
import { addWarning } from "./warnings.ts";

export interface TextOptions {
  /** Where the text stands, for the warnings. */
  field?: string;
  maxLength?: number;
  warnings?: ContextWarning[];
}

/**
 * A text of the user for others to read: without control characters, local paths, secrets and unsafe parts of web
 * addresses, cut to its limit.
 */
export function sanitizeText(rawValue: unknown, options: TextOptions = {}): string {
  return clean(rawValue, options, (text, reduce) => hideGeneratedKeys(reduce(hideSecrets(text))));
}

/** A text that comes in: it is no secret of the user, so it loses only what can't be anything else. */
export function sanitizeImportedText(rawValue: unknown, options: TextOptions = {}): string {
  return clean(rawValue, options, (text, reduce) => reduce(hideNamedSecrets(text)));
}

function clean(
  rawValue: unknown,
  { field = "text", maxLength = AI_BRIDGE_CONTEXT_LIMITS.maxTitleLength, warnings = [] }: TextOptions,
  hide: (text: string, reduce: (text: string) => string) => string,
): string {
  const whole = toText(rawValue);
  const given = takeBeginning(whole, maxLength);
  const visible = removeInvisible(given.replace(/\r\n?/g, "\n"));
  const text = hide(hidePaths(visible), (rest) => reduceUrls(rest, field, warnings)).trim();
  if (text !== given.trim()) {
    const message = "Управляющие символы, пути, секреты или небезопасные URL были очищены.";
    addWarning(warnings, { code: "AI_CONTEXT_TEXT_SANITIZED", field, message });
  }
  if (text.length <= maxLength && given === whole) return text;
  const message = `Текстовое поле усечено до ${maxLength} символов.`;
  addWarning(warnings, { code: "AI_CONTEXT_TEXT_TRUNCATED", field, message });
  return `${cutText(text, maxLength - 1).trimEnd()}…`;
}

/** As much of a long text as can matter, up to the end of a word: half a secret might not look like one. */
function takeBeginning(text: string, maxLength: number): string {
  const reach = 2 * (maxLength + AI_BRIDGE_CONTEXT_LIMITS.maxRawUrlLength);
  if (text.length <= reach) return text;
  const beginning = text.slice(0, reach);
  const lastBlank = beginning.search(/\s\S*$/);
  return lastBlank < 0 ? beginning : beginning.slice(0, lastBlank);
}

/** The beginning of a text; a character that the cut would split is left out. */
export function cutText(text: string, maxLength: number): string {
  return text.slice(0, Math.max(maxLength, 0)).replace(/[\ud800-\udbff]$/, "");
}

/**
 * Brackets and quotes usually end an address in a text. In its path and query they belong to it when it goes on behind
 * them, so that nothing of a query stays behind.
 */
const WEB_ADDRESS = new RegExp(
  [
    String.raw`https?:\/\/(?:(?:[^\s<>«»{}[\]"'/?#]*@)?\[[\da-f:.]+\][:\d]*|[^\s<>«»{}[\]"'/?#]+)`,
    String.raw`(?:(?:\/|\[redacted-[a-z]+\])(?:[^\s<>«»{}[\]"'?#]|\[[^\s<>[\]]*\]|[{}'](?=[\w/{]))*)?`,
    String.raw`(?:[?#](?:[^\s<>«»{}[\]"']|\[[^\s<>[\]]*\]?|\{[^\s<>{}]*\}?|[\]}"'](?=[\p{L}\p{N}_=&%[{]))*)?`,
  ].join(""),
  "giu",
);

function reduceUrls(text: string, field: string, warnings: ContextWarning[]): string {
  return text.replace(WEB_ADDRESS, (found) => {
    const end = findEndOfAddress(found);
    const address = found.slice(0, end);
    // What was hidden in the path before stays visible as such.
    const hidden = address.match(/^[^?#]*?(\[redacted-[^?#]*)/)?.[1] ?? "";
    const verdict = sanitizeHttpUrl(address.replace(hidden, ""), { field, warnings });
    return `${verdict.available ? verdict.displayUrl : "[redacted-url]"}${hidden}${found.slice(end)}`;
  });
}

/** Closing punctuation belongs to the sentence. A loop, as a pattern would take seconds on a long line of dots. */
function findEndOfAddress(found: string): number {
  let end = found.length;
  while (end > 0 && "),.;!?…”`".includes(found.charAt(end - 1))) end -= 1;
  return end;
}
