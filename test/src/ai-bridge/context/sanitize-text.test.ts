import assert from "node:assert/strict";
import test from "node:test";
import type { ContextWarning } from "../../../../model/ai-bridge/context.ts";
import { cutText, sanitizeImportedText, sanitizeText } from "../../../../src/ai-bridge/context/sanitize-text.ts";

const SECRET = "[redacted-secret]";
const PATH = "[redacted-path]";

test("no secret leaves the computer in a text, and the words around it stay", () => {
  const cases = [
    ["Authorization: Bearer abcdef123456 и дальше", `Authorization=${SECRET} ${SECRET} и дальше`],
    ["Authorization: Basic dXNlcjpwYXNz и дальше", `Authorization=${SECRET} и дальше`],
    ['Authorization: Digest username="Ivan", realm="a b", response="6629f" конец', `Authorization=${SECRET} конец`],
    ["ключ bearer abcdef123456.", `ключ Bearer ${SECRET}`],
    ["api_key = AbC123; остальное", `api_key=${SECRET}; остальное`],
    ["?access_token=ya29.a0Af&x", `?access_token=${SECRET}`],
    ["DB_PASSWORD=hunter2\nPORT=80", `DB_PASSWORD=${SECRET}\nPORT=80`],
    ['{"user": "ivan", "password": "два слова; и знак", "a": 1}', `{"user": "ivan", "password"=${SECRET}, "a": 1}`],
    ['"{\\"clientSecret\\": \\"abc def\\"}"', `"{\\"clientSecret\\"=${SECRET}}"`],
    ["Cookie: sid=31d4d96e; csrf=u32t4o3; theme=dark", `Cookie=${SECRET}`],
    ["headers['X-Api-Key'] = 'abc def'", `headers['X-Api-Key']=${SECRET}`],
    ["postgres://app:pa:ss@db.example.com/prod", `postgres://${SECRET}@db.example.com/prod`],
    ["Пароль: qwerty", `Пароль=${SECRET}`],
    [
      "Пароль от почты (новый): Kotik19; Логин/пароль: ivan / Qwe!23",
      `Пароль от почты (новый)=${SECRET}; Логин/пароль=${SECRET}`,
    ],
    [
      "пароль — Kotik19, --password Kotik19, DB_PASS=«два слова»",
      `пароль ${SECRET}, --password ${SECRET}, DB_PASS=${SECRET}`,
    ],
    ["бот 1234567:AAHdqTcvCH1vGWJxfSeofSAs0K5PALDsaw", `бот 1234567:${SECRET}`],
    ["Пароль от почты: сменить пароль до 15 мая", "Пароль от почты: сменить пароль до 15 мая"],
    ["Password reset flow: design and tests", "Password reset flow: design and tests"],
    [
      "Authorization: описать роли, ключ от API Яндекс: y0_Ag7",
      `Authorization: описать роли, ключ от API Яндекс=${SECRET}`,
    ],
    ["Пароль: котик, пароль: обсудить с Олей", `Пароль=${SECRET}, пароль: обсудить с Олей`],
    [
      "Screenshot_20240115_213015_Chrome, SmetaRemont2024FinalVersion",
      "Screenshot_20240115_213015_Chrome, SmetaRemont2024FinalVersion",
    ],
    ["secretary: Анна, max_tokens: 400, сессия: в 10:00", "secretary: Анна, max_tokens: 400, сессия: в 10:00"],
  ] as const;
  for (const [text, expected] of cases) assert.equal(sanitizeText(text), expected);
});

test("no local path leaves the computer in a text", () => {
  const cases = [
    ["см. C:\\Users\\ivan\\Documents и дальше", `см. ${PATH} и дальше`],
    ["C:\\Users\\Ivan Petrov\\Мои документы\\план на год.docx готов", `${PATH} на год.docx готов`],
    [
      "Перенеси D:\\Сайты\\shop на сервер shop.ru, а тему в www\\css",
      `Перенеси ${PATH} на сервер shop.ru, а тему в www\\css`,
    ],
    ['"C:\\Program Files\\My App" и "/home/ivan/My Files"', `"${PATH}" и "${PATH}"`],
    ["c:/data/a.txt и b.txt", `${PATH} и b.txt`],
    ["C:\\Users\\Иван Петров — папка", `${PATH} — папка`],
    ["\\\\server\\Общая папка\\отчёт, \\\\server", `${PATH} \\\\server`],
    ["/home/иван/документы, /usr/bin", `${PATH}, /usr/bin`],
    ["/home/ivan/Рабочий стол/план.docx готов, «C:\\Мои файлы»", `${PATH} готов, «${PATH}»`],
    ["/media/ivan/a /run/media/b /mnt/d /Volumes/c ~/План.md", `${PATH} ${PATH} ${PATH} ${PATH} ${PATH}`],
    [
      "https://example.com/media/a, https://example.com/x/mnt/d",
      "https://example.com/media/a, https://example.com/x/mnt/d",
    ],
    ["/home/ivan/a.txt и/или /tmp/b", `${PATH} и/или ${PATH}`],
    ["https://example.com/home/ivan?code=abc#x, и", `https://example.com/${PATH}, и`],
    ["https://example.com/home/ivan.", `https://example.com/${PATH}`],
  ] as const;
  for (const [text, expected] of cases) assert.equal(sanitizeText(text), expected);
});

test("web addresses in a text keep what may be shown", () => {
  const cases = [
    ["(см. https://example.com/docs/page?x=1#y).", "(см. https://example.com/docs/page)."],
    ["https://example.com/list?ids[0]=7&sig={a}&name='b' и всё", "https://example.com/list' и всё"],
    ["https://example.com/list?token=abc&next=/home/ivan/x", "https://example.com/list"],
    ["[https://example.com/a](https://example.com/b?c=d)", "[https://example.com/a](https://example.com/b)"],
    ['"https://example.com/?q=1", "https://user:pass@example.com"', '"https://example.com/", "https://example.com/"'],
    ["http://localhost:3000/admin).", "[redacted-url])."],
    ["«https://example.com/a», https://example.com/b…", "«https://example.com/a», https://example.com/b…"],
    ["HTTP://[::1]/a, http://192.168.0.1/b!", "[redacted-url], [redacted-url]!"],
    ["http://ivan:pass@[2001:db8::1]/a?b=c", "http://[2001:db8::1]/a"],
  ] as const;
  for (const [text, expected] of cases) assert.equal(sanitizeText(text), expected);
});

test("whatever was changed is told once for each field", () => {
  const warnings: ContextWarning[] = [];
  const clean = (text: unknown, field: string) => sanitizeText(text, { field, warnings, maxLength: 20 });
  assert.equal(clean(" Обычный текст ", "plain"), "Обычный текст");
  assert.equal(clean("a\r\nb\u0000\u202e", "breaks"), "a\nb");
  assert.equal(clean("http://a.example/?b http://c.example/?d", "urls"), "http://a.example/ h…");
  assert.equal(clean(`${"а".repeat(17)} 😀😀`, "long"), `${"а".repeat(17)}…`);
  assert.equal(clean({ toString: 1 }, "object"), '{"toString":1}');
  assert.equal(clean(null, "nothing"), "");
  assert.deepEqual(
    warnings.map(({ code, field }) => `${field}: ${code}`),
    [
      "breaks: AI_CONTEXT_TEXT_SANITIZED",
      "urls: AI_CONTEXT_URL_COMPONENTS_REMOVED",
      "urls: AI_CONTEXT_TEXT_SANITIZED",
      "urls: AI_CONTEXT_TEXT_TRUNCATED",
      "long: AI_CONTEXT_TEXT_TRUNCATED",
    ],
  );
  assert.equal(warnings.at(-1)?.message, "Текстовое поле усечено до 20 символов.");
  assert.equal(cutText("a😀", 2), "a");
});

test("a text that comes in loses only what can't be anything but a secret", () => {
  const cases = [
    ["Password manager: Bitwarden", "Password manager: Bitwarden"],
    ["Пароль: qwerty1, max_token: 5", "Пароль: qwerty1, max_token: 5"],
    ["api_key=abc; Bearer abcdefgh", `api_key=${SECRET}; Bearer ${SECRET}`],
    ["Session: настроить срок", "Session: настроить срок"],
  ] as const;
  for (const [text, expected] of cases) assert.equal(sanitizeImportedText(text), expected);
});

test("no text stops the server", () => {
  // In time of this process alone, and held against an ordinary text: the machine may be slow or busy.
  const measure = (text: string) => {
    const start = process.cpuUsage();
    for (const clean of [sanitizeText, sanitizeImportedText]) clean(text, { maxLength: text.length });
    return process.cpuUsage(start).user;
  };
  const ordinary = measure("Обычный текст, ".repeat(100_000));
  const lines = [
    "https://a.example/.",
    "C:\\a b.",
    "password='",
    "token-",
    "cookie: a;b=",
    "cookie:=",
    "логин/пароль: x",
    "authorization: x ",
    '"C:\\a',
    "/home/a ",
    "~/",
    "//a:b",
    "\\\\a\\b c ",
    "пароль: «",
    "aA1",
  ];
  for (const line of lines) {
    assert.ok(measure(line.repeat(20_000)) < 50 * ordinary, line);
    for (const filler of [line.slice(-1), " ", "\t"]) {
      assert.ok(measure(`${line.repeat(2000)}${filler.repeat(200_000)}\n`) < 50 * ordinary, line + filler);
    }
  }
});
