const HIDDEN = "[redacted-secret]";

const BEARER = /(?<![A-Za-z\d_])Bearer\s+[\w.~+/=-]{8,}/gi;
/** Web addresses lose theirs with all else that is not shown of them. */
const CREDENTIALS_IN_ADDRESS = /(?<![a-z\d+.-])(?!https?:)([a-z][a-z\d+.-]*:\/\/)[^\s/:@"'<>]*:[^\s/"'<>]+@/gi;

const QUOTED = String.raw`\\+(["'])[^"'\n]*\2|(["'])(?:(?!\3)[^\\\n]|\\.)*\3`;
const WORD = String.raw`[^\s,;]+`;
/** One header line holds many cookies. */
const COOKIES = assignment("cookie", String.raw`${WORD}(?:;\s*[^\s,;=]+=[^\s,;]*)+`);
/** The scheme's name stands before the secret, or before a list of them. */
const CREDENTIAL = String.raw`(?:[\w-]+="[^"\n]*"|[\w.~+/=:-]{8,})`;
const AUTHORIZATION = assignment("authorization", String.raw`[\w-]+[ \t]+${CREDENTIAL}(?:,\s*${CREDENTIAL})*`);
const SECRET = assignment(
  "token|(?:api|access|private)[_-]?key|secret|passw(?:or)?d|authorization|cookie|session|signature|пароль|токен",
  WORD,
);

/** Replaces what looks like a secret by its form or by the name that it is assigned to. */
export function hideSecrets(text: string): string {
  return text
    .replace(BEARER, `Bearer ${HIDDEN}`)
    .replace(CREDENTIALS_IN_ADDRESS, `$1${HIDDEN}@`)
    .replace(COOKIES, `$1=${HIDDEN}`)
    .replace(AUTHORIZATION, `$1=${HIDDEN}`)
    .replace(SECRET, `$1=${HIDDEN}`);
}

/**
 * A value given to a name that holds one of the words: in a settings file, a header, a program or JSON. "max_tokens" and
 * "secretary" are no secrets. The bound on the name's rest keeps a long line of such words from taking seconds.
 */
function assignment(words: string, value: string): RegExp {
  const name = String.raw`((?:${words})(?!s\b|ary\b|iz)[\w-]{0,40}\\*["']?\]?)`;
  return new RegExp(String.raw`${name}\s*[:=][=>]?\s*(?:${QUOTED}|${value})`, "gi");
}
