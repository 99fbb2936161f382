import assert from "node:assert/strict";
import { afterEach, beforeEach, test } from "node:test";
import type { CardsImportPreview } from "../../../../model/ai-bridge/cards-import.ts";
import { replaceDisk } from "../../../../src/storage/disk.ts";
import { createMemoryDisk } from "../../storage/memory-disk.ts";
import { link, prepareData, proposal, putInto, startCardsImport } from "./set-up.ts";

let restoreDisk: () => void;
let cards: ReturnType<typeof startCardsImport>;
beforeEach(async () => {
  restoreDisk = replaceDisk(createMemoryDisk());
  await prepareData();
  cards = startCardsImport();
});
afterEach(() => restoreDisk());

const codesOf = (issues: CardsImportPreview["errors"]) =>
  issues.map(({ code, path }) => `${code.replace("AI_CARDS_IMPORT_", "")} ${path}`);

test("everything wrong with an answer is told, and then it can't be placed", () => {
  const site = link("Сайт", "https://example.ru");
  const cases: [card: unknown, errors: string[]][] = [
    [null, ["TYPE_INVALID cards[0]", "TYPE_INVALID cards[0]"]],
    [proposal({ title: " \u200e" }), ["REQUIRED_FIELD_MISSING cards[0].title"]],
    [proposal({ referenceCardRef: "C1" }), ["REFERENCE_INVALID cards[0].referenceCardRef"]],
    [
      proposal({ intendedOperation: "update_existing_card", referenceCardRef: "toString" }),
      ["REFERENCE_UNKNOWN cards[0].referenceCardRef", "TYPE_INVALID cards[0].referenceCardRef"],
    ],
    [
      proposal({ cardType: "project", project: { status: "done" } }),
      ["TYPE_INVALID cards[0].project", "PROJECT_STATUS_INVALID cards[0].project.status"],
    ],
    [proposal({ intendedOperation: "propose_empty_card", cardType: "empty" }), ["EMPTY_CONSTRAINT_INVALID cards[0]"]],
    [
      proposal({ links: [site, { ...site, target: "C:\\Windows" }] }),
      [
        "SYSTEM_FIELD_FORBIDDEN $.cards[0].links[1].target",
        "LINK_CLIENT_KEY_DUPLICATE cards[0].links[1].clientKey",
        "FIELD_FORBIDDEN cards[0].links[1].target",
      ],
    ],
    [
      proposal({ intendedOperation: "add_links_to_existing_card", referenceCardRef: "C1" }),
      ["REQUIRED_FIELD_MISSING cards[0].links"],
    ],
  ];
  for (const [card, errors] of cases) {
    const preview = cards.preview([card]);
    assert.deepEqual(codesOf(preview.errors), errors);
    assert.deepEqual([preview.state, preview.previewToken], ["invalid", null]);
  }
  const twice = cards.preview([proposal(), proposal()]);
  assert.deepEqual(codesOf(twice.errors), ["CLIENT_KEY_DUPLICATE cards[1].clientKey"]);
  const unasked = cards.preview(
    [proposal({ intendedOperation: "update_existing_card", referenceCardRef: "C1" })],
    null,
  );
  assert.ok(codesOf(unasked.errors).includes("PROMPT_CONTEXT_REQUIRED cards[0].referenceCardRef"));
});

test("an address that can't be used is left out and repeated nowhere; the others lose what may be private", () => {
  const secret = "sekretny-put";
  const preview = cards.preview([
    proposal({
      clientKey: "A",
      links: [
        link("Принтер", `http://192.168.0.7/${secret}`),
        link("Файл", `ftp://example.ru/${secret}`),
        link("Отчёт", `https://user:${secret}@example.ru/?q=1&api_key=${secret}#token=${secret}`),
        link("Ещё отчёт", "https://example.ru/?utm_source=x"),
      ],
    }),
    proposal({ clientKey: "B", links: [link("Сайт", "https://example.ru/?utm_source=x")] }),
  ]);
  assert.ok(!JSON.stringify(preview).includes(secret));
  assert.equal(preview.state, "unmapped");
  assert.deepEqual(
    preview.rejectedValues.map(({ field, reason }) => [field, reason]),
    [
      ["cards[0].links[0].url", "private_host"],
      ["cards[0].links[1].url", "protocol_forbidden"],
    ],
  );
  assert.deepEqual(
    preview.mappings.map(({ linkDecisions }) => linkDecisions.map(({ included }) => included)),
    [[false, false, true, false], [true]],
  );
  assert.deepEqual(codesOf(preview.warnings), [
    "URL_SANITIZED cards[0].links[2].url",
    "URL_SANITIZED cards[0].links[2].url",
    "URL_SANITIZED cards[0].links[2].url",
    "URL_SANITIZED cards[0].links[3].url",
    "URL_SANITIZED cards[1].links[0].url",
    "URL_DUPLICATE cards[0].links[3].url",
    "URL_DUPLICATE_ACROSS_PROPOSALS cards[1].links[0].url",
  ]);
});

test("a placement is refused as a whole for what it names wrongly, and told what it still lacks", () => {
  const site = link("Сайт", "https://example.ru");
  const first = cards.preview([
    proposal({ clientKey: "A", intendedOperation: "update_existing_card", referenceCardRef: "C1", links: [site] }),
    proposal({ clientKey: "B", links: [site, { ...site, clientKey: "again" }] }),
  ]);
  const row = putInto(3, "B");
  const refusals: [code: string, row: unknown][] = [
    ["MAPPING_INVALID", null],
    ["MAPPING_INVALID", { ...row, toString: 1 }],
    ["MAPPING_INVALID", { ...row, clientKey: "C" }],
    ["MAPPING_INVALID", { ...row, acknowledgements: null }],
    ["MAPPING_INVALID", { ...row, linkDecisions: [{ clientKey: "unknown", included: true }] }],
    ["SLOT_INVALID", { ...row, target: { workspaceId: "work", slot: 2.5 } }],
    ["SLOT_INVALID", { ...row, target: { workspaceId: "work", slot: 4 } }],
    ["WORKSPACE_NOT_FOUND", { ...row, target: { workspaceId: "constructor", slot: 1 } }],
    ["WORKSPACE_ARCHIVED", { ...row, target: { workspaceId: "old", slot: 1 } }],
  ];
  for (const [code, refused] of refusals) {
    const place = () => cards.place(first, [refused as typeof row]);
    assert.throws(place, { code: `AI_CARDS_IMPORT_${code}` }, JSON.stringify(refused));
  }

  const lacking = cards.place(first, [
    { ...putInto(3, "A"), acknowledgements: {} },
    { ...row, acknowledgements: {}, linkDecisions: [{ clientKey: "again", included: true }] },
  ]);
  assert.deepEqual(
    lacking.mappings.map((mapping) => ("errors" in mapping ? codesOf(mapping.errors) : [])),
    [
      ["REFERENCE_TARGET_MISMATCH_ACK_REQUIRED $", "DESTRUCTIVE_ACK_REQUIRED $"],
      ["TARGET_SLOT_DUPLICATE $", "URL_DUPLICATE_ACK_REQUIRED $", "DESTRUCTIVE_ACK_REQUIRED $"],
    ],
  );
  assert.equal(lacking.state, "conflict");
  assert.throws(() => cards.place(first, []), { code: "AI_CARDS_IMPORT_PREVIEW_STALE" });
  const without = cards.place(lacking, [
    { clientKey: "A", included: false },
    { clientKey: "B", included: true },
  ]);
  assert.deepEqual([without.state, without.summary.unmappedProposalCount], ["conflict", 1]);
});
