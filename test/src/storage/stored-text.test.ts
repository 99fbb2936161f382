import assert from "node:assert/strict";
import { test } from "node:test";
import { serializeJson } from "../../../src/storage/atomic-json.ts";
import { serializeDocument } from "../../../src/storage/stored-text.ts";

test("a document put together from its entries has the one stored form", () => {
  const misleading = '\n  "list": []';
  const lists = [[], [{}], [{ a: [], b: misleading }, { c: [1, { d: "ё\n" }] }, {}]];
  for (const list of lists) {
    const documents = [{ list }, { before: misleading, nested: { list: [] }, list, after: [misleading] }];
    for (const document of documents) assert.equal(serializeDocument(document, "list").text, serializeJson(document));
  }
});
