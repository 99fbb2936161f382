import assert from "node:assert/strict";
import { test } from "node:test";
import { createStrictJsonParser } from "../../../../src/ai-bridge/answers/strict-json.ts";

const parse = createStrictJsonParser({
  limits: { maxJsonTextBytes: 400, maxJsonDepth: 4, maxParsedNodes: 12, maxObjectKeys: 6 },
  codePrefix: "",
  surroundingTextCode: "AROUND",
});
const fence = "```";

test("an answer is read with or without one fence, and told what was removed", () => {
  const json = '{"tasks": [{"title": "\\u0041\\"", "n": -1.5e+3}]}';
  const expected = { tasks: [{ title: 'A"', n: -1500 }] };
  const counts = { maxDepth: 4, nodeCount: 5, keyCount: 3, utf8Bytes: json.length };
  for (const [text, bomRemoved, outerWhitespaceRemoved, fenceRemoved] of [
    [json, false, false, false],
    [`\uFEFF\uFEFF${json}`, true, true, false],
    [` \uFEFF${json}`, false, true, false],
    [`${fence}JSON \t\r\n\n ${json} \r\n${fence}`, false, false, true],
    [`\uFEFF\n${fence}json\n${json}\n${fence}\u00A0`, true, true, true],
  ] as const) {
    const { parsed, facts } = parse(text);
    assert.deepEqual(parsed, expected);
    const { inputTextChecksum, normalizedTextChecksum, ...rest } = facts;
    assert.deepEqual(rest, { ...counts, bomRemoved, outerWhitespaceRemoved, fenceRemoved }, text);
    assert.equal(inputTextChecksum === normalizedTextChecksum, text === json);
  }
  assert.deepEqual(parse("{}").facts.maxDepth, 1);
});

test("a hostile or damaged answer is refused with its first fault", () => {
  const nested = (depth: number) => `${'{"a":'.repeat(depth)}1${"}".repeat(depth)}`;
  const refusals: [code: string, text: unknown, details?: object][] = [
    ["TEXT_REQUIRED", { toString: 1 }],
    ["TEXT_REQUIRED", " \n\uFEFF\u2028"],
    ["TEXT_TOO_LARGE", `{"a":"${"я".repeat(200)}"}`, { maxBytes: 400 }],
    ["TEXT_TOO_LARGE", `{}${" ".repeat(399)}`],
    ["FENCE_INVALID", `${fence}\n{}\n${fence}`],
    ["FENCE_INVALID", `${fence}jsonc\n{}\n${fence}`],
    ["FENCE_INVALID", `${fence}json {} ${fence}`],
    ["FENCE_INVALID", `Вот:\n${fence}json\n{}\n${fence}`],
    ["FENCE_INVALID", `${fence}json\n{}\n${fence}\n${fence}json\n{}\n${fence}`],
    ["FENCE_INVALID", `${fence}json\n \n${fence}`],
    ["FENCE_INVALID", '{"description":"~~~"}'],
    ["AROUND", "Вот ответ: {}"],
    ["AROUND", "// {}"],
    ["AROUND", "{} Готово!"],
    ["ROOT_INVALID", "[{}]"],
    ["ROOT_INVALID", "null"],
    ["DEPTH_EXCEEDED", nested(4), { maxDepth: 4 }],
    ["DEPTH_EXCEEDED", "[".repeat(400)],
    ["NODE_LIMIT_EXCEEDED", `{"a":[${Array(11).fill("0")}]}`, { maxNodes: 12 }],
    ["KEY_LIMIT_EXCEEDED", `{${[1, 2, 3, 4, 5, 6, 7].map((key) => `"${key}":0`)}}`, { maxKeys: 6 }],
    ["DANGEROUS_KEY", '{"a":[{"constructor":1}]}', { path: "$.a[0].constructor" }],
    ["DANGEROUS_KEY", '{"\\u005f_proto__":{}}', { path: "$.__proto__" }],
    ["DUPLICATE_OBJECT_KEY", `{"a":{"a":1},"\\u0061":${nested(9)}}`, { path: "$.a" }],
    ["JSON_INVALID", '{"a":1,}', { path: "$" }],
    ["JSON_INVALID", '{"a":[1,]}', undefined],
    ["JSON_INVALID", '{"a":[1', { path: "$.a" }],
    ["JSON_INVALID", '{"a" 1}'],
    ["JSON_INVALID", "{'a':1}"],
    ["JSON_INVALID", '{"a":01}'],
    ["JSON_INVALID", '{"a":+1}'],
    ["JSON_INVALID", '{"a":truely}'],
    ["JSON_INVALID", '{"a":1 /* */}'],
    ["JSON_INVALID", '{"a":"\n"}', { path: "$.a" }],
    ["JSON_INVALID", '{"a":"\\x"}', { path: "$.a" }],
    ["JSON_INVALID", '{"a":"\\'],
    ["JSON_INVALID", '{"a":"'],
    ["JSON_INVALID", '{"a":'],
    ["JSON_INVALID", "{"],
    ["JSON_INVALID", '{"a"\u00A0:1}'],
  ];
  for (const [code, text, details] of refusals) {
    const statusCode = /LARGE|EXCEEDED/.test(code) ? 413 : 400;
    assert.throws(() => parse(text), { code, statusCode, ...(details && { details }) }, String(JSON.stringify(text)));
  }
});
