import assert from "node:assert/strict";
import test from "node:test";
import { stableStringify } from "../../model/json.ts";

test("equal JSON values have one text, whatever the order of their members", () => {
  const value = { b: [{ d: undefined, c: null }], 9: 1, 10: "я" };
  assert.equal(stableStringify(value), '{"10":"я","9":1,"b":[{"c":null}]}');
});
