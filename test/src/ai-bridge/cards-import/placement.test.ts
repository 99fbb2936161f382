import assert from "node:assert/strict";
import { afterEach, beforeEach, test } from "node:test";
import type { CardMappingView } from "../../../../model/ai-bridge/cards-import.ts";
import { replaceDisk } from "../../../../src/storage/disk.ts";
import { createMemoryDisk } from "../../storage/memory-disk.ts";
import { link, prepareData, proposal, putInto, startCardsImport } from "./set-up.ts";

let restoreDisk: () => void;
beforeEach(async () => {
  restoreDisk = replaceDisk(createMemoryDisk());
  await prepareData();
});
afterEach(() => restoreDisk());

type Links = [label: string, value: string][];

const DOCUMENT = "https://docs.example.ru/document";
const VIDEO = "https://video.example.ru/watch";
const FOLDER: Links[0] = ["Чертежи", "C:\\Чертежи"];
const ROUTER: Links[0] = ["Роутер", "http://192.168.1.1/admin"];

/** "Ремонт офиса" or "Серверная" as the assistant was shown it, with other links. */
const update = (slot: 1 | 2, links: object[], members = {}) => {
  const face = [
    { cardType: "project", title: "Ремонт офиса", icon: "🏢", project: { status: "active" } },
    { title: "Серверная", icon: "🖥️" },
  ][slot - 1];
  const reference = { intendedOperation: "update_existing_card", referenceCardRef: `C${slot}` };
  return proposal({ clientKey: `CARD_${slot}`, ...face, ...reference, links, ...members });
};
const create = (links: object[], members = {}) => proposal({ clientKey: "CARD_3", links, ...members });
/** A link under the name that it has in the request. */
const named = (clientKey: string, title: string, url: string) => ({ ...link(title, url), clientKey });

interface Case {
  before: Record<number, Links>;
  /** Titles of links that the user did not tick. */
  hidden?: string[];
  /** Each goes to the place that its key names. */
  answer: ReturnType<typeof proposal>[];
  /** The proposals that get a place now; all of them unless some are named. */
  placed?: number[];
  /** Titles of proposed links that the user doesn't take. */
  declined?: string[];
  after: Record<number, Links>;
  /** Titles of the links that are gone, which needs the user's consent. */
  removed?: string[];
}

const cases: Record<string, Case> = {
  "better names for cards cost no link": {
    before: { 1: [["Смета", `${DOCUMENT}?id=1`], FOLDER], 2: [ROUTER] },
    hidden: ["Смета"],
    answer: [update(1, [], { title: "Офис" }), update(2, [], { title: "Сервер", icon: null })],
    after: { 1: [["Смета", `${DOCUMENT}?id=1`], FOLDER], 2: [ROUTER] },
  },
  "what was not shown keeps its place between sorted links; what is not handed back goes": {
    before: { 1: [["Смета", `${DOCUMENT}?id=1`], FOLDER, ["Сроки", `${DOCUMENT}?id=2`], ["Старое", VIDEO], ROUTER] },
    answer: [
      update(1, [link("Сроки", DOCUMENT), link("Смета", DOCUMENT), link("Плитка", "https://plitka.example.ru/")]),
    ],
    after: {
      1: [
        ["Сроки", `${DOCUMENT}?id=2`],
        FOLDER,
        ["Смета", `${DOCUMENT}?id=1`],
        ["Плитка", "https://plitka.example.ru/"],
        ROUTER,
      ],
    },
    removed: ["Старое"],
  },
  "documents with the same title and short address stay apart when they move": {
    before: { 1: [["Документ", `${DOCUMENT}?id=1`]], 2: [["Документ", `${DOCUMENT}?id=2`]], 3: [] },
    answer: [
      update(1, []),
      update(2, []),
      create([named("L2", "Документ", DOCUMENT), named("L1", "Документ", DOCUMENT)]),
    ],
    after: {
      1: [],
      2: [],
      3: [
        ["Документ", `${DOCUMENT}?id=2`],
        ["Документ", `${DOCUMENT}?id=1`],
      ],
    },
  },
  "documents that move and get new titles are known by their names in the request": {
    before: {
      1: [
        ["А", `${DOCUMENT}?id=1`],
        ["Б", `${DOCUMENT}?id=2`],
      ],
      2: [["В", `${DOCUMENT}?id=3`]],
    },
    answer: [
      update(1, [named("L3", "Договор", DOCUMENT)]),
      update(2, [named("L2", "Смета", DOCUMENT), named("L1", "План", DOCUMENT)]),
    ],
    after: {
      1: [["Договор", `${DOCUMENT}?id=3`]],
      2: [
        ["Смета", `${DOCUMENT}?id=2`],
        ["План", `${DOCUMENT}?id=1`],
      ],
    },
  },
  "links that exchange their titles keep their addresses": {
    before: {
      1: [
        ["ТЗ", `${DOCUMENT}?id=1`],
        ["ТЗ старое", `${DOCUMENT}?id=2`],
        ["Макет", `${DOCUMENT}?id=3`],
      ],
    },
    answer: [
      update(1, [
        named("L1", "ТЗ (черновик)", DOCUMENT),
        named("L2", "ТЗ", DOCUMENT),
        named("L3", "Макет сайта", DOCUMENT),
      ]),
    ],
    after: {
      1: [
        ["ТЗ (черновик)", `${DOCUMENT}?id=1`],
        ["ТЗ", `${DOCUMENT}?id=2`],
        ["Макет сайта", `${DOCUMENT}?id=3`],
      ],
    },
  },
  "an answer from before a link was added gives no document the title of another": {
    before: {
      1: [
        ["Смета", `${DOCUMENT}?id=1`],
        ["План", `${DOCUMENT}?id=2`],
        ["Новая", `${DOCUMENT}?id=3`],
        ["Акт", `${DOCUMENT}?id=4`],
      ],
    },
    answer: [update(1, [named("L3", "Акт", DOCUMENT), named("L1", "Смета", DOCUMENT), named("L2", "План", DOCUMENT)])],
    after: {
      1: [
        ["Акт", `${DOCUMENT}?id=4`],
        ["Смета", `${DOCUMENT}?id=1`],
        ["План", `${DOCUMENT}?id=2`],
      ],
    },
    removed: ["Новая"],
  },
  "names that an assistant has given anew are not believed, also where it words the titles anew": {
    before: {
      1: [
        ["Смета", `${DOCUMENT}?id=1`],
        ["План", `${DOCUMENT}?id=2`],
        ["Договор", `${DOCUMENT}?id=3`],
      ],
    },
    answer: [
      update(1, [
        named("L1", "Договор аренды", DOCUMENT),
        named("L2", "Смета ремонта", DOCUMENT),
        named("L3", "План кухни", DOCUMENT),
      ]),
    ],
    after: {
      1: [
        ["Договор аренды", `${DOCUMENT}?id=3`],
        ["Смета ремонта", `${DOCUMENT}?id=1`],
        ["План кухни", `${DOCUMENT}?id=2`],
      ],
    },
  },
  "names that don't fit the addresses are not believed": {
    before: {
      1: [["Договор аренды", `${DOCUMENT}?id=1`]],
      2: [
        ["Смета", `${DOCUMENT}?id=2`],
        ["Клип", `${VIDEO}?v=1`],
      ],
    },
    answer: [
      update(1, [named("L2", "Аренда: договор", DOCUMENT)]),
      update(2, [named("L1", "Музыка", VIDEO), named("L3", "Смета работ", DOCUMENT)]),
    ],
    after: {
      1: [["Аренда: договор", `${DOCUMENT}?id=1`]],
      2: [
        ["Музыка", `${VIDEO}?v=1`],
        ["Смета работ", `${DOCUMENT}?id=2`],
      ],
    },
  },
  "without those names a link is known by a title like its own; one that nobody can tell apart stays": {
    before: {
      1: [
        ["Рецепт борща", `${VIDEO}?v=1`],
        ["Видео", `${VIDEO}?v=2`],
        ["Клип", `${VIDEO}?v=3`],
      ],
      2: [["Ютуб", `${VIDEO}?v=4`]],
    },
    answer: [
      update(1, [link("Сайт", "https://example.ru/")]),
      update(2, [link("Рецепт борща (видео)", VIDEO), link("Фильм", VIDEO), link("Опера", VIDEO)]),
    ],
    after: {
      1: [
        ["Сайт", "https://example.ru/"],
        ["Видео", `${VIDEO}?v=2`],
        ["Клип", `${VIDEO}?v=3`],
      ],
      2: [
        ["Рецепт борща (видео)", `${VIDEO}?v=1`],
        ["Фильм", `${VIDEO}?v=4`],
        ["Опера", VIDEO],
      ],
    },
  },
  "the only link with an address may move and get a new title at once": {
    before: { 1: [["Видео", `${VIDEO}?v=1`]], 2: [] },
    answer: [update(1, []), update(2, [link("Лекция", VIDEO)])],
    after: { 1: [], 2: [["Лекция", `${VIDEO}?v=1`]] },
  },
  "a new link never opens an older one that looks like it in short": {
    before: { 1: [["Видео", `${VIDEO}?v=1`]], 2: [["Клип", `${VIDEO}?v=2`]] },
    answer: [
      update(1, [
        link("Видео", `${VIDEO}?v=unknown`),
        link("Лекция", `${VIDEO}?v=3`),
        link("Урок", `${VIDEO}?v=4&token=x`),
      ]),
    ],
    after: {
      1: [
        ["Видео", `${VIDEO}?v=1`],
        ["Лекция", `${VIDEO}?v=3`],
        ["Урок", `${VIDEO}?v=4`],
      ],
      2: [["Клип", `${VIDEO}?v=2`]],
    },
  },
  "a link leaves its card when it arrives on the other, not before": {
    before: {
      1: [
        ["А", `${DOCUMENT}?id=1`],
        ["Б", `${DOCUMENT}?id=2`],
      ],
      2: [["В", `${DOCUMENT}?id=3`]],
    },
    answer: [update(1, [link("Б", DOCUMENT)]), update(2, [link("В", DOCUMENT), link("А", DOCUMENT)])],
    placed: [1],
    after: {
      1: [
        ["А", `${DOCUMENT}?id=1`],
        ["Б", `${DOCUMENT}?id=2`],
      ],
      2: [["В", `${DOCUMENT}?id=3`]],
    },
  },
  "a link that the user doesn't take stays as it was": {
    before: {
      1: [
        ["А", `${DOCUMENT}?id=1`],
        ["Б", `${DOCUMENT}?id=2`],
      ],
      2: [],
    },
    answer: [
      update(1, [named("L1", "Акт", DOCUMENT)]),
      update(2, [named("L2", "Бюджет", DOCUMENT)], { title: "Сервер" }),
    ],
    declined: ["Акт", "Бюджет"],
    after: {
      1: [
        ["А", `${DOCUMENT}?id=1`],
        ["Б", `${DOCUMENT}?id=2`],
      ],
      2: [],
    },
  },
  "a link that is put on a new card too stays on its own, also under another title": {
    before: {
      1: [
        ["А", `${DOCUMENT}?id=1`],
        ["Смета", `${DOCUMENT}?id=2`],
      ],
    },
    answer: [create([link("А", DOCUMENT), link("Смета кухни", DOCUMENT)])],
    after: {
      1: [
        ["А", `${DOCUMENT}?id=1`],
        ["Смета", `${DOCUMENT}?id=2`],
      ],
      3: [
        ["А", `${DOCUMENT}?id=1`],
        ["Смета кухни", `${DOCUMENT}?id=2`],
      ],
    },
  },
  "links that are all the same to an assistant keep their order, and none goes because it is named once": {
    before: {
      1: [
        ["docs", `${DOCUMENT}?id=1`],
        ["docs", `${DOCUMENT}?id=2`],
      ],
      2: [
        ["Видео", `${VIDEO}?v=1`],
        ["Видео", `${VIDEO}?v=2`],
        ["Видео", `${VIDEO}?v=2`],
      ],
    },
    answer: [update(2, [link("Лекция", VIDEO)]), create([link("Файл 1", DOCUMENT), link("Файл 2", DOCUMENT)])],
    after: {
      2: [
        ["Лекция", `${VIDEO}?v=1`],
        ["Видео", `${VIDEO}?v=2`],
        ["Видео", `${VIDEO}?v=2`],
      ],
      3: [
        ["Файл 1", `${DOCUMENT}?id=1`],
        ["Файл 2", `${DOCUMENT}?id=2`],
      ],
    },
  },
  "a card that is updated in another place stays as it is": {
    before: { 1: [["А", `${DOCUMENT}?id=1`], ROUTER], 3: [] },
    answer: [update(1, [link("А", DOCUMENT)], { clientKey: "CARD_3" })],
    after: { 1: [["А", `${DOCUMENT}?id=1`], ROUTER], 3: [["А", `${DOCUMENT}?id=1`]] },
  },
  "links are added without a word about the card": {
    before: { 2: [ROUTER] },
    answer: [
      update(2, [link("Схема сети", "https://wiki.example.ru/net?page=2#map")], {
        ...{ intendedOperation: "add_links_to_existing_card", title: null, icon: null, cardType: "project" },
      }),
    ],
    after: { 2: [ROUTER, ["Схема сети", "https://wiki.example.ru/net?page=2#map"]] },
  },
};

for (const [name, { before, hidden, answer, placed, declined = [], after, removed = [] }] of Object.entries(cases)) {
  test(name, async () => {
    const cards = startCardsImport();
    await cards.fill(before);
    const first = cards.preview(answer, cards.promise({}, hidden));
    assert.deepEqual(first.errors, []);
    const rows = first.normalizedCards.flatMap(({ clientKey, normalized }) => {
      const slot = Number(clientKey?.at(-1));
      if (!clientKey || !normalized || (placed && !placed.includes(slot))) return [];
      const left = normalized.links.filter(({ title }) => declined.includes(title ?? ""));
      const linkDecisions = left.map((link) => ({ clientKey: link.clientKey ?? "", included: false }));
      return [{ ...putInto(slot, clientKey), linkDecisions }];
    });
    const shown = cards.place(first, rows);
    assert.deepEqual(shown.errors, []);
    const diffs = shown.mappings.flatMap((row) => (row as CardMappingView).diff ?? []);
    assert.deepEqual(
      diffs.flatMap(({ removedLinks }) => removedLinks.map(({ title }) => title)),
      removed,
    );
    const { summary } = await cards.apply(shown);
    assert.equal(summary.linksRemoved, removed.length);
    for (const [slot, links] of Object.entries(after)) {
      const stored = cards.readCard(Number(slot)).links.map(({ label, value }) => [label, value]);
      assert.deepEqual(stored, links, `Место ${slot}`);
    }
  });
}

test("the rest of an answer can be imported next, also after the user has changed the cards", async () => {
  const cards = startCardsImport();
  await cards.fill({
    1: [
      ["А", `${DOCUMENT}?id=1`],
      ["Б", `${DOCUMENT}?id=2`],
    ],
    2: [["В", `${DOCUMENT}?id=3`]],
  });
  const promptContextToken = cards.promise();
  const answer = [
    update(1, [link("Бюджет", DOCUMENT)], { title: "Офис" }),
    update(2, [link("В", DOCUMENT), link("А", DOCUMENT)]),
    create([link("Клип", `${VIDEO}?v=1`)]),
  ];
  await cards.apply(
    cards.place(cards.preview(answer, promptContextToken), [putInto(1, "CARD_1"), putInto(3, "CARD_3")]),
  );
  assert.equal(cards.readCard(1).title, "Офис");
  await cards.change(({ blocks: [, server] }) => {
    Object.assign(server ?? {}, { title: "Сервер" });
    server?.links.push({ label: "Новая", type: "url", value: `${DOCUMENT}?id=4` });
  });

  const rest = cards.preview(answer, promptContextToken);
  assert.deepEqual(rest.normalizedCards[1]?.normalized?.reference.card, {
    ...{ title: "Сервер", icon: "🖥️", workspaceId: "work", slot: 2 },
  });
  const placed = cards.place(rest, [{ ...putInto(2, "CARD_2"), acknowledgements: {} }]);
  assert.deepEqual(placed.errors, []);
  await cards.apply(placed, false);
  assert.deepEqual(
    [1, 2].map((slot) => cards.readCard(slot).links.map(({ label, value }) => `${label} ${value.slice(-1)}`)),
    [["Бюджет 2"], ["В 3", "Новая 4", "А 1"]],
  );
  assert.equal(cards.readCard(2).title, "Сервер");
});

test("a card that moves takes along what no assistant has seen", async () => {
  const cards = startCardsImport();
  const secret = "Договор D:\\Аренда";
  await cards.change(({ blocks: [, server] }) => Object.assign(server ?? {}, { title: secret }));
  const [{ id, note }, server] = [cards.readCard(1), cards.readCard(2)];
  const answer = [
    update(1, [link("Сроки", "https://docs.example.ru/table")]),
    update(2, [], { title: "Договор [redacted-path]" }),
  ];
  const placed = cards.place(cards.preview(answer), [
    { ...putInto(2, "CARD_1"), acknowledgements: { referenceTargetMismatch: true, destructiveReplace: true } },
    { ...putInto(1, "CARD_2"), acknowledgements: { referenceTargetMismatch: true } },
  ]);
  assert.deepEqual([placed.errors, placed.lifecycle.required], [[], false]);
  await cards.apply(placed);
  const [first, second] = [cards.readCard(1), cards.readCard(2)];
  assert.deepEqual([first, second.id, second.note], [server, id, note]);
  assert.deepEqual(
    second.links.map(({ label }) => label),
    ["Сроки", "Чертежи"],
  );
});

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
