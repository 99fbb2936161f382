import assert from "node:assert/strict";
import { afterEach, beforeEach, test } from "node:test";
import type { CardDiff, CardMappingView } from "../../../../model/ai-bridge/cards-import.ts";
import type { LinkRecord } from "../../../../model/dashboard.ts";
import { replaceDisk } from "../../../../src/storage/disk.ts";
import { createMemoryDisk } from "../../storage/memory-disk.ts";
import { link, prepareData, proposal, putInto, startCardsImport } from "./set-up.ts";

let restoreDisk: () => void;
beforeEach(async () => {
  restoreDisk = replaceDisk(createMemoryDisk());
  await prepareData();
});
afterEach(() => restoreDisk());

const TABLE = "https://docs.example.ru/table";
const ESTIMATE = "Смета: C:\\Ремонт\\смета.xlsx";
const office = { cardType: "project", title: "Ремонт офиса", icon: "🏢", project: { status: "active" } };
const update = (members: object) => ({ intendedOperation: "update_existing_card", referenceCardRef: "C1", ...members });
const addLinks = { intendedOperation: "add_links_to_existing_card", referenceCardRef: "C2" };

interface Case {
  slot: number;
  card: object;
  /** The card's links after the apply. */
  stored: [label: string, value: string][];
  /** Titles of the links in the difference. */
  removed?: string[];
  added?: string[];
  preserved?: string[];
  diff?: Partial<CardDiff>;
}

const cases: Record<string, Case> = {
  "an update keeps the user's own addresses, each with its own title": {
    slot: 1,
    card: update({
      ...office,
      links: [link("Сроки", TABLE), link("Смета: [redacted-path]", TABLE), link("Плитка", `${TABLE}/tiles`)],
    }),
    stored: [
      ["Сроки", `${TABLE}?id=18`],
      [ESTIMATE, `${TABLE}?id=17&key=Q7#итог`],
      ["Плитка", `${TABLE}/tiles`],
    ],
    removed: ["Чертежи"],
    added: ["Плитка"],
    preserved: ["Сроки", ESTIMATE],
    diff: { titleChanged: false, noteRemoved: true, destructive: true },
  },
  "a renamed link keeps its address, and a title that was not shown whole": {
    slot: 1,
    card: update({ ...office, links: [link("Таблица", TABLE), link("Календарь", TABLE)] }),
    stored: [
      [ESTIMATE, `${TABLE}?id=17&key=Q7#итог`],
      ["Календарь", `${TABLE}?id=18`],
    ],
    removed: ["Чертежи"],
    preserved: [ESTIMATE, "Календарь"],
    diff: { destructive: true },
  },
  "a link from another card brings its own address; one that is left out is removed, whatever it looks like": {
    slot: 1,
    card: update({ ...office, links: [link("График", TABLE), link("Сроки", TABLE)] }),
    stored: [
      ["График", `${TABLE}?id=19`],
      ["Сроки", `${TABLE}?id=18`],
    ],
    removed: [ESTIMATE, "Чертежи"],
    added: ["График"],
    preserved: ["Сроки"],
  },
  "links are added to a card with a local address and lose nothing": {
    slot: 2,
    card: { ...addLinks, links: [link("Схема сети", "https://wiki.example.ru/net")] },
    stored: [
      ["Роутер", "http://192.168.1.1/admin"],
      ["Схема сети", "https://wiki.example.ru/net"],
    ],
    added: ["Схема сети"],
    diff: { destructive: false },
  },
  "an empty proposal leaves an empty card": {
    slot: 2,
    card: { intendedOperation: "propose_empty_card", cardType: "empty", title: null, icon: null },
    stored: [],
    removed: ["Роутер"],
    diff: { titleChanged: true, kindChanged: false, destructive: true },
  },
};

for (const [name, { slot, card, stored, removed = [], added = [], preserved = [], diff = {} }] of Object.entries(
  cases,
)) {
  test(name, async () => {
    const cards = startCardsImport();
    const { id } = cards.readCard(slot);
    const first = cards.preview([proposal(card)]);
    assert.deepEqual(first.errors, []);
    const placed = cards.place(first, [putInto(slot)]);
    assert.deepEqual(placed.errors, []);
    const shown = (placed.mappings[0] as CardMappingView).diff as CardDiff;
    const titles = (links: { title: string }[]) => links.map(({ title }) => title);
    assert.deepEqual(
      [titles(shown.removedLinks), titles(shown.addedLinks), titles(shown.preservedLinks)],
      [removed, added, preserved],
    );
    assert.deepEqual({ ...shown, ...diff }, shown);

    const { summary } = await cards.apply(placed);
    assert.deepEqual([summary.linksAdded, summary.linksRemoved], [added.length, removed.length]);
    const after = cards.readCard(slot);
    assert.equal(after.id, id);
    assert.deepEqual(
      after.links.map(({ label, value }: LinkRecord) => [label, value]),
      stored,
    );
  });
}

test("what a card would lose needs the user's word for the card and for the whole", async () => {
  const cards = startCardsImport();
  const { links } = cards.readCard(2);
  // Only the note goes.
  await cards.store.mutateConfigAndTasks({
    allowAnyTaskRevision: true,
    expectedConfigChecksum: cards.store.readTasksContext().configChecksum,
    mutate: (config) => {
      const [office, server] = config.workspaces[0]?.blocks ?? [];
      Object.assign(server ?? {}, { note: office?.note, links: [] });
    },
  });
  assert.equal(links.length, 1);
  const first = cards.preview([proposal({ title: "Серверная", icon: "🖥️" })]);
  const silent = cards.place(first, [{ ...putInto(2), acknowledgements: {} }]);
  assert.deepEqual([silent.state, silent.summary.destructiveOperationCount], ["conflict", 1]);
  assert.deepEqual(
    silent.errors.map(({ code }) => code),
    ["AI_CARDS_IMPORT_DESTRUCTIVE_ACK_REQUIRED"],
  );
  const refusal = { code: "AI_CARDS_APPLY_DESTRUCTIVE_CONFIRMATION_REQUIRED", statusCode: 400 };
  await assert.rejects(cards.apply(silent, true), refusal);
  const agreed = cards.place(silent, [putInto(2)]);
  await assert.rejects(cards.apply(agreed, false), refusal);
  await cards.apply(agreed, true);
  assert.equal(cards.readCard(2).note, undefined);
});
