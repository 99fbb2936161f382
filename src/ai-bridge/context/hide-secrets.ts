const HIDDEN = "[redacted-secret]";

export const SECRET_NAMES = "token|api[_-]?key|secret|password|authorization|cookie|session|signature";

const BEARER = /(?<![A-Za-z\d_])Bearer\s+[\w.~+/=-]{8,}/gi;
/** Web addresses lose theirs with all else that is not shown of them. */
const CREDENTIALS_IN_ADDRESS = /(?<![a-z\d+.-])(?!https?:)([a-z][a-z\d+.-]*:\/\/)[^\s/:@"'<>]*:[^\s/"'<>]+@/gi;

const QUOTED = String.raw`\\+(["'])[^"'\n]*\2|(["'])(?:(?!\3)[^\\\n]|\\.)*\3|«[^«»\n]*»`;
const WORD = String.raw`[^\s,;]+`;
/** One header line holds many cookies. */
const COOKIES = assignment("cookie", String.raw`${WORD}(?:;\s*[^\s,;=]+=[^\s,;]*)+`);
/** The scheme's name stands before the secret, or before a list of them. */
const CREDENTIAL = String.raw`(?:[\w-]+="[^"\n]*"|[\w.~+/=:-]{8,})`;
const AUTHORIZATION = assignment("authorization", String.raw`[\w-]+[ \t]+${CREDENTIAL}(?:,\s*${CREDENTIAL})*`);
const SECRET = assignment(
  "token|(?:api|access|private)[_-]?key|secret|passw(?:or)?d|passphrase|pwd|(?<![a-z])pass(?![a-z])|" +
    "authorization|cookie|session|signature|пароль|токен|(?:api|секретный)[ -]ключ|ключ (?:api|доступа)",
  WORD,
);

// How people write secrets down for themselves.

/** "Логин/пароль: ivan / qwerty" */
const LOGIN_AND_PASSWORD =
  /((?:логин|login)\s*(?:[/,+&]|и|and)\s*(?:пароль|password))\s*[:=—–-]\s*(?![а-яё])[^\s,;/]+[ \t]*[,;/]?[ \t]*[^\s,;]+/gi;
/** "Пароль от почты: qwerty1", but not "Пароль от почты: сменить". */
const PASSWORD_FOR_SOMETHING = new RegExp(
  String.raw`((?:пароль|пин-?код|password)(?:[ (]{1,2}[^\s:=.,;()]{1,30}\)?){0,3})\s*[:=]\s*` +
    String.raw`(?!\[redacted|https?:|[а-яё-]+(?![^\s,.;!?)]))${WORD}`,
  "gi",
);
/** "пароль — qwerty1", "--password qwerty1" */
const PASSWORD_IN_SENTENCE = /(пароль|password|pwd)[ \t]+(?:[—–-][ \t]+)?(?=[^\s,;]*\d)(?=[^\s,;]*[a-z])[^\s,;]{6,}/gi;

/** Replaces what looks like a secret by the name that it is assigned to, or by the words before it. */
export function hideSecrets(text: string): string {
  return text
    .replace(BEARER, `Bearer ${HIDDEN}`)
    .replace(CREDENTIALS_IN_ADDRESS, `$1${HIDDEN}@`)
    .replace(COOKIES, `$1=${HIDDEN}`)
    .replace(AUTHORIZATION, `$1=${HIDDEN}`)
    .replace(LOGIN_AND_PASSWORD, `$1=${HIDDEN}`)
    .replace(SECRET, `$1=${HIDDEN}`)
    .replace(PASSWORD_FOR_SOMETHING, `$1=${HIDDEN}`)
    .replace(PASSWORD_IN_SENTENCE, `$1 ${HIDDEN}`);
}

/** Letters of both cases with digits amid them: no word or file name looks like that, but most generated keys do. */
const GENERATED_KEY =
  /(?<![\w+=-])(?=[\w+=-]*[a-z])(?=[\w+=-]*[A-Z])(?=(?:[\w+=-]*[A-Za-z]\d+(?=[A-Za-z])){2})[\w+=-]{24,}/g;

/** For texts whose web addresses are reduced: what may be shown of an address has a rule of its own. */
export function hideGeneratedKeys(text: string): string {
  return text.replace(GENERATED_KEY, HIDDEN);
}

/**
 * A value given to a name that holds one of the words: in a settings file, a header, a program or JSON. "max_tokens" and
 * "secretary" are no secrets. The bound on the name's rest keeps a long line of such words from taking seconds.
 */
function assignment(words: string, value: string): RegExp {
  const name = String.raw`((?:${words})(?!s\b|ary\b|iz)[\w-]{0,40}\\*["']?\]?)`;
  return new RegExp(String.raw`${name}\s*[:=][=>]?\s*(?:${QUOTED}|${value})`, "gi");
}
