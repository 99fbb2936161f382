const HIDDEN = "[redacted-secret]";

/** What is given to one of these names is always a secret. */
export const SECRET_NAMES = "token|api[_-]?key|secret|password|authorization|cookie|session|signature";

const BEARER = /(?<![A-Za-z\d_])Bearer\s+[\w.~+/=-]{8,}/gi;
const NAMED_SECRET = new RegExp(String.raw`(?<![A-Za-z\d_])(${SECRET_NAMES})\s*[:=]\s*([^\s,;]+)`, "gi");

/** Replaces the secrets that can't be taken for anything else. */
export function hideNamedSecrets(text: string): string {
  return text.replace(BEARER, `Bearer ${HIDDEN}`).replace(NAMED_SECRET, hideUnlessProse);
}

// What leaves the computer is searched for more: settings, headers, JSON, and how people write secrets down for themselves.

/** Web addresses lose theirs with all else that is not shown of them. */
const CREDENTIALS_IN_ADDRESS = /(?<![a-z\d+.-])(?!https?:)([a-z][a-z\d+.-]*:\/\/)[^\s/:@"'<>]*:[^\s/"'<>]+@/gi;

const WORD = String.raw`[^\s,;]+`;
/** One header line holds many cookies. */
const COOKIES = assignment("cookie", String.raw`${WORD}(?:;\s*[^\s,;=]+=[^\s,;]*)*`);
/** The scheme's name stands before the secret, or before a list of them. */
const CREDENTIAL = String.raw`(?:[\w-]+="[^"\n]*"|[\w.~+/=:-]{8,})`;
const AUTHORIZATION = assignment("authorization", String.raw`[\w-]+[ \t]+${CREDENTIAL}(?:,\s*${CREDENTIAL})*`);
const SECRET = assignment(
  "token|(?:api|access|private)[_-]?key|secret|passw(?:or)?d|passphrase|pwd|(?<![a-z])pass(?![a-z])|" +
    "authorization|cookie|session|signature|пароль|токен|(?:api|секретный)[ -]ключ|ключ (?:api|доступа)",
  WORD,
);
/** "Пароль от почты: qwerty1", "Токен бота: 55123:AAE" */
const PASSWORD_FOR_SOMETHING = new RegExp(
  String.raw`((?:пароль|пин-?код|токен|ключ(?= .{0,3}api)|password)(?:[ (]{1,2}[^\s:=.,;()]{1,30}\)?){1,3})\s*[:=]\s*(?!\[redacted|https?:)(${WORD})`,
  "gi",
);
/** "Логин/пароль: ivan / qwerty" */
const LOGIN_AND_PASSWORD =
  /((?:логин|login)\s*(?:[/,+&]|и|and)\s*(?:пароль|password))\s*[:=—–-]\s*(?![а-яё])([^\s,;/]+(?:[ \t]*[,;/])?[ \t]*[^\s,;]+)/gi;
/** "пароль — qwerty1", "--password qwerty1" */
const PASSWORD_IN_SENTENCE = /(пароль|password|pwd)[ \t]+(?:[—–-][ \t]+)?(?=[^\s,;]*\d)(?=[^\s,;]*[a-z])[^\s,;]{6,}/gi;

/** Replaces what looks like a secret by the name that it is given to, or by the words before it. */
export function hideSecrets(text: string): string {
  return text
    .replace(BEARER, `Bearer ${HIDDEN}`)
    .replace(CREDENTIALS_IN_ADDRESS, `$1${HIDDEN}@`)
    .replace(COOKIES, hideUnlessProse)
    .replace(AUTHORIZATION, hideUnlessProse)
    .replace(LOGIN_AND_PASSWORD, hideUnlessProse)
    .replace(SECRET, hideUnlessProse)
    .replace(PASSWORD_FOR_SOMETHING, hideUnlessProse)
    .replace(PASSWORD_IN_SENTENCE, `$1 ${HIDDEN}`);
}

/** For texts whose web addresses are reduced: what may be shown of an address has a rule of its own. */
export function hideGeneratedKeys(text: string): string {
  return text.replace(/[\w+=-]{24,}/g, (run) => (isGenerated(run) ? HIDDEN : run));
}

/** Letters of both cases with digits amid them: no word or file name looks like that, but most generated keys do. */
function isGenerated(run: string): boolean {
  return /[a-z]/.test(run) && /[A-Z]/.test(run) && (run.match(/[A-Za-z]\d+(?=[A-Za-z])/g)?.length ?? 0) > 1;
}

/**
 * A value given to a name that holds one of the words. "max_tokens" and "secretary" are no secrets. The bound on the
 * name's rest keeps a long line of such words from taking seconds.
 */
function assignment(words: string, value: string): RegExp {
  const name = String.raw`((?:${words})(?!s\b|ary\b|iz)[\w-]{0,40}\\*["']?\]?)`;
  const quoted = String.raw`\\+(["'])[^"'\n]*\3|(["'])(?:(?!\4)[^\\\n]|\\.)*\4|«[^«»\n]*»`;
  return new RegExp(String.raw`${name}\s*[:=][=>]?\s*(${quoted}|${value})`, "gi");
}

function hideUnlessProse(found: string, name: string, value: string, ...rest: unknown[]): string {
  const [offset, text] = rest.slice(-2) as [number, string];
  return isProse(name, value, text.slice(offset + found.length, offset + found.length + 9))
    ? found
    : `${name}=${HIDDEN}`;
}

const ALWAYS_SECRET = new RegExp(`^(?:${SECRET_NAMES})$`, "i");

/** "Password reset flow: design and tests", "Пароль от почты: сменить", "Authorization: описать роли" */
function isProse(name: string, value: string, next: string): boolean {
  const isPlain = /^[a-zа-яё -]+[.!?…]?$/i.test(value) && !/[_\d"'\]/&]|[a-z][A-Z]/.test(name);
  if (!isPlain) return false;
  const isRussian = /^[а-яё]/i.test(value);
  if (/[ -]/.test(name) && !ALWAYS_SECRET.test(name)) return isRussian || /^[a-z]/i.test(name);
  return isRussian && /^ \p{L}/u.test(next);
}
