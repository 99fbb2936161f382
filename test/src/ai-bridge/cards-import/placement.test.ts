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
/** Hands a link back that the request has shown, under another title if one is given. */
type HandBack = (label: string, title?: string) => ReturnType<typeof link>;

const DOCUMENT = "https://docs.example.ru/document";
const LONG_ADDRESS = `${DOCUMENT}?id=${"7".repeat(200)}`;
const VIDEO = "https://video.example.ru/watch";
const FOLDER: Links[0] = ["Чертежи", "C:\\Чертежи"];
const SITE: Links[0] = ["Сайт", "https://example.ru/"];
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

interface Case {
  before: Record<number, Links>;
  /** Titles of links that the user did not tick. */
  hidden?: string[];
  /** Each goes to the place that its key names. */
  answer: (own: HandBack) => ReturnType<typeof proposal>[];
  /** The proposals that get a place now; all of them unless some are named. */
  placed?: number[];
  /** Titles of proposed links that the user doesn't take. */
  declined?: string[];
  after: Record<number, Links>;
  /** Titles of the links that are gone, which needs the user's consent. */
  removed?: string[];
  /** Such as "Старое → Новое": the comparison tells that, too. */
  renamed?: string[];
}

const cases: Record<string, Case> = {
  "links that are sorted and renamed open what they did": {
    before: {
      1: [["ТЗ", `${DOCUMENT}?id=1`], FOLDER, ["ТЗ старое", `${DOCUMENT}?id=2`]],
      2: [["Документ", `${DOCUMENT}?id=3`], ROUTER, ["Смета", `${DOCUMENT}?id=4`]],
      3: [],
    },
    answer: (own) => [
      update(1, [own("Документ", "Макет"), own("ТЗ старое", "ТЗ")]),
      update(2, [own("Смета", "Смета кухни"), link("Сайт", "https://example.ru/")], { title: "Сервер" }),
      create([own("ТЗ", "ТЗ (черновик)")]),
    ],
    after: {
      1: [["Макет", `${DOCUMENT}?id=3`], FOLDER, ["ТЗ", `${DOCUMENT}?id=2`]],
      2: [["Смета кухни", `${DOCUMENT}?id=4`], ROUTER, ["Сайт", "https://example.ru/"]],
      3: [["ТЗ (черновик)", `${DOCUMENT}?id=1`]],
    },
    renamed: ["ТЗ → ТЗ (черновик)", "ТЗ старое → ТЗ", "Документ → Макет", "Смета → Смета кухни"],
  },
  "a link that only bears an address gets a name, unless that is repeated": {
    before: {
      1: [
        [LONG_ADDRESS, LONG_ADDRESS],
        [`${VIDEO}?v=2`, `${VIDEO}?v=2`],
      ],
    },
    answer: (own) => [update(1, [own(DOCUMENT, "Смета"), own(VIDEO)])],
    after: {
      1: [
        ["Смета", LONG_ADDRESS],
        [`${VIDEO}?v=2`, `${VIDEO}?v=2`],
      ],
    },
    renamed: [`${LONG_ADDRESS} → Смета`],
  },
  "what was not shown stays; what is not handed back goes": {
    before: { 1: [["Смета", `${DOCUMENT}?id=1`], ["Сроки", `${DOCUMENT}?id=2`], ["Старое", VIDEO], FOLDER] },
    hidden: ["Смета"],
    answer: (own) => [update(1, [own("Сроки")])],
    after: { 1: [["Смета", `${DOCUMENT}?id=1`], ["Сроки", `${DOCUMENT}?id=2`], FOLDER] },
    removed: ["Старое"],
  },
  "each link of one address is a link of its own": {
    before: {
      1: [
        ["Почта", "https://mail.example.ru/"],
        ["Почта: Иванов", "https://mail.example.ru/"],
      ],
      2: [
        ["Почта для счетов", "https://mail.example.ru/"],
        ["Календарь, пароль: qwerty1", "https://calendar.example.ru/"],
      ],
    },
    hidden: ["Почта: Иванов"],
    answer: (own) => [
      update(1, [own("Почта"), link("Вход", "https://mail.example.ru/login")]),
      // The assistant has numbered the links anew.
      update(2, [link("Календарь", "https://calendar.example.ru/")]),
    ],
    after: {
      1: [
        ["Почта", "https://mail.example.ru/"],
        ["Почта: Иванов", "https://mail.example.ru/"],
        ["Вход", "https://mail.example.ru/login"],
      ],
      2: [["Календарь, пароль: qwerty1", "https://calendar.example.ru/"]],
    },
    removed: ["Почта для счетов"],
  },
  "of two links of one address, the one that is lost is told": {
    before: { 1: [["Заказы", DOCUMENT], SITE], 2: [["Почта", DOCUMENT]], 3: [] },
    answer: (own) => [update(1, []), update(2, []), create([own("Почта"), link(...SITE)])],
    after: { 1: [], 2: [], 3: [["Почта", DOCUMENT], SITE] },
    removed: ["Заказы"],
  },
  "a short address without its name may be any of several: it is left out, and none of them goes": {
    before: {
      1: [
        ["Рецепт", `${VIDEO}?v=1`],
        ["Клип", `${VIDEO}?v=2`],
        ["Камера", "https://ivan:parol@camera.example.ru/"],
      ],
    },
    answer: (own) => [
      update(1, [
        link("Камера на даче", "https://camera.example.ru/"),
        link("Рецепт борща", VIDEO),
        link("Лекция", `${VIDEO}?v=3`),
        link("Альбом из цели", "https://music.example.ru/play"),
        { ...own("Клип"), clientKey: "own_0123456789" },
        link("Сайт", "https://example.ru/?utm_source=x"),
      ]),
    ],
    after: {
      1: [
        ["Рецепт", `${VIDEO}?v=1`],
        ["Клип", `${VIDEO}?v=2`],
        ["Камера", "https://ivan:parol@camera.example.ru/"],
        ["Сайт", "https://example.ru/"],
      ],
    },
  },
  "a name is not believed where the address is that of another link": {
    before: {
      1: [
        ["Смета", `${DOCUMENT}?id=1`],
        ["Клип", `${VIDEO}?v=2`],
      ],
    },
    answer: (own) => [
      update(1, [
        { ...own("Клип"), url: DOCUMENT },
        { ...own("Смета"), url: VIDEO },
      ]),
    ],
    after: {
      1: [
        ["Смета", `${DOCUMENT}?id=1`],
        ["Клип", `${VIDEO}?v=2`],
      ],
    },
  },
  "a link leaves its card when it arrives on the other, not before": {
    before: {
      1: [
        ["А", `${DOCUMENT}?id=1`],
        ["Б", `${DOCUMENT}?id=2`],
        ["Рецепт", `${VIDEO}?v=1`],
      ],
      // Another link of its address is not the one.
      2: [["В", `${DOCUMENT}?id=1`]],
      3: [
        ["А", `${DOCUMENT}?id=1`],
        ["Видео", VIDEO],
      ],
    },
    answer: (own) => [update(1, [own("Б")]), update(2, [own("В"), own("А"), link("Рецепт", VIDEO)])],
    placed: [1],
    after: {
      1: [
        ["А", `${DOCUMENT}?id=1`],
        ["Б", `${DOCUMENT}?id=2`],
        ["Рецепт", `${VIDEO}?v=1`],
      ],
      2: [["В", `${DOCUMENT}?id=1`]],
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
    answer: (own) => [update(1, [own("А", "Акт")]), update(2, [own("Б", "Бюджет")], { title: "Сервер" })],
    declined: ["Акт", "Бюджет"],
    after: {
      1: [
        ["А", `${DOCUMENT}?id=1`],
        ["Б", `${DOCUMENT}?id=2`],
      ],
      2: [],
    },
  },
  "a card without a part in the import stays as it is, also where another takes its links or its name": {
    before: { 1: [["А", `${DOCUMENT}?id=1`], ROUTER], 2: [["Б", `${DOCUMENT}?id=2`]], 3: [] },
    answer: (own) => [update(1, [own("Б", "Акт"), own("А")], { clientKey: "CARD_3" })],
    after: {
      1: [["А", `${DOCUMENT}?id=1`], ROUTER],
      2: [["Б", `${DOCUMENT}?id=2`]],
      3: [
        ["Акт", `${DOCUMENT}?id=2`],
        ["А", `${DOCUMENT}?id=1`],
      ],
    },
  },
  "links are added behind those that there are": {
    before: { 2: [ROUTER] },
    answer: () => [
      update(2, [link("Схема сети", "https://wiki.example.ru/net")], {
        intendedOperation: "add_links_to_existing_card",
      }),
    ],
    after: { 2: [ROUTER, ["Схема сети", "https://wiki.example.ru/net"]] },
  },
};

for (const [name, { before, hidden, answer, placed, after, ...titles }] of Object.entries(cases)) {
  const { declined = [], removed = [], renamed = [] } = titles;
  test(name, async () => {
    const cards = startCardsImport();
    await cards.fill(before);
    const { promptContextToken, handBack } = cards.ask(hidden);
    const first = cards.preview(answer(handBack), promptContextToken);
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
    assert.deepEqual(
      diffs.flatMap(({ renamedLinks }) => renamedLinks.map(({ from, to }) => `${from} → ${to}`)),
      renamed,
    );
    const { summary } = await cards.apply(shown);
    assert.equal(summary.linksRemoved, removed.length);
    for (const [slot, links] of Object.entries(after)) {
      const stored = cards.readCard(Number(slot)).links.map(({ label, value }) => [label, value]);
      assert.deepEqual(stored, links, `Место ${slot}`);
    }
  });
}

test("the rest of an answer can be imported next, until the user changes the dashboard", async () => {
  const cards = startCardsImport();
  await cards.fill({
    1: [
      ["А", `${DOCUMENT}?id=1`],
      ["Б", `${DOCUMENT}?id=2`],
    ],
    2: [["В", `${DOCUMENT}?id=3`]],
    3: [["Г", `${DOCUMENT}?id=4`]],
  });
  const { promptContextToken, handBack: own } = cards.ask();
  const answer = [
    update(1, [own("Б", "Бюджет")], { title: "Офис" }),
    update(2, [own("В"), own("А"), own("Г")], { title: "Сервер" }),
    create([link("Сайт", "https://example.ru/")]),
  ];
  const preview = () => cards.preview(answer, promptContextToken);
  await cards.apply(cards.place(preview(), [putInto(2, "CARD_2"), putInto(3, "CARD_3")]));
  // To look at another workspace changes nothing.
  await cards.changeConfig((config) => Object.assign(config, { activeWorkspaceId: "home" }));
  await cards.apply(cards.place(preview(), [putInto(1, "CARD_1")]));
  const readLinks = () =>
    [1, 2, 3].map((slot) => cards.readCard(slot).links.map(({ label, value }) => `${label} ${value.slice(-1)}`));
  assert.deepEqual(readLinks(), [["Бюджет 2"], ["В 3", "А 1", "Г 4"], ["Сайт /"]]);

  await cards.change(({ blocks: [office] }) => Object.assign(office ?? {}, { title: "Контора" }));
  assert.throws(preview, { code: "AI_CARDS_IMPORT_REFERENCE_CONTEXT_STALE", statusCode: 409 });
  // The same answer fits a new request.
  const again = cards.preview(answer, cards.ask().promptContextToken);
  assert.equal(again.normalizedCards[0]?.normalized?.links[0]?.isOwn, true);
});

test("a link whose card is replaced first comes back whole with the card that it goes to", async () => {
  const cards = startCardsImport();
  const orders: Links[0] = ["Заказы", `${DOCUMENT}?id=1`];
  const mail: Links[0] = ["Почта, пароль: qwerty1", `${DOCUMENT}?id=1`];
  await cards.fill({ 2: [mail], 3: [orders] });
  const { handBack: own } = cards.ask();
  const answer = [
    create([own("Заказы")], { clientKey: "CARD_2" }),
    create([own("Почта, пароль=[redacted-secret]")], { clientKey: "CARD_3" }),
  ];
  for (const slot of [2, 3]) {
    await cards.change(({ blocks: [office] }) => Object.assign(office ?? {}, { title: `Этаж ${slot}` }));
    await cards.apply(cards.place(cards.preview(answer), [putInto(slot, `CARD_${slot}`)]));
  }
  const stored = [2, 3].map((slot) => cards.readCard(slot).links.map(({ label, value }) => [label, value]));
  assert.deepEqual(stored, [[orders], [mail]]);
});

test("an old answer brings nothing back that the user has changed since its import", async () => {
  const cards = startCardsImport();
  await cards.fill({
    1: [
      ["А", `${DOCUMENT}?id=1`],
      ["Б", `${DOCUMENT}?id=2`],
      ["В", `${VIDEO}?v=3`],
      ["Г", `${VIDEO}?v=4`],
    ],
  });
  const { handBack: own } = cards.ask();
  const answer = [update(1, [own("А"), own("Б", "Бюджет"), own("В"), own("Г", "График")])];
  const importIt = () => cards.apply(cards.place(cards.preview(answer), [putInto(1, "CARD_1")]));
  await importIt();
  // One gets another address, one another title, and two are deleted.
  await cards.fill({
    1: [
      ["А", "https://new.example.ru/"],
      ["Бюджет кухни", `${DOCUMENT}?id=2`],
    ],
  });
  await assert.rejects(importIt(), { code: "COORDINATED_MUTATION_NO_CHANGES" });
});

test("a card that is imported again gets only what it lacks", async () => {
  const cards = startCardsImport();
  await cards.fill({ 1: [["А", `${DOCUMENT}?id=1`]], 2: [] });
  const { promptContextToken, handBack: own } = cards.ask();
  const [site, forum] = [link("Сайт", "https://example.ru/"), link("Форум", "https://forum.example.ru/")];
  const answer = [update(2, [own("А", "Акт"), site, forum])];
  for (const linkDecisions of [[{ clientKey: forum.clientKey, included: false }], []]) {
    const shown = cards.preview(answer, promptContextToken);
    await cards.apply(cards.place(shown, [{ ...putInto(2, "CARD_2"), linkDecisions }]));
  }
  const titles = cards.readCard(2).links.map(({ label }) => label);
  assert.deepEqual(titles, ["Акт", "Сайт", "Форум"]);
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
  const agreed = cards.place(silent, [putInto(2)]);
  const refusal = { code: "AI_CARDS_APPLY_DESTRUCTIVE_CONFIRMATION_REQUIRED", statusCode: 400 };
  await assert.rejects(cards.apply(agreed, false), refusal);
  await cards.apply(agreed, true);
  assert.equal(cards.readCard(2).note, undefined);
});
