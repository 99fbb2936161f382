import assert from "node:assert/strict";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { initializeStableCardIds } from "../../../src/dashboard/card-id-startup.ts";

function makeFolder(context: TestContext, files: Record<string, string> = {}): string {
  const dataFolder = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-quillet-startup-"));
  context.after(() => fs.rmSync(dataFolder, { recursive: true, force: true }));
  for (const [name, text] of Object.entries(files)) fs.writeFileSync(path.join(dataFolder, name), text);
  return dataFolder;
}

const readText = (dataFolder: string) => fs.readFileSync(path.join(dataFolder, "config.json"), "utf8");
const cardIds = (text: string): string[] => text.match(/card_[0-9a-f]{32}/g) ?? [];

test("older dashboards open with identifiers that stay", (context) => {
  const workspace = (more: object) => ({ title: "Работа", blocks: [{ title: "Сайт" }, {}, {}], ...more });
  const older = {
    "cards without workspaces": { title: "Старая панель", blocks: [{ title: "Сайт", links: [{ value: "a.test" }] }] },
    "workspaces without identifiers, of one title": {
      workspaces: [workspace({}), workspace({}), workspace({ id: "x" })],
    },
    "a workspace that lacks one card": {
      workspaces: [{ id: "x", blocks: [{ id: `card_${"1".repeat(32)}` }, { id: `card_${"2".repeat(32)}` }] }],
    },
  };
  for (const [what, document] of Object.entries(older)) {
    const dataFolder = makeFolder(context, { "old.json": JSON.stringify(document) });
    const legacyConfigPath = path.join(dataFolder, "old.json");
    const first = initializeStableCardIds({ dataFolder, legacyConfigPath });
    const text = readText(dataFolder);
    const cardCount = 3 * JSON.parse(text).workspaces.length;
    assert.equal(first.status, "migrated", what);
    assert.equal(new Set(cardIds(text)).size, cardCount, what);
    assert.equal(first.assignedCardIds, cardCount - cardIds(JSON.stringify(document)).length, what);
    const kept = fs.readFileSync(path.join(first.protectedSnapshotPath as string, "config.json"), "utf8");
    assert.equal(kept, JSON.stringify(document), what);

    assert.equal(initializeStableCardIds({ dataFolder, legacyConfigPath }).status, "already_migrated", what);
    assert.equal(readText(dataFolder), text, what);
  }
});

test("a missing or blank file is replaced only when allowed", (context) => {
  const dataFolder = makeFolder(context);
  assert.equal(initializeStableCardIds({ dataFolder }).status, "no_config");
  const legacyConfigPath = path.join(makeFolder(context, { "broken.json": "{" }), "broken.json");
  assert.throws(() => initializeStableCardIds({ dataFolder, legacyConfigPath }), { code: "INVALID_JSON" });
  assert.deepEqual(fs.readdirSync(dataFolder), []);
  assert.equal(initializeStableCardIds({ dataFolder, allowInitialConfig: true }).assignedCardIds, 3);
  assert.equal(cardIds(readText(dataFolder)).length, 3);

  const blank = makeFolder(context, { "config.json": "\n" });
  assert.throws(() => initializeStableCardIds({ dataFolder: blank, allowReplaceEmptyConfig: false }), {
    code: "CONFIG_EMPTY",
  });
  assert.equal(readText(blank), "\n");
  assert.equal(initializeStableCardIds({ dataFolder: blank }).status, "initialized");
});

test("a damaged identifier stops the start before anything is written", (context) => {
  for (const id of [null, "card_1", 5]) {
    const text = JSON.stringify({ workspaces: [{ id: "a", blocks: [{}, { id }] }] });
    const dataFolder = makeFolder(context, { "config.json": text });
    const details = { workspaceId: "a", cardIndex: 1, value: id };
    assert.throws(() => initializeStableCardIds({ dataFolder }), { code: "CARD_ID_INVALID", details });
    assert.deepEqual(fs.readdirSync(dataFolder), ["config.json"]);
    assert.equal(readText(dataFolder), text);
  }
});
