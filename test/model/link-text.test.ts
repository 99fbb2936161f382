import assert from "node:assert/strict";
import { test } from "node:test";
import { getExecutablePathFromCommandValue, getUrlObject, stripOuterQuotes } from "../../model/link-text.ts";

test("only a pair of quotes around the whole value is removed", () => {
  const cases = [
    [' "C:\\a b\\x.exe" ', "C:\\a b\\x.exe"],
    ["'notes'", "notes"],
    ['"C:\\a b\\x.exe" "D:\\n.txt"', '"C:\\a b\\x.exe" "D:\\n.txt"'],
    [" \"mixed' ", "\"mixed'"],
    ['"', ""],
    [null, ""],
  ];
  for (const [value, expected] of cases) assert.equal(stripOuterQuotes(value), expected);
});

test("a command's program is found with and without quotes", () => {
  const cases = [
    ["'C:\\Apps\\tool.exe'", "C:\\Apps\\tool.exe"],
    ['"C:\\a b\\x.exe" "D:\\n.txt"', "C:\\a b\\x.exe"],
    ["C:\\Apps\\tool.exe --flag other.exe", "C:\\Apps\\tool.exe"],
    ["c:/Apps/Tool.LNK", "c:/Apps/Tool.LNK"],
    ["C:\\Apps\\tool.exec", ""],
    ['""C:\\a.exe', ""],
    ["notepad", ""],
  ];
  for (const [value, expected] of cases) assert.equal(getExecutablePathFromCommandValue(value), expected);
});

test("a web address gets the scheme that it lacks", () => {
  const hrefs = [" example.test/a b ", "HTTP://example.test", "ftp://example.test", "mailto:me", "", "http://"].map(
    (value) => getUrlObject(value)?.href ?? null,
  );
  assert.deepEqual(hrefs, [
    "https://example.test/a%20b",
    "http://example.test/",
    "ftp://example.test/",
    null,
    null,
    null,
  ]);
});
