import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { after, beforeEach, test } from "node:test";
import express from "express";
import type { CardRecord, DashboardConfig } from "../../../model/dashboard.ts";
import { serve } from "../http-client.ts";

const dataFolder = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-quillet-config-"));
const configPath = path.join(dataFolder, "config.json");
process.env.TAMSEL_QUILLET_DATA_DIR = dataFolder;
// The stores fix their folder when they load.
const { configRouter } = await import("../../../src/dashboard/routes.ts");
const { executeSaveConfig, findLinkInConfig, readStoredConfig, saveConfigQueued } = await import(
  "../../../src/dashboard/store.ts"
);
const { getDataWriteQueue } = await import("../../../src/storage/write-queue.ts");
const { normalizeAndValidateCompleteConfig } = await import("../../../src/dashboard/complete-config.ts");
const { recoveryGate } = await import("../../../src/gate/gate.ts");

const cardId = (n: number) => `card_${String(n).padStart(32, "0")}`;
const card = (n: number, more: object = {}) => ({ id: cardId(n), title: `К${n}`, ...more });
const link = { label: "Проект", type: "folder", value: "C:\\Проект" };

/** Three workspaces: "a" with cards 1 to 3, "b" with 4 to 6 of which 5 is a project, "c" with 7 to 9. */
function storedDocument() {
  return {
    appTitle: "Мой стол",
    workspaces: [
      { id: "a", title: "A", blocks: [card(1, { links: [link] }), card(2), card(3)] },
      { id: "b", title: "B", blocks: [card(4), card(5, { kind: "project" }), card(6)] },
      { id: "c", title: "C", blocks: [card(7), card(8), card(9)] },
    ],
  };
}

beforeEach(() => {
  fs.rmSync(dataFolder, { recursive: true, force: true });
  fs.mkdirSync(dataFolder);
  fs.writeFileSync(configPath, JSON.stringify(storedDocument()));
});
after(() => fs.rmSync(dataFolder, { recursive: true, force: true }));

/** Every file of the data folder with its text. */
function readFolder(): Record<string, string> {
  const names = fs.readdirSync(dataFolder, { recursive: true, encoding: "utf8" });
  const files = names.filter((name) => fs.statSync(path.join(dataFolder, name)).isFile());
  return Object.fromEntries(files.map((name) => [name, fs.readFileSync(path.join(dataFolder, name), "utf8")]));
}

type Workspaces = [
  DashboardConfig["workspaces"][0],
  DashboardConfig["workspaces"][0],
  DashboardConfig["workspaces"][0],
];

test("a save may move cards and whole workspaces, but neither invent, lose nor convert them", () => {
  const newCards = [{ title: "Новая" }] as unknown as CardRecord[];
  const accepted: Record<string, (workspaces: Workspaces) => unknown> = {
    "two cards change places across workspaces"([a, b]) {
      [a.blocks[0], b.blocks[1]] = [b.blocks[1] as CardRecord, a.blocks[0] as CardRecord];
    },
    "a workspace is put aside": ([, b]) => Object.assign(b, { archived: true }),
    "a workspace without projects is deleted": (workspaces) => workspaces.splice(2, 1),
    "a new workspace comes with unidentified cards": (workspaces) =>
      workspaces.push({ id: "d", title: "D", icon: "", blocks: newCards }),
  };
  for (const [what, change] of Object.entries(accepted)) {
    const { config } = readStoredConfig();
    change(config.workspaces as Workspaces);
    executeSaveConfig(config);
    const saved = readStoredConfig().config.workspaces;
    const ids = saved.flatMap((workspace) => workspace.blocks.map((block) => block.id));
    assert.equal(new Set(ids).size, saved.length * 3, what);
    fs.writeFileSync(configPath, JSON.stringify(storedDocument()));
  }

  const refused: [string, (workspaces: Workspaces) => unknown, string, unknown?][] = [
    ["a card is missing", ([a]) => a.blocks.pop(), "CARD_ID_MISSING", { workspaceId: "a", cardIndex: 2 }],
    ["a card is one too many", ([a]) => a.blocks.push({} as CardRecord), "CONFIG_STRUCTURE_INVALID"],
    ["an identifier is made up", ([a]) => Object.assign(a.blocks[0] ?? {}, { id: cardId(99) }), "CARD_ID_UNKNOWN"],
    ["an identifier is null", ([a]) => Object.assign(a.blocks[0] ?? {}, { id: null }), "CARD_ID_INVALID"],
    ["an identifier repeats", ([a]) => Object.assign(a.blocks[0] ?? {}, { id: cardId(9) }), "CARD_ID_DUPLICATE"],
    ["two workspaces are one", ([a]) => Object.assign(a, { id: " b " }), "WORKSPACE_ID_DUPLICATE"],
    [
      "a card is replaced by one of a deleted workspace",
      (workspaces) => workspaces[0].blocks.splice(0, 1, ...(workspaces.splice(2, 1)[0]?.blocks.slice(0, 1) ?? [])),
      "CARD_ID_MISSING",
      { id: cardId(1), sourceWorkspaceId: "a" },
    ],
    [
      "a project goes with its workspace",
      (workspaces) => workspaces.splice(1, 1),
      "PROJECT_CATALOG_CHANGE_REQUIRES_LIFECYCLE",
      { disappearingProjectIds: [cardId(5)], appearingProjectIds: [] },
    ],
    [
      "a card becomes a project",
      ([a]) => Object.assign(a.blocks[0] ?? {}, { kind: "project" }),
      "PROJECT_CATALOG_CHANGE_REQUIRES_LIFECYCLE",
      { disappearingProjectIds: [], appearingProjectIds: [cardId(1)] },
    ],
  ];
  const before = readFolder();
  for (const [what, change, code, details] of refused) {
    const { config } = readStoredConfig();
    change(config.workspaces as Workspaces);
    assert.throws(() => executeSaveConfig(config), { code, ...(details ? { details } : {}) }, what);
    assert.deepEqual(readFolder(), before, what);
  }
});

test("every save leaves a copy of what it replaced, but a look at another workspace pushes out none", () => {
  const save = (changes: Partial<DashboardConfig>) => executeSaveConfig({ ...readStoredConfig().config, ...changes });
  const listCopies = () => Object.entries(readFolder()).filter(([name]) => name.includes("backup"));
  save({ appTitle: "Новый стол" });
  const copies = listCopies();
  assert.deepEqual([...new Set(copies.map(([, text]) => text))], [JSON.stringify(storedDocument())]);
  save({ activeWorkspaceId: "b" });
  assert.equal(readStoredConfig().config.activeWorkspaceId, "b");
  assert.deepEqual(listCopies(), copies);
  save({ activeWorkspaceId: "c", appTitle: "Мой стол" });
  assert.equal(listCopies().length, copies.length + 1);
});

test("a save hears of its own faults before those of the stored document", () => {
  const stored = storedDocument();
  const faulty = { ...stored, workspaces: [...stored.workspaces, ...stored.workspaces] };
  for (const [text, incoming, code] of [
    ["{", { workspaces: {} }, "INVALID_JSON"],
    [JSON.stringify(faulty), { workspaces: {} }, "CONFIG_STRUCTURE_INVALID"],
    [JSON.stringify(faulty), stored, "CARD_ID_DUPLICATE"],
  ] as const) {
    fs.writeFileSync(configPath, text);
    assert.throws(() => executeSaveConfig(incoming), { code });
  }
});

test("the first save of all gets its identifiers from the server", () => {
  fs.rmSync(configPath);
  assert.throws(() => readStoredConfig(), { code: "CONFIG_MISSING", statusCode: 503 });
  assert.throws(() => executeSaveConfig(storedDocument()), { code: "CARD_ID_UNKNOWN" });
  const { config } = executeSaveConfig({ appTitle: "Новый", blocks: [] });
  assert.deepEqual(readStoredConfig().config, config);
  assert.deepEqual(Object.keys(readFolder()), ["config.json"]);
  fs.writeFileSync(configPath, " \n");
  assert.throws(() => readStoredConfig(), { code: "CONFIG_EMPTY", statusCode: 503 });
});

test("a read gives what the file holds, whatever became of earlier answers", () => {
  const readAnew = () => normalizeAndValidateCompleteConfig(JSON.parse(fs.readFileSync(configPath, "utf8")));
  const { config } = readStoredConfig();
  config.workspaces[0]?.blocks[0]?.links.push({ label: " ", type: "url", value: "a.test" });
  const saved = executeSaveConfig(config).config;
  assert.deepEqual(readStoredConfig().config, readAnew());
  for (const answer of [saved, readStoredConfig().config]) answer.workspaces.pop();
  assert.deepEqual(readStoredConfig().config, readAnew());
  fs.writeFileSync(configPath, fs.readFileSync(configPath, "utf8").replace("Мой стол", "Мой стул"));
  assert.equal(readStoredConfig().config.appTitle, "Мой стул");
});

test("a link is found by exactly what is stored", () => {
  assert.deepEqual(findLinkInConfig(link.type, link.value), link);
  for (const value of [`${link.value} `, link.value.toLowerCase()])
    assert.equal(findLinkInConfig("folder", value), null);
});

test("a save that waited behind a change that could not be undone is refused", async () => {
  recoveryGate.enterNormal();
  const stored = fs.readFileSync(configPath, "utf8");
  const stop = () => recoveryGate.enterRecovery({ primaryState: "transaction_recovery_required" });
  getDataWriteQueue(dataFolder).enqueue(stop);
  await assert.rejects(saveConfigQueued(storedDocument()), { code: "RECOVERY_GATE_BLOCKED" });
  assert.equal(fs.readFileSync(configPath, "utf8"), stored);
  recoveryGate.enterNormal();
});

test("the page reads, saves and never overwrites what it has not seen", async (context) => {
  context.mock.method(console, "error", () => {});
  const { send } = await serve(context, express().use(express.json(), configRouter));
  const save = (config: unknown, headers = {}) =>
    send({
      method: "PUT",
      path: "/",
      headers: { "Content-Type": "application/json", ...headers },
      body: JSON.stringify(config),
    });
  const etagOfFile = () => `"${createHash("sha256").update(fs.readFileSync(configPath)).digest("hex")}"`;
  recoveryGate.enterNormal();

  const read = await send({ path: "/" });
  const seen = read.headers.etag as string;
  assert.equal(seen, etagOfFile());
  assert.equal((await send({ path: "/", headers: { "If-None-Match": seen } })).status, 304);

  const config = JSON.parse(read.text);
  const first = await save({ ...config, appTitle: "Первая вкладка" }, { "If-Match": seen });
  assert.equal(first.status, 200);
  assert.equal(first.headers.etag, etagOfFile());
  assert.equal((await send({ path: "/", headers: { "If-None-Match": seen } })).status, 200);
  const before = readFolder();
  const second = await save({ ...config, appTitle: "Вторая вкладка" }, { "If-Match": seen });
  assert.equal(second.status, 409);
  assert.deepEqual(JSON.parse(second.text), {
    error: "Dashboard config изменился. Требуется загрузить актуальный config.",
    code: "CONFIG_CHECKSUM_CONFLICT",
    details: { expectedConfigChecksum: seen.slice(1, -1), actualConfigChecksum: etagOfFile().slice(1, -1) },
  });
  assert.deepEqual(readFolder(), before);
  assert.equal((await save({ ...config, appTitle: "Без условия" })).status, 200);

  // Both were built on the same text: the queue lets only the first of them through.
  const condition = { "If-Match": etagOfFile() };
  const titles = ["Одновременно 1", "Одновременно 2"];
  const answers = await Promise.all(titles.map((appTitle) => save({ ...config, appTitle }, condition)));
  assert.deepEqual(answers.map((answer) => answer.status).sort(), [200, 409]);

  assert.equal(JSON.parse((await save([])).text).code, "INVALID_CONFIG_PAYLOAD");
  assert.deepEqual(JSON.parse((await send({ path: "/backup/status" })).text), { status: "ok", hasBackup: true });
  const restore = await send({ method: "POST", path: "/backup/restore" });
  assert.equal(restore.status, 409);
  assert.equal(JSON.parse(restore.text).details.sourceId, "legacy:latest-config");

  recoveryGate.enterRecovery();
  const refused = await save(config);
  assert.equal(refused.status, 503);
  assert.equal(JSON.parse(refused.text).details.operation, "config_save");
});
