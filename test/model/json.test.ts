/*
 * Checks that sorted text, copying and comparison agree on what a JSON value is, above all for
 * undefined members, integer-like keys and a member named "__proto__".
 */
import assert from "node:assert/strict";
import test from "node:test";
import { cloneJson, isSameJson, stableStringify, writeSorted } from "../../model/json.ts";

test("equal JSON values have one text, whatever the order of their members", () => {
  const value = { b: [{ d: undefined, c: null }, undefined], B: "я" };
  assert.equal(stableStringify(value), '{"B":"я","b":[{"c":null},null]}');
  // JavaScript lists integer keys by number, 9 before 10, so sorting the keys isn't enough if they
  // are then put into an object; as text, "10" comes first.
  assert.equal(stableStringify({ ...value, 9: 1, 10: 2 }), '{"10":2,"9":1,"B":"я","b":[{"c":null},null]}');
  // JSON.parse makes this an ordinary member, while a plain assignment would set the prototype and
  // lose it.
  const text = '{"__proto__":{"a":1}}';
  assert.equal(stableStringify(JSON.parse(text)), text);

  const nested = { b: [[], {}, [{ a: 1 }, undefined]], a: { c: undefined } };
  // The depth may change how the text is divided into pieces, but not the joined text.
  for (const depth of [0, 1, 2, 3, 4]) {
    const pieces: string[] = [];
    writeSorted(nested, (piece) => pieces.push(piece), depth);
    assert.equal(pieces.join(""), '{"a":{},"b":[[],{},[{"a":1},null]]}');
  }
});

test("a copy shares nothing, and equals what its text would give", () => {
  const value = JSON.parse('{"list": [[], {"a": null}], "__proto__": {"own": [1]}}');
  const copy = cloneJson({ ...value, missing: undefined });
  assert.equal(JSON.stringify(copy), JSON.stringify(value));
  assert.ok(isSameJson(copy, value) && !Object.hasOwn(copy, "missing"));
  // Changes an object deep inside the copy; a shared reference would show in the original.
  copy.list[1].a = 1;
  assert.equal(JSON.stringify(value), '{"list":[[],{"a":null}],"__proto__":{"own":[1]}}');
});

test("values are the same whatever the order of their members, and never when one is missing", () => {
  assert.ok(isSameJson({ a: 1, b: { c: [null] } }, { b: { c: [null] }, a: 1 }));
  const different = [
    {},
    { a: 1 },
    { a: undefined },
    { b: 1 },
    { a: null },
    { a: [] },
    { a: {} },
    { a: [1] },
    { a: "1" },
  ];
  for (const left of different) {
    // Each entry is an object of its own, so identity holds just where an entry meets itself. Even
    // {} and { a: undefined } must differ.
    for (const right of different) assert.equal(isSameJson(left, right), left === right);
  }
});
