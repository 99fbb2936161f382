import assert from "node:assert/strict";
import test from "node:test";
import type { ContextWarning } from "../../../../model/ai-bridge/safe-context.ts";
import { sanitizeText } from "../../../../src/ai-bridge/context/sanitize-text.ts";

const SECRET = "[redacted-secret]";
const PATH = "[redacted-path]";

test("no secret leaves the computer in a text", () => {
  const cases = [
    ["Authorization: Bearer abcdef123456 и дальше", `Authorization=${SECRET} ${SECRET} и дальше`],
    ["Authorization: Basic dXNlcjpwYXNz и дальше", `Authorization=${SECRET} и дальше`],
    ["SECRET_KEY=dj4ngo, Authorization: Token 9f8e", `SECRET_KEY=${SECRET}, Authorization=${SECRET}`],
    ["ключ bearer abcdef123456.", `ключ Bearer ${SECRET}`],
    ["api_key = AbC123; остальное", `api_key=${SECRET}; остальное`],
    ["?access_token=ya29.a0Af&x", `?access_token=${SECRET}`],
    ["DB_PASSWORD=hunter2; PORT=80, clientSecret: x", `DB_PASSWORD=${SECRET}; PORT=80, clientSecret=${SECRET}`],
    ["Cookie: a=1; sid=77\nпочта a@b.example", `Cookie=${SECRET}\nпочта a@b.example`],
    ["postgres://app:hunter2@db.example/shop", `postgres://app:${SECRET}@db.example/shop`],
    ['{"user": "ivan", "password": "два слова; и знак", "a": 1}', `{"user": "ivan", "password"=${SECRET}, "a": 1}`],
    ["Password: солнышко, password=«два слова»", `Password=${SECRET}, password=${SECRET}`],
    ["Пароль: Kotik19, пароль: обсудить с Олей", `Пароль=${SECRET}, пароль: обсудить с Олей`],
    ["Password reset flow: design, max_tokens: 400", "Password reset flow: design, max_tokens: 400"],
    ["Vue3ToReact18MigrationPlan2024, secretary: Анна", "Vue3ToReact18MigrationPlan2024, secretary: Анна"],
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
    ["c:/data/a.txt и b.txt", `${PATH} и b.txt`],
    ["\\\\server\\Общая папка\\отчёт, \\\\server", `${PATH} \\\\server`],
    ["/home/иван/документы, /usr/bin", `${PATH}, /usr/bin`],
    ["/home/ivan/a.txt и/или /tmp/b", `${PATH} и/или ${PATH}`],
    ["https://example.com/home/ivan?code=abc#x и", `https://example.com/${PATH} и`],
  ] as const;
  for (const [text, expected] of cases) assert.equal(sanitizeText(text), expected);
});

test("web addresses in a text keep what may be shown", () => {
  const cases = [
    ["(см. https://example.com/docs/page?x=1#y).", "(см. https://example.com/docs/page)."],
    ["https://example.com/list?ids[0]=7&sig=a и всё", "https://example.com/list и всё"],
    ["https://example.com/list?token=abc&next=/home/ivan/x", "https://example.com/list"],
    ["[https://example.com/a](https://example.com/b?c=d)", "[https://example.com/a](https://example.com/b)"],
    ['"https://example.com/?q=1", "https://user:pass@example.com"', '"https://example.com/", "https://example.com/"'],
    ["http://localhost:3000/admin).", "[redacted-url])."],
    ["«https://example.com/a», https://example.com/b…", "«https://example.com/a», https://example.com/b…"],
    ["“https://example.com/a”, адрес без https://.", "“https://example.com/a”, адрес без https://."],
    ["http://192.168.0.1/b!", "[redacted-url]!"],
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
});

test("no text stops the server", () => {
  // In time of this process alone, and held against an ordinary text: the machine may be slow or busy.
  const measure = (text: string) => {
    const start = process.cpuUsage();
    sanitizeText(text, { maxLength: text.length });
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
    '"C:\\a',
    "/home/a ",
    "\\\\a\\b c ",
    "пароль: «",
    "пароль:",
    "http://a?[",
  ];
  for (const line of lines) {
    assert.ok(measure(line.repeat(20_000)) < 50 * ordinary, line);
    for (const filler of [line.slice(-1), " ", "\t"]) {
      assert.ok(measure(`${line.repeat(2000)}${filler.repeat(200_000)}\n`) < 50 * ordinary, line + filler);
    }
  }
});
