import assert from "node:assert/strict";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { test } from "node:test";
import type { CardMappingView, CardsApplyResult, CardsImportPreview } from "../../../model/ai-bridge/cards-import.ts";
import type { ContextCatalog } from "../../../model/ai-bridge/context.ts";
import type { CardsPromptResult } from "../../../model/ai-bridge/prompts.ts";
import type { CardsContextPreview } from "../../../model/ai-bridge/safe-context.ts";
import type { DashboardConfig } from "../../../model/dashboard.ts";
import { startProgram } from "../program.ts";

const SECRET = "q8Xk2_Zz";
const CARDS = [
  {
    title: "Квартира",
    icon: "🏠",
    links: [
      { label: "Показания счётчиков", type: "url", value: `https://lk.example.ru/meters?token=${SECRET}#июль` },
      { label: "Договор", type: "file", value: "C:\\Users\\Ольга Белова\\Договор.pdf" },
    ],
  },
  { title: "Дача", icon: "🌿" },
  { title: "Машина", icon: "🚗" },
];

test("an assistant adds to a card and fills another, from the prompt to the dashboard", async (context) => {
  const dataDir = fs.mkdtempSync(path.join(os.tmpdir(), "tamsel-quillet-"));
  const workspaces = [{ id: "home", title: "Дом", icon: "🏡", blocks: CARDS }];
  fs.writeFileSync(path.join(dataDir, "config.json"), JSON.stringify({ activeWorkspaceId: "home", workspaces }));
  const program = await startProgram({ dataDir });
  context.after(async () => {
    await program.stop();
    fs.rmSync(dataDir, { recursive: true });
  });
  const request = async <Data>(method: string, url: string, body?: object): Promise<Data> => {
    const headers = { "Content-Type": "application/json" };
    const response = await fetch(program.url + url, { method, headers, body: body && JSON.stringify(body) });
    const answer = await response.json();
    assert.ok(response.ok, `${url}: ${JSON.stringify(answer)}`);
    return answer.data ?? answer;
  };
  const ask = <Data>(url: string, body: object) => request<Data>("POST", `/api/ai-bridge${url}`, body);

  const { binding, catalog } = await request<ContextCatalog>("GET", "/api/ai-bridge/context/catalog?domain=cards");
  const selection = {
    workspaceIds: ["home"],
    cardIds: catalog.cards.map(({ selectorId }) => selectorId),
    cardLinkSelectors: catalog.cardLinks.map(({ selectorId }) => selectorId),
  };
  const options = { includeLocalReferenceMetadata: true };
  const contextRequest = { domain: "cards", binding, selection, options };
  const { contextChecksum } = await ask<CardsContextPreview>("/context/preview", contextRequest);
  const { prompt, promptContextToken } = await ask<CardsPromptResult>("/cards/prompt", {
    contextRequest,
    expectedContextChecksum: contextChecksum,
    settings: { goal: "Собери ссылки для дома и дачи", maxCards: 3 },
  });
  assert.ok(prompt.includes("https://lk.example.ru/meters"));
  for (const hidden of [SECRET, "Белова", ...selection.cardIds]) assert.ok(!prompt.includes(hidden), hidden);

  const answer = {
    schema: "tamsel.cards.import",
    version: 1,
    cards: [
      {
        clientKey: "HOME",
        intendedOperation: "add_links_to_existing_card",
        referenceCardRef: "C1",
        cardType: "collection",
        title: "Квартира",
        icon: "🏠",
        project: null,
        links: [{ clientKey: "H1", title: "Вывоз мусора", linkType: "url", url: "https://musor.example.ru/" }],
      },
      {
        clientKey: "GARDEN",
        intendedOperation: "propose_new_card",
        referenceCardRef: null,
        cardType: "project",
        title: "Огород",
        icon: "🥕",
        project: { status: "idea" },
        links: [],
      },
    ],
  };
  const jsonText = `\`\`\`json\n${JSON.stringify(answer, null, 2)}\n\`\`\``;
  const first = await ask<CardsImportPreview>("/cards/import/preview", { jsonText, promptContextToken });
  assert.deepEqual([first.state, first.errors], ["unmapped", []]);
  const place = (shown: CardsImportPreview, acknowledgements: object) =>
    ask<CardsImportPreview>("/cards/import/preview/mapping", {
      previewToken: shown.previewToken,
      expectedPreviewChecksum: shown.checksums.previewChecksum,
      mappings: [
        { clientKey: "HOME", included: true, target: { workspaceId: "home", slot: 1 } },
        { clientKey: "GARDEN", included: true, target: { workspaceId: "home", slot: 2 }, acknowledgements },
      ],
    });
  const open = await place(first, {});
  assert.deepEqual(
    open.errors.map(({ code }) => code),
    ["AI_CARDS_IMPORT_DESTRUCTIVE_ACK_REQUIRED", "AI_CARDS_IMPORT_KIND_CHANGE_ACK_REQUIRED"],
  );
  const ready = await place(open, { destructiveReplace: true, kindChange: true });
  assert.ok(ready.readyForStage7B);
  assert.equal((ready.mappings[0] as CardMappingView).diff?.destructive, false);

  const result = await ask<CardsApplyResult>("/cards/import/apply", {
    previewToken: ready.previewToken,
    expectedPreviewChecksum: ready.checksums.previewChecksum,
    confirmApply: true,
    confirmDestructiveChanges: true,
  });
  assert.deepEqual([result.backup.protected, result.summary.projectsAppeared, result.reload.tasks], [true, 1, true]);
  const config = await request<DashboardConfig>("GET", "/api/config");
  const [home, garden, car] = config.workspaces[0]?.blocks ?? [];
  assert.deepEqual(home?.links, [
    ...(CARDS[0]?.links ?? []),
    { label: "Вывоз мусора", type: "url", value: "https://musor.example.ru/" },
  ]);
  assert.deepEqual([garden?.title, garden?.projectMeta, car?.title], ["Огород", { status: "idea" }, "Машина"]);
});
