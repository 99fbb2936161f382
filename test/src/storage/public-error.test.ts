import assert from "node:assert/strict";
import test from "node:test";
import { CodedError } from "../../../model/coded-error.ts";
import {
  createSafeErrorLog,
  redactString,
  sanitizePublicDetails,
  sanitizePublicError,
} from "../../../src/storage/public-error.ts";

test("local paths never leave the server", () => {
  const cases = [
    ["open 'C:\\Users\\me\\config.json' failed", "open '[redacted-path]' failed"],
    ["c:/data|D:\\", "[redacted-path]|D:\\"],
    ["\\\\server\\share\\file, \\\\server", "[redacted-path] \\\\server"],
    ["EACCES: /home/me/data/config.json, /usr/bin", "EACCES: [redacted-path], /usr/bin"],
    ["/home/Иван", "/home/Иван"],
    ["see https://example.org/a b", "see http[redacted-path] b"],
    ["C:\\My Files\\a.txt", "[redacted-path] Files\\a.txt"],
  ] as const;
  for (const [text, expected] of cases) assert.equal(redactString(text), expected);
  // The path goes first, so the cut can't leave a part of one.
  assert.equal(redactString(`${"x".repeat(1990)} C:\\secret\\file`).length, 2000);
  assert.doesNotMatch(redactString(`${"x".repeat(1990)} C:\\secret\\file`), /secret/);
});

test("details stay small and say nothing about what is stored", () => {
  const looped: Record<string, unknown> = { file: "tasks.json" };
  looped.self = looped;
  const cause = new CodedError("EPERM", "rename /tmp/a/b", { revision: 2n });
  const cases: [unknown, unknown][] = [
    [
      { transactionId: "txn_1", cardIds: ["a"], backupPath: "x", myToken: "x", tasks: [], transactionFolder: "txn_1" },
      { transactionFolder: "txn_1" },
    ],
    [looped, { file: "tasks.json", self: "[circular]" }],
    [
      [1, () => 1, undefined, Symbol("s")],
      [1, null],
    ],
    [
      { cause },
      {
        cause: {
          name: "CodedError",
          message: "rename [redacted-path]",
          code: "EPERM",
          statusCode: 500,
          details: { revision: "2" },
        },
      },
    ],
    [{ a: { a: { a: { a: { a: { a: {}, n: 1 } } } } } }, { a: { a: { a: { a: { a: { a: "[truncated]", n: 1 } } } } } }],
  ];
  for (const [details, expected] of cases) assert.deepEqual(sanitizePublicDetails(details), expected);

  const items = Array.from({ length: 60 }, (_, index) => (index === 3 ? () => index : index));
  assert.equal((sanitizePublicDetails(items) as unknown[]).length, 49);
  const members = Object.fromEntries(Array.from({ length: 100 }, (_, n) => [n < 5 ? `${n}path` : `m${n}`, n]));
  assert.equal(Object.keys(sanitizePublicDetails(members) as object).length, 75);
});

test("any thrown value becomes a complete record", () => {
  const internal = { code: "INTERNAL_ERROR", message: "Внутренняя ошибка приложения.", details: null };
  for (const thrown of ["text", 7, undefined, null, {}]) {
    assert.deepEqual(sanitizePublicError(thrown), { statusCode: 500, error: internal });
  }
  const fallback = { statusCode: 503, code: "RECOVERY_APPLY_FAILED", message: "Не удалось." };
  assert.deepEqual(sanitizePublicError({ statusCode: "404", details: { a: 1 } }, fallback), {
    statusCode: 503,
    error: { code: "RECOVERY_APPLY_FAILED", message: "Не удалось.", details: { a: 1 } },
  });
  assert.deepEqual(createSafeErrorLog("", new CodedError("BUSY", "занято", null, 409)), {
    scope: "application",
    code: "BUSY",
    message: "занято",
    statusCode: 409,
    details: null,
  });
});
