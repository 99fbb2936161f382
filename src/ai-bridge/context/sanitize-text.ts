import { AI_BRIDGE_CONTEXT_LIMITS } from "../../../model/ai-bridge/limits.ts";
import type { ContextWarning } from "../../../model/ai-bridge/safe-context.ts";
import { toText } from "../../../model/json.ts";
import { removeInvisible, sanitizeHttpUrl } from "./sanitize-url.ts";
import { addWarning } from "./warnings.ts";

export interface TextOptions {
  /** Where the text stands, for the warnings. */
  field?: string;
  maxLength?: number;
  warnings?: ContextWarning[];
}

/** The text without control characters, local paths, secrets and unsafe parts of web addresses, cut to its limit. */
export function sanitizeText(
  rawValue: unknown,
  { field = "text", maxLength = AI_BRIDGE_CONTEXT_LIMITS.maxTitleLength, warnings = [] }: TextOptions = {},
): string {
  const given = toText(rawValue);
  const text = removeInvisible(given.replace(/\r\n?/g, "\n"))
    .replace(WINDOWS_PATH, "[redacted-path]")
    .replace(POSIX_PATH, "[redacted-path]")
    .replace(BEARER_TOKEN, "Bearer [redacted-secret]")
    .replace(ADDRESS_PASSWORD, "[redacted-secret]")
    .replace(NAMED_SECRET, "$1=[redacted-secret]")
    .replace(WEB_ADDRESS, (address) => {
      const verdict = sanitizeHttpUrl(address, { field, warnings });
      return verdict.available ? verdict.displayUrl : "[redacted-url]";
    })
    .trim();
  if (text !== given.trim()) {
    const message = "Управляющие символы, пути, секреты или небезопасные URL были очищены.";
    addWarning(warnings, { code: "AI_CONTEXT_TEXT_SANITIZED", field, message });
  }
  if (text.length <= maxLength) return text;
  const message = `Текстовое поле усечено до ${maxLength} символов.`;
  addWarning(warnings, { code: "AI_CONTEXT_TEXT_TRUNCATED", field, message });
  // A character that the cut would split is left out.
  const beginning = text.slice(0, Math.max(maxLength - 1, 0)).replace(/[\ud800-\udbff]$/, "");
  return `${beginning.trimEnd()}…`;
}

/** The web addresses of a text as they stand in it. */
export function findWebAddresses(text: string): string[] {
  return text.match(WEB_ADDRESS) ?? [];
}

/** "C:\Program Files\App" and "\\server\share": behind a blank a path goes on where the next word holds a backslash. */
const WINDOWS_PATH =
  /(?:(?<![A-Za-z\d_])[A-Za-z]:[\\/]|\\\\[^\s"'<>|]+\\)[^\s"'<>|]+(?: [^\s"'<>|\\:]+\\[^\s"'<>|]*)*/g;
/** Also within a web address, which then loses its query too. */
const POSIX_PATH =
  /\/(?:tmp|var|home|Users|mnt|opt|etc|private|srv|root|data)(?:\/[\p{L}\p{M}\p{N}._~:@%+=-]+)+(?:[?#][^\s"'<>]+)?/gu;
const BEARER_TOKEN = /(?<![A-Za-z\d_])Bearer\s+[\w.~+/=-]{8,}/gi;
/** "postgres://user:secret@host"; web addresses lose theirs with the rest that they hide. */
const ADDRESS_PASSWORD = /(?<=(?<!https?):\/\/[^\s/:@]{0,64}:)[^\s/@]+(?=@)/gi;
/** As in settings ("DB_PASSWORD=x"), JSON ("clientSecret": "x y") and headers ("Authorization: Basic x", "Cookie: a=x; b=y"). */
const NAMED_SECRET = new RegExp(
  [
    "((?:token|api[_-]?key|secret(?:[_-]?key)?|password|authorization|cookie|session|signature|",
    // "Пароль: обсудить" is a plan.
    String.raw`пароль(?=\s*[:=]\s*[^\s,;]{0,40}[A-Za-z\d]))["']?)\s*[:=]\s*`,
    String.raw`(?:(?:Basic|Token)\s+)?(?:"[^"\n]*"|'[^'\n]*'|«[^«»\n]*»|(?<=cookie: )[^\s;]+(?:; ?[^\s;=]+=[^\s;]+)+|[^\s,;]+)`,
  ].join(""),
  "gi",
);
/** Brackets end it, but for those in its query: "?filter[id]=7". Closing marks belong to the sentence. */
const WEB_ADDRESS =
  /https?:\/\/[^\s<>{}[\]"'«»“”`?]*(?:\?(?:[^\s<>{}[\]"'«»“”`]|\[[^\s<>[\]]*\])*)?(?<!:\/\/|[),.;!?…])/gi;
